import { expect, test } from 'vitest'
import { toModelResult } from './model-results'

const answer = (value: unknown) => ({ content: [{ type: 'text' as const, text: JSON.stringify(value) }], isError: false })

test('a model is told what is new to it: not what its call has said, but all that came out otherwise or was replaced', () => {
  const [look, line] = ['A stout man of fifty in a yellow raincoat', 'Ann: I have waited here for a whole year.']
  const input = { characterId: 'character_0123456789abcdef', name: 'The keeper of the harbour', visualDescription: look, dialogue: line }
  const made = {
    id: 'character_0123456789abcdef',
    name: input.name,
    dna: { visualDescription: look, profile: 'He hums old songs all day' },
  }
  const changed = {
    ...made,
    dialogue: `${line} Truly.`,
    replaced: { visualDescription: look },
    warning: 'The film shows the earlier look.',
  }
  const { dna: _dna, ...told } = changed
  expect(toModelResult(answer(changed), { tool: 'update_character', input })).toEqual({ ...told, dna: { profile: made.dna.profile } })
  expect(toModelResult(answer([made]), { tool: 'get_world', input: { worldId: 'world_a' } })).toEqual([made])
})

test('of queued tasks a model is told the ids, and of others how they stand', () => {
  const tasks = ['queued', 'failed'].map((status, index) => ({ id: `task_${index}`, status }))
  const tell = (list: object[]) =>
    toModelResult(answer({ taskIds: ['task_0', 'task_1'], tasks: list }), { tool: 'submit_image_generation_batch', input: {} })
  expect(tell(tasks.slice(0, 1))).toEqual({ taskIds: ['task_0', 'task_1'] })
  expect(tell(tasks)).toMatchObject({ tasks })
})

test('of shots beside each other none tells a line that its call has said, however short, but all that came out otherwise', () => {
  const lines = ['Mo: Jump!', 'Ann: I have waited here for a whole year.', 'Mo: Now.']
  const shots = lines.map((dialogue, index) => ({ index: index + 1, dialogue }))
  const made = shots.map((shot) => ({ id: `shot_${shot.index}`, ...shot })).with(2, { id: 'shot_3', index: 3, dialogue: 'Ann: Now.' })
  expect(toModelResult(answer(made), { tool: 'replace_episode_shots', input: { shots } })).toEqual([
    { id: 'shot_1', index: 1 },
    { id: 'shot_2', index: 2 },
    { id: 'shot_3', index: 3, dialogue: 'Ann: Now.' },
  ])
})
