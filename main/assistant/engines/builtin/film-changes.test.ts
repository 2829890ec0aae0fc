import { expect, onTestFinished, test } from 'vitest'
import { toList, toRecord } from '#schema/record-reading'
import { startTextModelStandIn } from '../../../../stand-ins/text-model'
import type { AssistantStep } from '../../../../stand-ins/text-model/assistant/scripted-assistant'
import { openTestRuntime } from '../../test-runtime'
import { connectBuiltin } from './own-key-model'

/**
 * 360 characters, so the ten shots of the first test carry 3600 characters of prompts.
 */
const LIGHT = 'Low morning light lies over the harbour, and a rope creaks. '.repeat(6)

async function openFilm() {
  const model = await startTextModelStandIn()
  onTestFinished(() => model.close())
  const keys = { getTextProviderConfig: async () => model.configFor('gemini') }
  const opened = await openTestRuntime({
    engines: { connectBuiltin: (tools, options) => connectBuiltin(keys, tools, options, fetch) },
  })
  const { request, ended } = opened
  // Returns the model requests of this turn alone, as JSON. The closing text takes a request of
  // its own, so one scripted step makes two. It fails when the turn ends in an error, so turns
  // that are to break off use `request` directly.
  const ask = async (prompt: string, ...steps: AssistantStep[]) => {
    const first = model.requests.length
    model.assistant.script(...steps, { text: `Done: ${prompt}` })
    await request({ prompt })
    expect((await ended()).error).toBeUndefined()
    return model.requests.slice(first).map(({ json }) => JSON.stringify(json))
  }
  return { ...opened, model, ask }
}

/**
 * A Gemini request holds its messages in `contents`. Each comes back as JSON, to be searched as
 * text.
 */
const readContents = (step: string | undefined) => toList(toRecord(JSON.parse(step!)).contents).map((content) => JSON.stringify(content))

test('a small change of a film stays cheap, however much was done before it, and knows what it needs to go on and to undo', async () => {
  const { projectId, worldId, episodeId, store, ask } = await openFilm()
  const shots = Array.from({ length: 10 }, (_, index) => ({ index: index + 1, prompt: LIGHT, durationSeconds: 5 }))
  const guide = (path: string) => ({ name: 'read_production_guide', args: { path } })
  const film = await ask(
    'Make the film',
    { calls: [{ name: 'get_project_context' }, guide('modules/episode-planning/SKILL.md'), guide('modules/prompt-compiler/SKILL.md')] },
    { calls: [{ name: 'get_world', args: { worldId } }] },
    { calls: [{ name: 'replace_episode_shots', args: { episodeId, shots } }] },
    { calls: [{ name: 'sync_episode_to_canvas', args: { projectId, episodeId } }] },
  )
  const [shot] = store.production.listShots(episodeId)
  const shotId = shot!.id
  const change = (prompt: string) => ({ calls: [{ name: 'update_shot', args: { shotId, prompt } }] })
  await ask('Darker', change(`${LIGHT}Dusk.`))
  const steps = await ask('Brighter', change(`${LIGHT}Noon.`))
  // Both requests of the change count together, with all that they repeat of the conversation.
  const characters = steps.join('').length
  console.info(`The film's last step has ${film.at(-1)!.length} characters, a later change ${characters}.`)
  // Nothing had to be looked up.
  expect(steps).toHaveLength(2)
  expect(characters).toBeLessThan(65_000)

  const [step] = await ask('Undo that')
  const told = readContents(step)
  // The whole film as it is now, and the words that the last change has replaced.
  for (const { id } of store.production.listShots(episodeId)) expect(told.at(-1)).toContain(id)
  // The contents are three requests, each with its answer, and then the new one. "Dusk." stands
  // just with "Brighter", the request whose change replaced it. In the last place it would mean an
  // outdated film.
  expect(told.map((content) => content.includes('Dusk.'))).toEqual([false, false, false, false, true, false, false])
  expect(told.map((content) => /Done: [\w ]+/.exec(content)?.[0])).toEqual([
    ...[undefined, 'Done: Make the film', undefined, 'Done: Darker', undefined, 'Done: Brighter', undefined],
  ])
})

test('the call that takes a change back is described to whoever is asked for it, or looks up an earlier one', async () => {
  const { episodeId, shotIds, ask } = await openFilm()
  const listTools = (step: string | undefined) => JSON.stringify(toRecord(JSON.parse(step!)).tools)
  const [before] = await ask('Add a shot', { calls: [{ name: 'create_shot', args: { episodeId, index: 3, prompt: 'It snows.' } }] })
  const [undoing] = await ask('Undo that')
  // Another change comes in between, so the snow is no longer what was changed last. The tool is
  // then missing from the first request and appears after the model has called get_episode.
  await ask('Darker', { calls: [{ name: 'update_shot', args: { shotId: shotIds[0], prompt: 'Dusk.' } }] })
  const [asked, lookedUp] = await ask('Without the snow', { calls: [{ name: 'get_episode', args: { episodeId } }] })
  // The quotation marks make this match the tool's name as a whole string, not a mention within
  // another tool's description.
  const isDescribed = [before, undoing, asked, lookedUp].map((step) => listTools(step).includes('"replace_episode_shots"'))
  expect(isDescribed).toEqual([false, true, false, true])
})

test.each(['a stop', 'a restart'])(
  'after %s the conversation goes on as if there had been none, and the change can be undone',
  async (end) => {
    const opened = await openFilm()
    const { projectId, shotIds, model, ask, runtime, calls } = opened
    const [shotId] = shotIds
    await ask('Hello')
    await ask('Darker', { calls: [{ name: 'update_shot', args: { shotId, prompt: 'Dusk.' } }] })
    const wait = { name: 'get_studio_execution', args: { waitForTasks: true } }
    const change = { name: 'update_shot', args: { shotId, prompt: 'Noon.' } }
    // No closing text is scripted, because this turn is to be cut off while it waits for its
    // tasks.
    model.assistant.script({ calls: [change, { name: 'submit_video_generation', args: { shotId } }, wait] })
    await opened.request({ prompt: 'Brighter' })
    // The changes of shots add nothing to `calls`, or "Darker" would have counted already. One
    // entry shows that the turn has got as far as its video.
    await expect.poll(() => calls.length).toBe(1)
    if (end === 'a stop') await runtime.stop(projectId)
    else await runtime.close()

    // Counted after the end, so that this index is the first model request of the turn that
    // follows.
    const first = model.requests.length
    model.assistant.script({ text: 'Done.' })
    // After a restart the conversation is continued through a newly started runtime, after a stop
    // through the same one.
    const { request, ended } = end === 'a stop' ? opened : opened.start()
    await request({ prompt: 'Undo that' })
    expect((await ended()).error).toBeUndefined()
    const told = readContents(JSON.stringify(model.requests[first]!.json))
    const asked = told.map((content) => /(?:Done: )?(?:Hello|Darker|Brighter|Undo that)/.exec(content)?.[0])
    // "Brighter" has no answer behind it, and nothing was put in its place.
    expect(asked).toEqual(['Hello', 'Done: Hello', 'Darker', 'Done: Darker', 'Brighter', 'Undo that'])
    // The last test finds this word where earlier messages are retold in a single content. Here
    // they must come as messages of their own.
    expect(told.join('')).not.toContain('saved-conversation')
    expect(told.at(-2)).toMatch(/replaced[^]*Dusk/)
  },
)

test('messages that the service has refused are not sent again', async () => {
  const { model, ask, request, ended } = await openFilm()
  await ask('Hello')
  // The fault hits one model request; the turn after it must succeed again.
  model.faults.at('assistant', { kind: 'fail', status: 400, message: 'maximum context length' })
  await request({ prompt: 'All of it' })
  expect((await ended()).error).toBe('AGENT_MODEL_CONTEXT_LIMIT')
  const [next] = await ask('Go on')
  // A single content is expected: the earlier conversation is retold inside the new request, not
  // sent as separate messages.
  expect(readContents(next)).toEqual([expect.stringMatching(/saved-conversation[^]*Hello[^]*Go on/)])
})
