import { expect, test } from 'vitest'
import { createDefaultShotGenerationContract } from '#schema/production/shots/shot-generation-contract'
import { openTestRequests } from './test-requests'

test('shows, episodes and shots pass as the interface sends them', async () => {
  const { localStore } = openTestRequests()
  const { id: worldId } = await localStore.createWorld({ name: 'Moon harbour' })
  const { id: projectId } = await localStore.createProject('Dawn')
  const { id: showId } = await localStore.createShow({ projectId, worldId, title: 'Tides' })
  const episode = await localStore.upsertEpisode({
    projectId,
    showId,
    sourceScriptWindowId: 'script',
    title: '',
    targetDurationSeconds: 60,
  })
  expect(await localStore.listEpisodes(projectId)).toEqual([episode])
  expect(await localStore.updateEpisode(episode.id, { title: 'One' })).toMatchObject({ title: 'One', showId, targetDurationSeconds: 60 })
  expect(await localStore.updateEpisode(episode.id, { targetDurationSeconds: null })).toMatchObject({ targetDurationSeconds: null })

  const shot = await localStore.createShot(episode.id, { index: 0, prompt: '', dialogue: 'Go.', durationSeconds: 4 })
  const contract = createDefaultShotGenerationContract({ music: 'native' })
  expect(await localStore.updateShot(shot.id, { generationContract: contract })).toMatchObject({
    dialogue: 'Go.',
    generationContract: contract,
  })
  expect(await localStore.updateShot(shot.id, { prompt: 'Rain' })).toMatchObject({ prompt: 'Rain', generationContract: contract })
  expect(await localStore.updateShot(shot.id, { generationContract: null })).toMatchObject({ generationContract: null, durationSeconds: 4 })

  const scriptShot = { index: 0, prompt: 'Snow', sourceScriptShotId: 'one' }
  const script = { episodeId: episode.id, sourceScriptWindowId: 'script', shots: [scriptShot, { ...scriptShot, sourceScriptShotId: '' }] }
  await expect(localStore.reconcileEpisodeShots(script)).rejects.toThrow('Source script shot id')
  expect(await localStore.listShots(episode.id)).toHaveLength(1)
  expect((await localStore.reconcileEpisodeShots({ ...script, shots: [scriptShot] })).items).toMatchObject([{ shot: { prompt: 'Snow' } }])
  expect(await localStore.deleteShot(shot.id)).toBeUndefined()
  await expect(localStore.deleteShot(shot.id)).rejects.toThrow(`Shot ${shot.id} was not found.`)
})
