import { expect, test } from 'vitest'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { addTestBlob } from '../../store/test-store'
import { openTestStoryboard } from './test-storyboard'

test("an agent hears what is still sent with a clip of the user's storyboard, though it lists other things", async () => {
  const film = await openTestStoryboard([
    {
      ...{ requiredAssetNames: ['码头', '钥匙'], directorPlan: { sceneLocation: '码头' } },
      ...{ visualDescription: '码头上放着一把钥匙。', finalPrompt: '@码头上放着一把@钥匙。' },
    },
  ])
  const { call, projectId, store, canvas } = film
  const { id: worldId } = await call('create_world', { name: '港口' })
  await call('set_project_active_world', { projectId, worldId })
  const create = async (kind: 'scene' | 'prop', name: string) => {
    const { id: entityId } = await call(`create_${kind}`, { worldId, name, description: name })
    await call(`attach_${kind}_asset`, { worldId, entityId, blobHash: addTestBlob(store, name) })
    return { kind, name, entityId }
  }
  const assets = [await create('scene', '码头'), await create('prop', '钥匙')]
  const nodes = assets.map(({ kind, name, entityId }) =>
    createSampleWindow({ id: name, type: 'world-asset', data: { worldId, entityType: kind, entityId, entityName: name } }),
  )
  film.save({ ...canvas(), windows: [...canvas().windows, ...nodes] })
  const [pier, key] = assets.map(({ kind, name, entityId }) =>
    createSampleAsset({ id: name, kind, name, promotedEntityId: entityId, worldAssetWindowId: name }),
  )
  film.editStoryboard((before) => ({ ...before, scenes: [{ ...pier!, aliases: ['栈桥'] }], props: [key!] }))
  await film.generateVideos()
  const { entityId: lanternId } = await create('prop', '灯笼')
  await create('scene', '厨房')

  for (const { warning, ...change } of [
    { prompt: '厨房里放着灯笼。', referencePolicy: { propRefs: [lanternId] }, warning: /name 码头, 钥匙, but .*ask the user/ },
    { prompt: '栈桥上放着钥匙。', warning: /name 灯笼, but .*ask the user/ },
    { prompt: '码头上放着灯笼和钥匙。' },
  ])
    expect([change, (await call('update_shot', { shotId: film.shotIds[0], ...change })).warning]).toEqual([
      change,
      warning && expect.stringMatching(warning),
    ])
})
