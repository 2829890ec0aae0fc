import { expect, test, vi } from 'vitest'
import { openTestTools } from '../test-tools'

test('of many changes of shots the latest can be taken back, and none is written again with the next', async () => {
  const { store, call, createFilm } = await openTestTools()
  const { projectId, episodeId } = await createFilm()
  await call('sync_episode_to_canvas', { projectId, episodeId })
  const write = vi.spyOn(store.repositories.settings, 'setJson')
  const undoTokens: string[] = []
  for (let index = 3; index < 12; index += 1) {
    const { undo } = await call('create_shot', { episodeId, index, prompt: `Take ${index}` })
    undoTokens.push(undo.args.undoToken)
  }
  const keys = write.mock.calls.flatMap(([key, value]) => (JSON.stringify(value).includes('Take') ? key : []))
  expect(new Set(keys).size).toBe(undoTokens.length)
  expect(keys).toHaveLength(undoTokens.length)
  const read = vi.spyOn(store.repositories.settings, 'getJson')
  const { changes } = await call('get_episode', { episodeId })
  expect(changes.map(({ undoToken }: { undoToken: string }) => undoToken)).toEqual(undoTokens.slice(-8).toReversed())
  expect(read.mock.calls.flat().join()).not.toContain(undoTokens.at(-1))
  // Earlier versions have told nothing of them.
  store.repositories.settings.delete('toldAgentShotChanges')
  expect(await call('get_episode', { episodeId })).toMatchObject({ changes })
  await expect(call('replace_episode_shots', { episodeId, undoToken: undoTokens[0] })).rejects.toThrow('can no longer be undone')
  await call('replace_episode_shots', { episodeId, undoToken: undoTokens.at(-1) })
  expect(store.production.listShots(episodeId).at(-1)?.prompt).toBe('Take 10')
})

test('who takes a change back is told all shots in their places, and the texts of those alone that come with it', async () => {
  const { call, createFilm } = await openTestTools()
  const { projectId, episodeId } = await createFilm()
  await call('sync_episode_to_canvas', { projectId, episodeId })
  const places = (await call('list_shots', { episodeId })).map(({ id, index, title }: Record<string, unknown>) => ({ id, index, title }))
  await call('create_shot', { episodeId, index: 1, prompt: 'Rain.' })
  const undoLatest = async () => {
    const { undo } = await call('get_episode', { episodeId })
    return call(undo.tool, undo.args)
  }
  expect(await undoLatest()).toEqual(places)
  const [rain, ...others] = await undoLatest()
  expect([rain.prompt, ...others.map(Object.keys)]).toEqual(['Rain.', ...places.map(Object.keys)])
})
