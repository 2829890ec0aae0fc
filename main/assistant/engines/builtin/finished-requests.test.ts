import type { ModelMessage } from 'ai'
import { expect, test } from 'vitest'
import type { AssistantJournal } from '../../../db'
import { requestContextPrompt } from '../../request-context'
import { shortenFinishedRequests } from './finished-requests'

const journal = { putList: () => 'evidence' } as unknown as AssistantJournal
const SHOTS = ['The old ferryman lifts his lamp and looks at the tickets', 'Snow falls on the paper boat that drifts into the dark']

function step(number: number, toolName: string, input: object, value: object): ModelMessage[] {
  const call = { toolCallId: `call-${number}`, toolName }
  return [
    { role: 'assistant', content: [{ type: 'tool-call', ...call, input }] },
    { role: 'tool', content: [{ type: 'tool-result', ...call, output: { type: 'json', value: JSON.parse(JSON.stringify(value)) } }] },
  ]
}

test('the record of a film tells each shot with its own number, its words once, and nothing of what was selected then but its name', () => {
  const referencePolicy = { characterRefs: [{ id: 'character_a' }] }
  const shots = SHOTS.map((prompt, index) => ({ id: `shot_${index}a`, index: index + 1, prompt, sceneId: 'scene_a', referencePolicy }))
  const cards = ['character_a', 'scene_a'].map((entityId) => ({ windowId: `card_${entityId}`, title: 'Ann', references: { entityId } }))
  const items = shots.map(({ id: shotId, prompt }) => ({ shotId, prompt }))
  const checked = items.map(({ shotId }, index) => ({ index, canvasProjectId: 'project_a', shotId }))
  const selection = { windowId: 'story_a', contentHash: 'old-hash', nodeType: 'text-editor', title: 'My story', references: {} }
  const context = { version: 1 as const, projectId: 'project_a', canvasRevision: 7, capturedAt: 8, targets: [selection] }
  const history: ModelMessage[] = [
    { role: 'user', content: requestContextPrompt(context, 'Make the film') },
    ...step(1, 'replace_episode_shots', { episodeId: 'episode_a', shots: SHOTS.map((prompt) => ({ prompt })) }, shots),
    ...step(2, 'preview_video_generation_batch', { items }, { items: checked }),
    ...step(
      3,
      'submit_video_generation_batch',
      { items },
      { tasks: [{ id: 'generation_task_a' }], assets: [{ id: 'asset_a' }], cards, clip: { aspectRatioId: '16:9' } },
    ),
    { role: 'assistant', content: 'It is being made.' },
    { role: 'user', content: 'The second shot is too dark' },
  ]

  const [film, ...rest] = shortenFinishedRequests(history, journal)
  expect(rest).toEqual(history.slice(-2))
  const text = JSON.stringify(film!.content).replaceAll('\\"', '"')
  expect(text).toContain('{"id":"shot_0a","sceneId":"scene_a","index":1},{"id":"shot_1a","index":2}')
  for (const { entityId } of cards.map(({ references }) => references)) expect(text).toContain(`{"entityId":"${entityId}","windowId":`)
  expect(text).toMatch(/"title":"My story"[\s\S]*Make the film/)
  expect(text).not.toMatch(/"index":0|asset_a|16:9|preview_video|old-hash|untrusted/)
  for (const words of SHOTS) expect(text.split(words)).toHaveLength(2)
})

test('a film that the present request tells of is told only there', () => {
  const shots = SHOTS.map((prompt, index) => ({ id: `shot_${index}a`, index: index + 1, prompt }))
  const asked = (prompt: string, film: object): ModelMessage => ({ role: 'user', content: requestContextPrompt(undefined, prompt, film) })
  const history = [
    asked('Make it darker', { shots: [{ id: 'shot_0a', prompt: 'An earlier text\u2028of two lines' }] }),
    ...step(1, 'update_shot', { shotId: 'shot_0a', prompt: SHOTS[0] }, { ...shots[0], replaced: { prompt: 'An earlier text' } }),
    ...step(2, 'replace_episode_shots', { shots: SHOTS }, shots),
    asked('Undo that', { shots }),
  ]
  const [changed, now] = shortenFinishedRequests(history, journal).map(({ content }) => (typeof content === 'string' ? content : ''))
  expect(now).toBe(history.at(-1)!.content)
  expect(changed).toContain('"records":[],"calls":[{"tool":"update_shot"')
  expect(changed).toContain('"replaced":{"prompt":"An earlier text"}')
  for (const words of ['studio-film', 'replace_episode_shots', SHOTS[0]!]) expect(changed).not.toContain(words)
  expect(changed).toMatch(/^Current user request:\nMake it darker/)
})

test('a refused call is told only where nothing has come of it', () => {
  const refused = { error: 'Unknown field' }
  const [first, second] = SHOTS
  const history: ModelMessage[] = [
    { role: 'user', content: 'Make the film' },
    ...step(1, 'replace_episode_shots', { episodeId: 'episode_a', shots: [{ prompt: first, mood: 7 }] }, refused),
    ...step(2, 'update_shot', { shotId: 'shot_b', prompt: second }, refused),
    ...step(3, 'replace_episode_shots', { episodeId: 'episode_a', shots: [{ prompt: first }] }, [{ id: 'shot_a' }]),
    ...step(4, 'update_shot', { shotId: 'shot_a', emotion: 'calm' }, { id: 'shot_a' }),
    { role: 'user', content: requestContextPrompt(undefined, 'Go on', { shots: [{ id: 'shot_a', prompt: first }] }) },
  ]
  const told = JSON.stringify(shortenFinishedRequests(history, journal)[0]).replaceAll('\\"', '"')
  expect(told).toContain(`"calls":[{"tool":"update_shot","input":{"shotId":"shot_b","prompt":"${second}"},"failure":"Unknown field"}]`)
})

test('a picture that was refused is told of, though another one was ordered later', () => {
  const [first, second] = SHOTS
  const history: ModelMessage[] = [
    { role: 'user', content: 'Draw both' },
    ...step(1, 'submit_image_generation', { worldId: 'world_a', prompt: first }, { error: 'The provider refuses this prompt' }),
    ...step(2, 'submit_image_generation', { worldId: 'world_a', prompt: second }, { id: 'generation_task_a' }),
    { role: 'user', content: 'Go on' },
  ]
  expect(JSON.stringify(shortenFinishedRequests(history, journal)[0])).toContain('The provider refuses this prompt')
})

test('what the latest change has replaced is told until another one is made, also behind questions', () => {
  const change = (number: number, earlier: string) => [
    { role: 'user', content: `Change ${number}` } as const,
    ...step(number, 'update_shot', { shotId: 'shot_a' }, { id: 'shot_a', replaced: { prompt: earlier } }),
  ]
  const question = (asked: string): ModelMessage[] => [
    { role: 'user', content: asked },
    ...step(9, 'get_studio_execution', {}, { tasks: [] }),
    { role: 'assistant', content: 'Three clips.' },
  ]
  let history = change(1, 'First words')
  const ask = (...request: ModelMessage[]) => JSON.stringify((history = shortenFinishedRequests([...history, ...request], journal)))
  ask(...question('What did it cost?'))
  ask(...question('Really?'))
  expect(ask({ role: 'user', content: 'Undo that' })).toContain('First words')
  ask(...change(2, 'Second words'))
  const told = ask({ role: 'user', content: 'Undo that' })
  expect([told.includes('First words'), told.includes('Second words')]).toEqual([false, true])
  ask({ role: 'user', content: 'Delete her' }, ...step(3, 'delete_world_assets', { worldId: 'world_a' }, { undoToken: 'token_a' }))
  expect(ask({ role: 'user', content: 'Undo that' })).toContain('token_a')
  const undo = { tool: 'replace_episode_shots', args: { undoToken: 'token_b' } }
  ask({ role: 'user', content: 'Anew' }, ...step(4, 'replace_episode_shots', { shots: SHOTS }, [[{ id: 'shot_b' }], { undo }]))
  const anew = ask({ role: 'user', content: 'Undo that' })
  expect([anew.includes('token_b'), anew.includes(SHOTS[0]!)]).toEqual([true, false])
})

test('a request that has ended without a word leaves no empty answer, which providers refuse', () => {
  const asked: ModelMessage = { role: 'user', content: 'Go on' }
  const shorter = shortenFinishedRequests([asked, ...step(1, 'get_episode', {}, { id: 'episode_a' }), asked], journal)
  expect(shorter.map(({ role }) => role)).toEqual(['user', 'user'])
})
