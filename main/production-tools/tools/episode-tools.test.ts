import { expect, test } from 'vitest'
import { openTestStoryboard } from '../canvas/test-storyboard'
import { openTestTools } from '../test-tools'

const NAMES = [
  { name: 'Untitled project 1', expected: 'The Ferryman' },
  { name: '未命名项目', expected: 'The Ferryman' },
  { name: '無題のプロジェクト 12', expected: 'The Ferryman' },
  { name: 'Untitled project', others: ['the ferryman'], expected: 'The Ferryman-1' },
  { name: 'Untitled project for Mei', expected: 'Untitled project for Mei' },
  { name: '摆渡人', expected: '摆渡人' },
]
test.each(NAMES)('the first film of "$name" names the project unless somebody has', async ({ name, others = [], expected }) => {
  const { store, call } = await openTestTools()
  for (const other of others) store.projects.createProject(other)
  const { id: projectId } = store.projects.createProject(name)
  await call('upsert_episode', { projectId, title: 'The Ferryman' })
  await call('upsert_episode', { projectId, title: 'The Storm' })
  expect(store.requireProject(projectId).name).toBe(expected)
})

test('a film that gets its title once it is laid out names the project, too', async () => {
  const { store, call } = await openTestTools()
  const { id: projectId } = store.projects.createProject('Untitled project 1')
  const film = { projectId, sourceScriptWindowId: 'film' }
  const { id: episodeId } = await call('upsert_episode', film)
  await call('replace_episode_shots', { episodeId, shots: [{ index: 1, prompt: 'Fog' }] })
  await call('sync_episode_to_canvas', { projectId, episodeId })
  await call('upsert_episode', { ...film, title: 'The Ferryman' })
  expect(store.requireProject(projectId).name).toBe('The Ferryman')
})

test("an agent that gives the episode of a user's storyboard a title hears which ones the window still shows", async () => {
  const { store, call, projectId } = await openTestStoryboard([{ visualDescription: 'Fog' }])
  const film = { projectId, sourceScriptWindowId: 'storyboard' }
  expect((await call('upsert_episode', { ...film, title: 'Dusk' })).warning).toContain('the project "Dawn"')
  store.projects.renameProject(projectId, 'Dusk')
  expect((await call('upsert_episode', { ...film, title: 'Dusk' })).warning ?? '').not.toContain('project')
})

test('an id that nothing has is an error, and no empty film', async () => {
  const { call } = await openTestTools()
  const [projectId, episodeId, shotId] = ['p', 'e', 's']
  for (const [tool, args] of Object.entries({
    ...{ list_episodes: { projectId }, list_shots: { episodeId }, list_shot_module_plans: { shotId }, list_shot_take_reviews: { shotId } },
    submit_image_generation: { projectId, prompt: 'A quay', operationId: 'a' },
    submit_video_generation: { projectId, prompt: 'A quay', operationId: 'b' },
  }))
    await expect(call(tool, args), tool).rejects.toThrow('not found')
})
