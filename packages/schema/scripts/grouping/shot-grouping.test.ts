/*
 * Follows a storyboard on its way to generation units: the source text for the model, the answer
 * read as a plan, the fit to the limits, and the script that results. Small builders make scripts
 * from row lengths and plans from row numbers, so that most cases of grouping fit into a table of
 * short lists. Other tests settle how limits are read and chosen, how a running time is written,
 * and which of a row's own words and sizes must outlast what the plan says.
 */
import { expect, test } from 'vitest'
import { findNormaliserFault } from '../../hostile-values'
import type { GeneratedScript, GeneratedScriptShot } from '../../production/generated-script'
import { createLighthouseScript, createRainNightScript, createSampleScript, createSampleShot } from '../sample-scripts'
import {
  createRetainedScriptShotGroupingPlan,
  createScriptShotGroupingRequest,
  evaluateScriptShotGrouping,
  fitScriptShotGroupingPlanToDuration,
  formatRuntime,
  materializeScriptShotGrouping,
} from './shot-grouping'
import {
  normalizeGroupingCapabilities,
  resolveCloudScriptShotGroupingCapabilities,
  type ScriptShotGroupingCapabilities,
} from './shot-grouping-capabilities'
import { normalizeScriptShotGroupingPlan, readScriptShotGroupingPlan } from './shot-grouping-plan'

/**
 * Rows are numbered from 1, as the plans below count them.
 */
const scriptOf = (...lengths: number[]) =>
  createSampleScript(
    lengths.map((editorialDurationSeconds, position) => createSampleShot({ index: position + 1, editorialDurationSeconds })),
  )

/**
 * Goes through the real reader, so each segment gets the defaults: objective, main, none and a
 * cut.
 */
const planOf = (...groups: number[][]) =>
  readScriptShotGroupingPlan({ groups: groups.map((indexes) => ({ segments: indexes.map((sourceShotIndex) => ({ sourceShotIndex })) })) })

/**
 * Leaving the key out isn't the same as passing undefined: spread over the defaults in
 * `resolveGroupingLimits`, an undefined value would replace the 6 and end up as no limit.
 */
const limitsOf = (maxDurationSeconds: number, maxSegments?: number | null): Partial<ScriptShotGroupingCapabilities> => ({
  maxDurationSeconds,
  ...(maxSegments !== undefined && { maxSegments }),
})

const rowsOfUnits = (script: GeneratedScript | undefined) =>
  script?.shots.map((unit) => unit.timelineSegments?.map((segment) => segment.sourceShotIndex))

/**
 * Mixes what the reader has to put up with: both spellings of keys, a row number in a string, a
 * bare transition type, and the unknown values 'pov' and 'none', which turn into 'objective' and
 * 'cut'.
 */
const answer = {
  groups: [
    {
      reason: '同一场雨夜对话',
      segments: [
        { sourceShotIndex: 1, viewpointType: 'character_pov', viewpointCharacterName: '林夏', transitionIn: { type: 'fade', motif: '雨' } },
        { source_shot_index: '2', speech_mode: 'dialogue', spoken_content: '孩子，让我避避雨。', transition_in: 'dissolve' },
      ],
    },
    { segments: [{ sourceShotIndex: 3, viewpointType: 'pov', soundContent: '木门吱呀作响', transitionIn: { type: 'none' } }] },
  ],
}

test('settles on what it reads from a plan and from limits', () => {
  expect(findNormaliserFault(readScriptShotGroupingPlan, answer)).toBeUndefined()
  // The recommended 40 seconds exceed the maximum, so a first reading lowers them to 20 and a
  // second finds nothing to change.
  const limits = { modelName: 'Model', maxDurationSeconds: 20, recommendedDurationSeconds: 40, maxSegments: 3 }
  expect(findNormaliserFault((value) => normalizeGroupingCapabilities(value as typeof limits), limits)).toBeUndefined()
})

test('groups a Chinese storyboard as a model planned it', () => {
  const source = createRainNightScript()
  const request = createScriptShotGroupingRequest({ script: source, locale: 'zh' })
  // Blank lines part the blocks, so the second piece is row 2. Empty fields keep their key and the
  // space after the colon.
  expect(request.sourceText.split('\n\n')[1]).toBe(
    [
      '[SHOT_0002]',
      'durationSeconds: 3',
      'providerSourceDurationSeconds: 6',
      'shotSize: 中景',
      'cameraAngle: 平视',
      'cameraMotion: 缓慢推进',
      'lightingMood: 冷蓝雨夜',
      'visualDescription: 门外站着浑身湿透的陈伯，手里提着灯笼。',
      'dialogueOrNarration: 陈伯：孩子，让我避避雨。',
      'speechMode: dialogue',
      'soundEffect: ',
      'sceneLocation: 老屋门口',
      'transitionOut: cut',
      'continuityOut: ',
      'spreadsheetCells: []',
    ].join('\n'),
  )
  const outcome = evaluateScriptShotGrouping(source, normalizeScriptShotGroupingPlan(answer, request.sourceText))
  expect(outcome).toMatchObject({ kind: 'grouped', groupCount: 2, sourceShotCount: 3 })
  // Row 2 starts after the 2.5 seconds of row 1 and lasts 3, hence the range 2.5-5.5 before its
  // line. With the 4.5 seconds of row 3 the script runs 10 seconds. The second unit bears the id
  // of the row it begins with.
  expect(outcome?.script).toMatchObject({
    durationSuggestion: '10s',
    editorialShots: [{ id: 'shot-1' }, { id: 'shot-2' }, { id: 'shot-3' }],
    shots: [
      {
        index: 1,
        unitRole: 'generation_unit',
        dialogueOrNarration: '[2.5-5.5秒] 陈伯：孩子，让我避避雨。',
        timelineSegments: [{ viewpointCharacterName: '林夏' }, { transitionIn: { type: 'dissolve' } }],
      },
      { index: 2, id: 'shot-3', durationSeconds: 6, editorialDurationSeconds: 4.5 },
    ],
    shotLinks: [{ fromShotId: 'shot-1', toShotId: 'shot-3', status: 'needs_review' }],
  })
})

test('keeps every row on its own when no plan is at hand', () => {
  const source = createLighthouseScript()
  const outcome = evaluateScriptShotGrouping(source, createRetainedScriptShotGroupingPlan(source))
  expect(outcome).toMatchObject({ kind: 'retained', groupCount: 3 })
  // In a unit of one row the line has no time range in front.
  expect(outcome?.script.shots[1]).toMatchObject({ dialogueOrNarration: 'Mara: He came back.', speechMode: 'dialogue' })
})

// In turn: rows swapped, one left out, one repeated, and one that the script doesn't have.
for (const groups of [
  [[1, 3, 2]],
  [[1, 2]],
  [
    [1, 2],
    [2, 3],
  ],
  [[1, 2, 3, 4]],
]) {
  test(`refuses a plan for rows 1 to 3 that reads ${JSON.stringify(groups)}`, () => {
    // Together the rows last 15 seconds, well within the limit of 30 below, so only the wrong row
    // numbers can be the reason for refusal.
    const script = scriptOf(5, 5, 5)
    const plan = planOf(...groups)
    const { sourceText } = createScriptShotGroupingRequest({ script, locale: 'en' })
    expect(() => normalizeScriptShotGroupingPlan(plan, sourceText)).toThrow('incomplete, duplicate, or reordered')
    expect(materializeScriptShotGrouping(script, plan)).toBeUndefined()
    expect(fitScriptShotGroupingPlanToDuration(script, plan, limitsOf(30))).toBeUndefined()
  })
}

/**
 * `units` lists the row numbers of each expected unit, and undefined means that nothing fits. With
 * rows of 10, 10 and 10 seconds and a limit of 20, rows 1 and 2 fill a unit exactly and row 3
 * opens the next. Seven rows of 0.7 seconds last only 4.9, yet split after the sixth, because the
 * default segment limit holds when none is given. A single row of 16 seconds can't be divided to
 * meet a limit of 15.
 */
const fits = [
  { lengths: [10, 10, 10], limits: limitsOf(15), units: [[1], [2], [3]] },
  { lengths: [10, 10, 10], limits: limitsOf(20), units: [[1, 2], [3]] },
  { lengths: [10, 5, 5], limits: limitsOf(20), units: [[1, 2, 3]] },
  { lengths: [2, 2, 2, 2, 2], limits: limitsOf(20, 2), units: [[1, 2], [3, 4], [5]] },
  { lengths: Array(7).fill(0.7), limits: limitsOf(30), units: [[1, 2, 3, 4, 5, 6], [7]] },
  { lengths: Array(7).fill(0.7), limits: limitsOf(30, null), units: [[1, 2, 3, 4, 5, 6, 7]] },
  // Summed up as floating-point numbers these are a little more than 7.
  { lengths: Array(10).fill(0.7), limits: limitsOf(7, null), units: [[1, 2, 3, 4, 5, 6, 7, 8, 9, 10]] },
  { lengths: [16], limits: limitsOf(15), units: undefined },
]
for (const { lengths, limits, units } of fits) {
  test(`fits rows of ${lengths.join(', ')} s into ${JSON.stringify(limits)}`, () => {
    const script = scriptOf(...lengths)
    // One group of all rows, so every division in the result comes from the fitting.
    const plan = planOf(lengths.map((_, position) => position + 1))
    const fitted = fitScriptShotGroupingPlanToDuration(script, plan, limits)
    expect(rowsOfUnits(fitted && materializeScriptShotGrouping(script, fitted, limits))).toEqual(units)
    // What had to be split is refused as it was planned.
    expect(materializeScriptShotGrouping(script, plan, limits) !== undefined).toBe(units?.length === 1)
  })
}

/**
 * Without `maxSegments` the result is null here, since only `resolveGroupingLimits` fills in the
 * default of 6.
 */
const clamped = [
  { given: {}, expected: { maxDurationSeconds: 30, recommendedDurationSeconds: 15, maxSegments: null } },
  { given: { maxDurationSeconds: 60, recommendedDurationSeconds: 2 }, expected: { maxDurationSeconds: 30, recommendedDurationSeconds: 4 } },
  { given: { maxDurationSeconds: 20, recommendedDurationSeconds: 40 }, expected: { recommendedDurationSeconds: 20 } },
  { given: { maxSegments: 0 }, expected: { maxSegments: 1 } },
]
for (const { given, expected } of clamped) {
  test(`reads limits of ${JSON.stringify(given)}`, () => expect(normalizeGroupingCapabilities(given)).toMatchObject(expected))
}

test("takes the limits of the account's model for the longest clips", () => {
  const modelOf = (name: string, available: boolean, maxDurationSeconds: number | null, recommendedMultiShotDurationSeconds?: number) => ({
    name,
    available,
    limits: { maxDurationSeconds, recommendedMultiShotDurationSeconds },
  })
  // 'Off' would be the longest but isn't available, and 'Unknown' counts as 0 seconds. The other
  // two tie at 12, so the recommended 10 seconds decide for 'Second'.
  const models = [modelOf('Off', false, 30), modelOf('Unknown', true, null), modelOf('First', true, 12), modelOf('Second', true, 12, 10)]
  expect(resolveCloudScriptShotGroupingCapabilities(models)).toMatchObject({ modelName: 'Second', recommendedDurationSeconds: 10 })
  // 'First' recommends nothing, so the default of 15 applies and is lowered to the model's own
  // maximum of 12.
  expect(resolveCloudScriptShotGroupingCapabilities(models.slice(0, 3))).toEqual({
    modelName: 'First',
    maxDurationSeconds: 12,
    recommendedDurationSeconds: 12,
    maxSegments: null,
  })
  expect(resolveCloudScriptShotGroupingCapabilities(models.slice(0, 2))).toBeUndefined()
})

test('writes a running time without sixty seconds', () => {
  // 59.6 is the telling case: rounded only after the minutes are split off, it would read as 60
  // seconds.
  expect([45.2, 59.6, 85.4, 120].map(formatRuntime)).toEqual(['45s', '1m 0s', '1m 25s', '2m 0s'])
})

/**
 * The line break matters: the source text folds it into a space, and the grouped row must still
 * have it.
 */
const conversation = 'Mara (whispering): "Wait."\nJoe: "No."'
for (const spokenContent of ['Wait.', 'Mara (whispering): "Wait."', 'Mara (whispering): "Wait." Joe: "No."', 'Something else']) {
  test(`who speaks, and every line, outlast a plan that copies only ${JSON.stringify(spokenContent)}`, () => {
    const shot = createSampleShot({ index: 1, dialogueOrNarration: conversation, speechMode: 'dialogue', soundEffect: 'Rain, a door' })
    const source = createSampleScript([shot, createSampleShot({ index: 2 })])
    const { sourceText } = createScriptShotGroupingRequest({ script: source, locale: 'en' })
    expect(sourceText).toContain('\ndialogueOrNarration: Mara (whispering): "Wait." Joe: "No."\nspeechMode')
    // Speaker and sound differ from the row on purpose: 'Joe' says only the second line, and 'a
    // door' leaves out the rain.
    const segment = { sourceShotIndex: 1, speechMode: 'dialogue', speakerName: 'Joe', spokenContent, soundContent: 'a door' }
    const plan = normalizeScriptShotGroupingPlan({ groups: [{ segments: [segment, { sourceShotIndex: 2 }] }] }, sourceText)
    const grouped = materializeScriptShotGrouping(source, plan)
    expect(grouped?.shots[0]?.timelineSegments?.[0]).toMatchObject({
      dialogueOrNarration: conversation,
      soundEffect: 'Rain, a door',
    })
  })
}

test('a planner reads sizes in the storyboard’s language, and they stay the same sizes', () => {
  const source = createSampleScript([createSampleShot({ index: 1, shotSize: '远景' }), createSampleShot({ index: 2 })])
  const { sourceText } = createScriptShotGroupingRequest({ script: source, locale: 'en' })
  const [, shotSize] = /^shotSize: (.+)$/mu.exec(sourceText) ?? []
  // The model sees and repeats the English name, but the finished row has to hold the storyboard's
  // own '远景' again.
  expect(shotSize).toBe('Wide shot')
  const plan = readScriptShotGroupingPlan({ groups: [{ segments: [{ sourceShotIndex: 1, shotSize }, { sourceShotIndex: 2 }] }] })
  expect(materializeScriptShotGrouping(source, plan)?.shots[0]?.timelineSegments?.[0]?.shotSize).toBe('远景')
})

test('a storyboard that an earlier version stored without shot sizes is grouped, too', () => {
  const { shotSize: _none, ...shot } = createSampleShot({ index: 1 })
  const script = createSampleScript([shot as GeneratedScriptShot])
  // A missing size must not be made up in the text that the model reads.
  expect(createScriptShotGroupingRequest({ script, locale: 'en' }).sourceText).not.toContain('Medium shot')
})
