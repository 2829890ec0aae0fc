import { expect, test, vi } from 'vitest'
import { episodeIds } from '#schema/canvas/episode-ids'
import { asNode } from '#schema/canvas/node-data'
import { openTestTools } from '../test-tools'

test("each episode of a serial follows a change of its World, which saves their canvas once, also when one of them can't be laid out", async () => {
  const { store, call, createFilm } = await openTestTools()
  const { projectId, characterId, sceneId, episodeId: first, canvas, node } = await createFilm()
  const shots = [{ index: 1, sceneId, prompt: '@Ann waves from the Lamp room', referencePolicy: { characterRefs: [{ id: characterId }] } }]
  const others = await Promise.all(
    ['Two', 'Three'].map(async (title) => {
      const { id } = await call('upsert_episode', { projectId, title })
      await call('replace_episode_shots', { episodeId: id, shots })
      return id as string
    }),
  )
  const episodes = [first, ...others]
  for (const episodeId of episodes) await call('sync_episode_to_canvas', { projectId, episodeId })
  const revision = () => store.canvas.getCanvasDocumentRevision(projectId)
  const before = revision()
  await call('update_character', { characterId, name: 'Eve', visualDescription: 'A red coat' })
  expect(revision()).toBe(before + 1)
  const prompts = () => episodes.map((id) => store.production.listShots(id).at(-1)!.prompt)
  expect(prompts()).toEqual(episodes.map(() => expect.stringContaining('@Eve')))
  for (const episodeId of episodes) {
    const { asset, script } = episodeIds(episodeId)
    expect(node(asset('character', characterId)).data).toMatchObject({ entityName: 'Eve' })
    expect(asNode(node(script), 'script')!.data.script).toMatchObject({ characters: [{ name: 'Eve' }] })
  }

  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { script: damaged } = episodeIds(others[0]!)
  const windows = canvas().windows.map((window) =>
    window.id === damaged ? { ...window, data: { ...window.data, script: { shots: 7 } } } : window,
  )
  store.canvas.saveCanvasDocument(projectId, { ...canvas(), windows })
  await call('update_scene', { sceneId, name: 'Tower' })
  expect(node(episodeIds(others[1]!).asset('scene', sceneId)).data).toMatchObject({ entityName: 'Tower' })
})
