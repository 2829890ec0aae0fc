import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { validateVideoPromptTimeline } from '#schema/prompts/video-prompt-timeline'
import { createScriptShotGroupingRequest, materializeScriptShotGrouping } from '#schema/scripts/shot-grouping'
import { validateStoryboardCraft } from '#schema/scripts/storyboard-craft-validation'
import { readSampleStory } from '../../stand-ins/sample-stories'
import { UnfinishedOrders } from './client/unfinished-orders'
import { GeminiNovelAssetProvider } from './gemini-novel-asset-provider'
import { testTextModel } from './test-text-model'

const journeys = [
  { provider: 'gemini', locale: 'zh', cast: ['林夏', '陈伯', '阿满', '周敏', '林守义'], line: '今天不开了。' },
  { provider: 'openai', locale: 'en', cast: ['Mara', 'Finn', 'Tobias', 'Edith'], line: 'I need you to stop the night mail' },
] as const

for (const { provider, locale, cast, line } of journeys) {
  test(`a story in ${locale} becomes bound shots, units and prompts that need no repair, over ${provider}`, async () => {
    const { client, standIn, paidSteps, logged } = await testTextModel(provider)
    const sourceText = readSampleStory(locale)
    const { script, usage } = await client.generateScript({ prompt: '', sourceText, locale, responseMode: 'text_parallel_pipeline' })

    expect(paidSteps().sort()).toEqual(['asset-audit', 'assets', 'storyboard'])
    expect(usage?.totalTokens).toBe(standIn.ledger.charges.reduce((sum, { amount }) => sum + amount, 0))
    expect(script.characters.map(({ name }) => name).sort()).toEqual([...cast].sort())
    expect(validateStoryboardCraft(script, { locale })).toEqual([])
    expect(script.shotLinks?.map(({ status }) => status)).toEqual(script.shots.slice(1).map(() => 'ready'))
    const ids = new Map([...script.characters, ...script.scenes, ...script.props].map(({ name, id }) => [name, id]))
    for (const shot of script.shots)
      expect(shot.referencedAssetIds).toEqual(expect.arrayContaining(shot.requiredAssetNames?.map((name) => ids.get(name)) ?? []))

    const { shotGroupingPlan } = await client.generateScript(createScriptShotGroupingRequest({ script, locale }))
    const grouped = shotGroupingPlan && materializeScriptShotGrouping(script, shotGroupingPlan)
    expect(grouped?.shots.length).toBeLessThan(script.shots.length)
    const prompts: string[] = []
    for (const unit of grouped?.shots ?? []) {
      const { prompt } = await client.optimizeVideoPrompt({
        prompt: unit.finalPrompt ?? '',
        locale,
        sourceScript: grouped,
        sourceScriptShotId: unit.id,
      })
      expect(validateVideoPromptTimeline(prompt, unit)).toEqual([])
      prompts.push(prompt)
    }
    expect(prompts.join('\n')).toContain(line)
    expect(logged()).not.toMatch(/timeline_recovered|timeline_preserved|non-compliant/u)
  })
}

test('storyboard and assets are asked for at once; when one fails, the same order buys only that again', async () => {
  const request = { prompt: '林夏在码头等船。', responseMode: 'text_parallel_pipeline' } as const
  for (const [failing, held] of [
    ['storyboard', 'assets'],
    ['assets', 'storyboard'],
  ] as const) {
    const { client, standIn, steps, paidSteps } = await testTextModel()
    let release = () => {}
    const until = new Promise<void>((resolve) => (release = resolve))
    standIn.faults.at(held, { kind: 'stall', until })
    standIn.faults.at(failing, { kind: 'fail', status: 503, message: `No ${failing}.` })
    await expect(client.generateScript({ ...request, runId: 'first' })).rejects.toThrow(`No ${failing}.`)
    await expect.poll(steps).toContain(held)
    const script = client.generateScript({ ...request, runId: 'second' })
    release()
    expect((await script).script.characters).not.toEqual([])
    expect(paidSteps().sort()).toEqual(['asset-audit', 'assets', 'storyboard'])
    await client.generateScript(request)
    expect(paidSteps().length).toBe(6)
  }
})

test('an order that ended with the program, or before its result was stored, is paid only for what was missing, and then forgotten', async () => {
  const { standIn, paidSteps } = await testTextModel()
  const folder = await mkdtemp(join(tmpdir(), 'unfinished-orders-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  const start = (storingMs?: number) =>
    new GeminiNovelAssetProvider({
      ...{ keys: { getTextProviderConfig: () => standIn.configFor('gemini') }, fetch },
      unfinishedOrders: new UnfinishedOrders(folder, storingMs),
    })
  const request = { prompt: '林夏在码头等船。', responseMode: 'text_parallel_pipeline' } as const
  standIn.faults.at('storyboard', { kind: 'stall' })
  start()
    .generateScript({ ...request, runId: 'run-1' })
    .catch(() => {})
  await expect.poll(async () => [paidSteps(), (await readdir(folder)).length]).toEqual([['assets', 'asset-audit'], 2])

  const { script } = await start().generateScript({ ...request, runId: 'run-2' })
  expect(script.characters).not.toEqual([])
  expect((await start(0).generateScript({ ...request, runId: 'run-3' })).script).toEqual(script)
  expect(paidSteps()).toEqual(['assets', 'asset-audit', 'storyboard'])
  expect(await readdir(folder)).toEqual([])
  await start().generateScript({ ...request, runId: 'run-4' })
  expect(paidSteps()).toHaveLength(6)
})

test('nothing is paid for a script without any text, or of a whole novel unless a part or a short film of it is wanted', async () => {
  const { client, steps, paidSteps } = await testTextModel()
  const responseMode = 'text_parallel_pipeline'
  await expect(client.generateScript({ prompt: ' ', responseMode })).rejects.toThrow('Script prompt or source text is required.')
  const novel = { prompt: '', sourceText: readSampleStory('en').repeat(20), responseMode } as const
  await expect(client.generateScript(novel)).rejects.toMatchObject({ code: 'SCRIPT_SOURCE_TOO_LONG' })
  expect(steps()).toEqual([])
  for (const order of [{ prompt: 'Only the first chapter' }, { shotPlanningMode: 'fixed', targetShotCount: 8 } as const])
    await client.generateScript({ ...novel, ...order }).catch(() => {})
  expect(paidSteps().filter((step) => step === 'storyboard')).toHaveLength(2)
})
