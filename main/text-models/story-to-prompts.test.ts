import { expect, test } from 'vitest'
import { validateVideoPromptTimeline } from '#schema/prompts/video-prompt-timeline'
import { createScriptShotGroupingRequest, materializeScriptShotGrouping } from '#schema/scripts/shot-grouping'
import { validateStoryboardCraft } from '#schema/scripts/storyboard-craft-validation'
import { readSampleStory } from '../../stand-ins/sample-stories'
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

test('nothing is paid for a request without any text', async () => {
  const { client, steps } = await testTextModel()
  await expect(client.generateScript({ prompt: ' ', responseMode: 'text_parallel_pipeline' })).rejects.toThrow(
    'Script prompt or source text is required.',
  )
  expect(steps()).toEqual([])
})
