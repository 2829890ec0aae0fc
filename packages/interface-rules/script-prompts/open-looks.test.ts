import { expect, test } from 'vitest'
import type { ScriptData } from '#schema/canvas/node-data'
import type { GeneratedScript } from '#schema/production/generated-script'
import { readNotShown } from '#schema/prompts/writing/not-shown'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { buildVideoPromptOptimizationRequest } from '#schema/scripts/prompt-sources/video-prompt-optimization'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { listAssetsShownIn } from '#schema/scripts/shots/shown-assets'
import { planShotMerge } from '#schema/scripts/shots/shot-arrangement'
import { createSegmentTextPatch, createTextPatch, type ShotTextEdit } from '#schema/scripts/shots/shot-patches'
import { updateShot } from '#schema/scripts/shots/shot-updates'
import { editScript } from '#schema/scripts/shots/storyboard-edits'
import { attachSingleShotTimeline } from '#schema/scripts/shots/timeline-segment'
import { undoScriptShotPromptGeneration } from './final-prompt-changes'
import { buildScriptShotPromptOptimizationInput } from './optimization-request'
import { recordPromptAnswer, recordPromptEdit } from './prompt-outcomes'
import { planPromptStart, recordPromptStart } from './prompt-start'

const IN_COAT = 'Elias·Sunday coat'
const LANTERN = "Grandpa's lantern"

/** Elias goes by "father", too, and the jug has been mended. */
function film(): GeneratedScript {
  const lists = [[IN_COAT, 'jug·mended'], [IN_COAT], ['Ruth']]
  const rows = lists.map((requiredAssetNames, at) =>
    createSampleShot({ index: at + 1, visualDescription: at < 2 ? 'Elias waits.' : 'Ruth waits.', requiredAssetNames }),
  )
  const people = [
    { name: 'Elias', aliases: ['father'], clothing: 'A patched blue frock.' },
    { name: IN_COAT, persona: 'Elias', clothing: 'A black wool coat.' },
    { name: 'Ruth' },
    { name: 'Tom·blind', persona: 'Tom' },
  ]
  const characters = people.map((person) => createSampleAsset({ id: person.name, kind: 'character', ...person }))
  const things = [{ name: 'jug' }, { name: 'jug·mended' }, { name: LANTERN, aliases: ['lantern'] }]
  const props = things.map((thing) => createSampleAsset({ id: thing.name, kind: 'prop', ...thing }))
  return createSampleScript(
    rows.map((row) => attachSingleShotTimeline(row)),
    { characters, props, editorialShots: rows },
  )
}

const write = (script: GeneratedScript, text: string, { at = 0, field = 'visualDescription' as ShotTextEdit['field'], row = 0 } = {}) =>
  editScript(script, (before) =>
    updateShot(before, before.shots[at]!.id, (unit) => {
      const edit = { field, text, mentionRefs: [] }
      return unit.timelineSegments!.length > 1 ? createSegmentTextPatch(before, unit, row, edit) : createTextPatch(before, unit, edit)
    }),
  )

const requestFor = (script: GeneratedScript, at: number) =>
  buildVideoPromptOptimizationRequest(buildScriptShotPromptOptimizationInput({ shot: script.shots[at]!, script, locale: 'en' }))

function listAsked(script: GeneratedScript, at = 0): [string, string[]][][] {
  interface Cut {
    subjects: { planned: string; looks: { label: string }[] }[]
  }
  const { openLooksPerCut = [] } = JSON.parse(requestFor(script, at).split('\n').at(-1)!) as { openLooksPerCut?: Cut[] }
  return openLooksPerCut.map(({ subjects }) => subjects.map(({ planned, looks }) => [planned, looks.map(({ label }) => label)]))
}

/** `says` has the labels that the model gives for each cut. */
function compose(script: GeneratedScript, says: readonly string[] = [], at = 0): GeneratedScript {
  const data: ScriptData & { script: GeneratedScript } = { script }
  const start = planPromptStart(data, [script.shots[at]!], undefined)
  const [{ shotId, task }] = start.targets as [(typeof start.targets)[number]]
  const cuts = script.shots[at]!.timelineSegments!.map(({ startSeconds, endSeconds, visualDescription }, cut) => {
    const labels = (says[cut] ?? '').split('; ').flatMap((label) => (label && label !== 'nobody' ? `@${label}` : []))
    const answer = says[cut] ? `\nSHOWN AS: ${says[cut]}` : ''
    return `[${startSeconds}-${endSeconds}s] Opening\nFrame: ${labels.length > 0 ? `${labels.join(' and ')} in the yard.` : visualDescription}${answer}`
  })
  return recordPromptAnswer(recordPromptStart(data, start), shotId, task, readNotShown(cuts.join('\n'), requestFor(script, at)))!.script!
}

const listShown = (script: GeneratedScript, at = 0) =>
  listAssetsShownIn(script, script.shots[at]!)
    .map(({ name }) => name)
    .sort()

test('only of a rewritten picture the model is asked who is shown in which look', () => {
  const given = film()
  const asked = [
    [IN_COAT, [IN_COAT, 'Elias']],
    ['jug·mended', ['jug·mended', 'jug']],
  ]
  const rewritten = write(given, 'Elias, in his blue frock, lifts the jug.')
  const pictures = ['@Elias waits.', 'Elias·Sunday coat waits with the jug·mended.', 'Elias waits.']
  expect([given, rewritten, ...pictures.map((text) => write(rewritten, text))].map((script) => listAsked(script))).toEqual([
    [],
    [asked],
    [[asked[1]]],
    [],
    [],
  ])
})

test('whoever is told to look otherwise is sent in that look, also while another edit has its prompt written anew', () => {
  const frock = write(compose(film()), 'Elias, in his blue frock, drops the jug.')
  const composed = compose(frock, ['Elias; jug'])
  const around = write(composed, 'Elias sleeps.', { at: 1 })
  const lit = write(composed, 'moonlight', { field: 'lightingMood' })
  expect([frock, composed, around, lit, compose(lit)].map((script) => listShown(script))).toEqual([
    [IN_COAT, 'jug·mended'],
    ...Array.from({ length: 4 }, () => ['Elias', 'jug']),
  ])
  expect(composed.shots[0]!.finalPrompt).not.toContain('SHOWN AS')
})

test.each(['', 'nobody', 'Elias; Elias·Sunday coat', 'a blue frock'])(
  'whom the model gives no clear look (“%s”) keeps the listed one',
  (says) => {
    expect(listShown(compose(write(film(), 'Elias, in his blue frock, drops the jug.'), [says]))).toEqual([IN_COAT, 'jug·mended'])
  },
)

test('other words for the picture, the former ones and the former prompt end the look', () => {
  const first = compose(film())
  const composed = compose(write(first, 'Elias, in his blue frock, drops the jug.'), ['Elias; jug'])
  const { script: undone } = recordPromptEdit({ script: composed }, composed.shots[0]!.id, undoScriptShotPromptGeneration)!
  const back = write(composed, 'Elias waits.')
  expect([write(composed, 'Elias smiles.'), back, undone!].map((script) => listShown(script))).toEqual([
    [IN_COAT, 'jug·mended'],
    [IN_COAT, 'jug·mended'],
    [IN_COAT, 'jug·mended'],
  ])
  expect(back.shots[0]!.finalPromptStatus).toBe('ready')
})

test('each cut of a joined clip shows people as its own picture says', () => {
  const given = film()
  const [targetId, sourceId] = given.shots.map(({ id }) => id) as [string, string, string]
  const joined = editScript(given, (script) => planShotMerge(script, { targetId, sourceId }, String)?.script)
  const composed = compose(write(joined, 'Elias, in his blue frock, laughs.', { row: 1 }), ['', 'Elias'])
  expect(listShown(composed)).toEqual(['Elias', IN_COAT, 'jug·mended'])
  expect(listAsked(composed)).toEqual([[[IN_COAT, [IN_COAT, 'Elias']]]])
})

test.each([
  ['Ruth helps her father up.', ['nobody', [IN_COAT, 'Elias']], IN_COAT, [IN_COAT, 'Ruth']],
  ['Ruth feeds Tom.', ['nobody', ['Tom·blind']], 'Tom·blind', ['Ruth', 'Tom·blind']],
  ['Ruth speaks of her father.', ['nobody', [IN_COAT, 'Elias']], 'nobody', ['Ruth']],
  ['Ruth lifts the lantern.', ['nobody', [LANTERN]], LANTERN, [LANTERN, 'Ruth']],
  ['Ruth folds a paper lantern.', ['nobody', [LANTERN]], 'nobody', ['Ruth']],
])('“%s” may show somebody or something by a word that others have, too', (picture, asked, says, shown) => {
  const rewritten = write(compose(film(), [], 2), picture, { at: 2 })
  expect(listAsked(rewritten, 2)).toEqual([[asked]])
  const composed = compose(rewritten, [says], 2)
  const lit = write(composed, 'dim', { at: 2, field: 'lightingMood' })
  const litAgain = write(compose(lit, [], 2), 'bright', { at: 2, field: 'lightingMood' })
  const listSent = ({ characters, props, shots }: GeneratedScript) =>
    [...characters, ...props].flatMap(({ id, name }) => (shots[2]!.referencedAssetIds.includes(id) ? name : [])).sort()
  expect([composed, lit, litAgain].map(listSent)).toEqual([shown, shown, shown])
})

test('of whom only a word tells, the look that the story has comes before those of the World', () => {
  const sighted = createSampleAsset({ id: 'Tom', kind: 'character', name: 'Tom', persona: 'Tom' })
  const asked = listAsked({ ...write(compose(film(), [], 2), 'Ruth feeds Tom.', { at: 2 }), otherLooks: [sighted] }, 2)
  expect(asked).toEqual([[['nobody', ['Tom·blind', 'Tom']]]])
})
