import { expect, test } from 'vitest'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { openTestStoryboard } from './test-storyboard'

test.each([
  ['prop', '红风筝', '绿风筝', '小满举起红风筝，风筝铺亮着灯', '小满举起绿风筝，风筝铺亮着灯'],
  ['character', 'Nora', 'Nora Hale', 'Nora (yellow coat) waves', 'Nora Hale (yellow coat) waves'],
  ['character', 'Sam', 'Sem', "Sam opens Samuel's door", "Sem opens Samuel's door"],
] as const)(
  'a clip that is ordered right after a new name is sent with it, whoever gave it: %s %s',
  async (kind, former, name, frame, renamed) => {
    const film = await openTestStoryboard([{ visualDescription: frame }])
    const { store, call, order, openWorld, composeAll, generateVideos, shots, shotIds } = film
    const { assets } = await openWorld([[kind, former], ...(former === 'Nora' ? ([[kind, 'Nora (yellow coat)']] as const) : [])])
    composeAll(() => frame)
    await generateVideos()
    const { entityId } = assets[0]!
    const rename = (change: object) => call(`update_${kind}`, { [`${kind}Id`]: entityId, ...change })
    const read = () => shots().map(({ visualDescription, finalPrompt }) => [visualDescription, finalPrompt?.replaceAll('@', '')])
    const send = async () => (await order('submit_video_generation', { shotId: shotIds[0] }))[0]?.replaceAll('@', '')

    const { replaced } = await rename({ name })
    expect(read()).toEqual([[renamed, renamed]])
    expect(await send()).toContain(renamed)
    // As after a lost answer.
    await rename({ name })
    expect(read()).toEqual([[renamed, renamed]])
    await rename(replaced)
    expect(read()).toEqual([[frame, frame]])

    store.worlds[kind === 'prop' ? 'updateProp' : 'updateCharacter'](entityId, { name })
    expect(await send()).toContain(renamed)
  },
)

test.each([
  { kind: 'character', from: '陆先生', to: '沈明远', others: ['先生', '老陆'], told: ['老陆'] },
  { kind: 'character', from: '大喇叭', to: '阿铜', others: ['喇叭'], told: [] },
  { kind: 'character', from: 'old captain', to: 'Ann', others: ['the captain', 'Mr. Finch'], told: ['Mr. Finch'] },
  {
    kind: 'scene',
    from: 'little unpainted house',
    to: 'blue cottage',
    others: ['the house', 'the unpainted house'],
    told: ['the unpainted house'],
  },
  { kind: 'prop', from: '一盏马灯', to: '手电', others: ['马灯', 'ランプ'], told: [] },
] as const)('whoever renames $from to $to hears of other names that surely mean it: $told', async ({ kind, from, to, others, told }) => {
  const film = await openTestStoryboard(others.map((other) => ({ visualDescription: `“${other}。”` })))
  const { call, openWorld, editStoryboard, composeAll, generateVideos } = film
  const { assets } = await openWorld([[kind, from]])
  const field = `${kind}s` as const
  editStoryboard((script) => ({ ...script, [field]: script[field].map((one) => ({ ...one, aliases: [...others] })) }))
  composeAll(({ visualDescription }) => visualDescription!)
  await generateVideos()
  const { warning = '' } = await call(`update_${kind}`, { [`${kind}Id`]: assets[0]!.entityId, name: to })
  expect(Array.from(warning.matchAll(/"([^"]+)" is still said/gu), ([, word]) => word)).toEqual(told)
})

test.each([
  { kind: 'prop', from: '狐の面', to: '天狗の面', frame: 'おきぬが狐の面をつける。狐の面が光る。' },
  { kind: 'scene', from: '渡船码头', to: '老船坞', frame: '小满走进渡船码头。渡船码头亮着灯。' },
  { kind: 'character', from: 'Sam', to: 'Toby', frame: 'Sam waves. Ben sees Sam.' },
] as const)('the name $from is taken back from shots and story, whether those had $to at once or one after the other', async (renaming) => {
  const { kind, from, to, frame } = renaming
  const film = await openTestStoryboard([
    { visualDescription: frame, directorPlan: { openingFrame: frame } },
    { visualDescription: frame, directorPlan: {} },
  ])
  const { call, canvas, save, openWorld, composeAll, generateVideos, shots, editRow, rowIds } = film
  const { assets } = await openWorld([[kind, from]])
  composeAll(() => frame)
  await generateVideos()
  const story = createSampleWindow({ id: 'story', type: 'text-editor', data: { text: frame } })
  const joined = { id: 'line', fromWindowId: 'story', toWindowId: 'storyboard', createdAt: canvas().updatedAt }
  save({ ...canvas(), windows: [...canvas().windows, story], connections: [...canvas().connections, joined] })
  const rename = (change: object) => call(`update_${kind}`, { [`${kind}Id`]: assets[0]!.entityId, ...change })
  const read = () => [
    canvas().windows.find(({ id }) => id === 'story')!.data.text,
    ...shots().flatMap((shot) => [shot.visualDescription, shot.directorPlan!.openingFrame, shot.finalPrompt?.replaceAll('@', '')]),
  ]
  const before = read()
  const [there, back] = [{ inStory: { [from]: to } }, { name: from, inStory: { [to]: from } }]

  await rename({ name: to, ...there })
  const renamed = read()
  expect(renamed.join()).not.toContain(from)
  await rename(back)
  expect(read()).toEqual(before)

  // A row that is written in between has the former name, and an answer gets lost.
  const { warning } = await rename({ name: to, inStory: {} })
  expect(warning).toContain(`make this call again with inStory ${JSON.stringify(there.inStory)}.`)
  editRow(rowIds[1]!, { visualDescription: frame })
  for (const change of [there, { name: to, ...there }]) await rename(change)
  await rename(back)
  expect(read()).toEqual(before)
})

test.each([
  ["Grandpa's candle", 'candle'],
  ['candle', 'candle'],
  ["Grandpa's candle", 'lamp'],
])('what shots call a thing beside its name follows an agent that gives it other words: %s, "%s"', async (name, word) => {
  const frames = ["Ann takes Grandpa's lantern. The lantern swings.", 'Ben sits beside a lantern. "My lantern!" A candle burns.', 'A lamp.']
  const film = await openTestStoryboard(frames.map((frame) => ({ visualDescription: frame, directorPlan: { openingFrame: frame } })))
  const { call, openWorld, editStoryboard, composeAll, generateVideos, shots, shotIds } = film
  const { assets } = await openWorld([
    ['prop', "Grandpa's lantern"],
    ['prop', 'lamp'],
  ])
  editStoryboard((script) => ({ ...script, props: script.props.map((one, at) => (at === 0 ? { ...one, aliases: ['lantern'] } : one)) }))
  composeAll(({ visualDescription }) => visualDescription!)
  await generateVideos()
  const read = () => shots().map((shot) => [shot.visualDescription, shot.directorPlan!.openingFrame])
  const change = (given: object) => call('update_prop', { propId: assets[0]!.entityId, ...given })

  const { replaced, warning } = await change({ name, inStory: { lantern: word } })
  // Two things that are both called a lamp would be neither.
  const told = word === 'lamp' ? 'lantern' : word
  const texts = [`Ann takes ${name}. The ${told} swings.`, `Ben sits beside a ${told}. "My lantern!" A candle burns.`, 'A lamp.']
  expect(read()).toEqual(texts.map((text) => [text, text]))
  expect(warning).toContain(`"lantern" is still said in ${(word === 'lamp' ? shotIds.slice(0, 2) : [shotIds[1]]).join(', ')}.`)
  // As after a lost answer.
  await change({ name, inStory: { lantern: word } })
  await change(replaced)
  expect(read()).toEqual(frames.map((text) => [text, text]))
})

test('an agent that takes a thing out of its rows hears that the prompt still has it from what was planned', async () => {
  const plan = { openingFrame: 'Ben sits. The lantern burns.' }
  const composed = { finalPrompt: 'Ben sits.', finalPromptSource: 'generated', finalPromptStatus: 'pending' } as const
  const rows = [{ visualDescription: 'Ben sits.', lightingMood: 'Light of the lantern', directorPlan: plan, ...composed }]
  const { call, openWorld, generateVideos, shotIds } = await openTestStoryboard(rows)
  await openWorld([['prop', 'lantern']])
  await generateVideos()
  const light = (told: string) => call('update_shot', { shotId: shotIds[0], rows: { 1: { light: told } } })
  expect(await light('A lantern, dimmed')).not.toHaveProperty('warning')
  expect(await light('Moonlight')).toMatchObject({ warning: expect.stringContaining('still says "lantern"'), prompt: expect.anything() })
})

test('shots that keep a former name within a longer one are told as such, and not as clips with prompts of their own', async () => {
  const { call, openWorld, editStoryboard, generateVideos, shotIds } = await openTestStoryboard([{ visualDescription: 'Sam Tuck waves.' }])
  const { assets } = await openWorld([['character', 'Sam']])
  editStoryboard((script) => ({ ...script, characters: script.characters.map((one) => ({ ...one, aliases: ['Sam Tuck'] })) }))
  await generateVideos()
  const { warning } = await call('update_character', { characterId: assets[0]!.entityId, name: 'Old Tom' })
  expect(warning).toContain(`These shots still say Sam: ${shotIds[0]}.`)
})

test('a clip whose prompt names somebody beside the look that it shows is finished under their new name, and outdated by another place', async () => {
  const film = await openTestStoryboard([{ visualDescription: 'Sam waves.' }])
  const { call, calls, openWorld, shotIds, storeClip, projectId } = film
  const [shotId] = shotIds
  const { assets } = await openWorld([
    ['character', 'Sam'],
    ['character', 'Sam·nightshirt'],
  ])
  const prompt = 'Framing: Full shot, Sam right\nFrame: @Sam·nightshirt waves.\nSpeech: No dialogue or narration.'
  await call('update_shot', { shotId, prompt })
  const { id: taskId } = await call('submit_video_generation', { shotId })
  await expect.poll(() => calls.length).toBe(1)
  calls[0]!.succeed(await storeClip('red'))
  await expect.poll(() => call('get_generation_task', { taskId })).toMatchObject({ status: 'completed' })
  const [{ id: episodeId }] = await call('list_episodes', { projectId })
  const list = () => call('list_shots', { episodeId })
  await call('update_character', { characterId: assets[0]!.entityId, name: 'Toby' })
  expect(await list()).toMatchObject([{ clip: 'finished', prompt: expect.stringContaining('Toby right') }])
  await call('update_shot', { shotId, prompt: prompt.replaceAll('Sam', 'Toby').replace('right', 'left') })
  expect(await list()).toMatchObject([{ clip: 'outdated' }])
})
