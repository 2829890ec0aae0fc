import { expect, test } from 'vitest'
import { planVideoOrder } from '#schema/canvas/video-order/planned-order'
import { orderSurroundings, requireCanvas } from './project-canvas'
import { openTestStoryboard } from './test-storyboard'

test("an agent hears what is sent with a clip of the user's storyboard without being meant, and what helps against it", async () => {
  const film = await openTestStoryboard([
    {
      ...{ requiredAssetNames: ['玛拉（红大衣）', '码头', '钥匙', '绳子'], directorPlan: { sceneLocation: '码头' } },
      ...{ visualDescription: '码头上，玛拉拿着钥匙。', finalPrompt: '@码头上，@玛拉（红大衣）拿着@钥匙。' },
    },
  ])
  const { call, store, projectId, clips } = film
  const { assets, create } = await film.openWorld([
    ['character', '玛拉（红大衣）'],
    ['scene', '码头'],
    ['prop', '钥匙'],
    ['prop', '绳子'],
  ])
  film.editStoryboard((before) => ({ ...before, scenes: before.scenes.map((pier) => ({ ...pier, aliases: ['栈桥'] })) }))
  await film.generateVideos()
  const { entityId: lanternId } = await create('prop', '灯笼')
  await create('character', '玛拉')
  const listThings = () => {
    const { references } = planVideoOrder(clips()[0]!, orderSurroundings(store, requireCanvas(store, projectId)))!
    return references.flatMap(({ name = [], role }) => (role === 'prop' ? name : []))
  }
  const inCoat = '栈桥上，@玛拉（红大衣）'

  const stillSent = [/name 绳子, but .*ask the user/, /name 钥匙, but .* frames/]
  const cases: { warnings?: RegExp[]; sent?: string[]; [field: string]: unknown }[] = [
    {
      ...{ prompt: `${inCoat}拿着灯笼。`, referencePolicy: { propRefs: [lanternId] } },
      warnings: stillSent,
    },
    { referencePolicy: { propRefs: [] }, warnings: stillSent },
    { prompt: `${inCoat}等着。`, referencePolicy: { propRefs: [lanternId] } },
    { prompt: `${inCoat}拿着钥匙。`, warnings: [/name 灯笼, .*same referencePolicy without/, /name 绳子, /] },
    { referencePolicy: { propRefs: [] }, warnings: [/name 绳子, /], sent: ['钥匙', '绳子'] },
    { prompt: '栈桥上，@玛拉拿着钥匙和绳子。', warnings: [/shows 玛拉（红大衣）, .*write @玛拉（红大衣）/] },
    {
      ...{ rows: { 1: { frame: '码头上，玛拉拿着绳子。' } }, prompt: `${inCoat}拿着绳子。` },
      sent: ['绳子'],
    },
  ]
  for (const { warnings = [], sent, ...change } of cases) {
    const { warning = '' } = await call('update_shot', { shotId: film.shotIds[0], ...change })
    const told = warning.split('\n').filter((line: string) => /^The (?:prompt doesn't|storyboard shows)/.test(line))
    expect([change, told]).toEqual([change, warnings.map((words) => expect.stringMatching(words))])
    if (sent) expect(listThings().toSorted()).toEqual(sent.toSorted())
  }
  // What the words left out before is no news when only the time is another.
  const [changed, later] = [
    await call('update_shot', { shotId: film.shotIds[0], prompt: '清晨，栈桥上，@玛拉提着灯笼。' }),
    await call('update_shot', { shotId: film.shotIds[0], prompt: '深夜，栈桥上，@玛拉提着灯笼。' }),
  ]
  expect([changed.warning, later.warning ?? '']).toEqual([expect.stringContaining('name 绳子'), expect.not.stringContaining('name 绳子')])
  const { id, warning } = await call('submit_video_generation', { shotId: film.shotIds[0], prompt: '栈桥上，@玛拉看着@灯笼。' })
  expect(warning).toMatch(/name 绳子, .*\n.*write @玛拉（红大衣）/)
  await call('cancel_generation_task', { taskId: id })

  // The user has crossed the coat off.
  const { connections, ...canvas } = film.canvas()
  film.save({ ...canvas, connections: connections.filter(({ fromWindowId }) => fromWindowId !== assets[0]!.name) })
  expect(clips()[0]!.data.removedEntityIds).toContain(assets[0]!.entityId)
  const change = await call('update_shot', { shotId: film.shotIds[0], prompt: '栈桥上，@玛拉拿着@绳子。' })
  expect(change.warning ?? '').not.toContain('红大衣')
})
