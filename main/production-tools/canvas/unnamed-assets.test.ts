import { expect, test } from 'vitest'
import { openTestStoryboard } from './test-storyboard'

test("an agent hears what is still sent with a clip of the user's storyboard, though it lists other things", async () => {
  const film = await openTestStoryboard([
    {
      ...{ requiredAssetNames: ['码头', '钥匙'], directorPlan: { sceneLocation: '码头' } },
      ...{ visualDescription: '码头上放着一把钥匙。', finalPrompt: '@码头上放着一把@钥匙。' },
    },
  ])
  const { call } = film
  const { create } = await film.openWorld([
    ['scene', '码头'],
    ['prop', '钥匙'],
  ])
  film.editStoryboard((before) => ({ ...before, scenes: before.scenes.map((pier) => ({ ...pier, aliases: ['栈桥'] })) }))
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
