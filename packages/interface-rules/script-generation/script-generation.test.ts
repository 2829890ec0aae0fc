import { describe, expect, test } from 'vitest'
import type { ScriptData } from '#schema/canvas/node-data'
import { createSampleConnection, createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import type { GeneratedScript, GeneratedScriptAsset } from '#schema/production/generated-script'
import { DEFAULT_VOICE_CATALOG } from '#schema/production/voices/voice-catalogue'
import { createCharacterVoiceProfile } from '#schema/production/voices/voice-profile'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createRainNightScript, createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { createRetainedScriptShotGroupingPlan, materializeScriptShotGrouping } from '#schema/scripts/grouping/shot-grouping'
import type { ShotPlanningInput } from '#schema/scripts/shots/shot-plan'
import { applyOptimizedScriptShotPrompt } from '../script-prompts/final-prompt-changes'
import { sampleCharacter, sampleWorld } from '#schema/canvas/world-assets/sample-world'
import { reconcileScriptShotDependentWindows } from './dependent-nodes'
import { resolveScriptGeneratedNaming } from './generated-naming'
import { createScriptAssetSourceSignature, createScriptWorldReuseScope } from './reuse-scope'
import { describeTaskSuccess } from './run-state'
import { carryUnitPrompts, reconcileGeneratedScriptShotIdentities } from './shot-identities'
import { validateGeneratedScriptShotPlan } from './shot-plan-check'
import { removeSupersededAssetNodes } from './superseded-nodes'
import { resolveGeneratedScriptWorldEntityId } from './world-reuse'

describe('an asset is taken for an entity of the world', () => {
  const ren = sampleCharacter({ id: 'ren', name: '蓮' })
  const chosen = sampleCharacter({
    id: 'chosen',
    name: '旁白',
    voiceProfile: { ...createCharacterVoiceProfile(DEFAULT_VOICE_CATALOG[0]!) },
  })
  const given = { ...chosen, id: 'given', name: 'Narrator', voiceProfile: { ...chosen.voiceProfile, bindingSource: 'automatic' } }
  const match = (confidence: number) => ({ worldMatch: { entityId: 'ann', confidence } })
  const cases: [string, string, Partial<GeneratedScriptAsset>, string | null][] = [
    ['when the story has its name', 'ＡＮＮ waits.', {}, 'ann'],
    ['not when the name is part of a word', 'Anna waits.', {}, null],
    ['when the model is sure', 'Ann waits.', match(0.9), 'ann'],
    ['not when the model has doubts', 'Ann waits.', match(0.89), null],
    ['not under another name', 'Ann waits.', { ...match(1), name: 'Bea' }, null],
    ['when its whole name is one character', '蓮は鈴を振った。', { name: '蓮' }, 'ren'],
    ['when it is the narrator whose voice somebody has chosen', '那一夜。', { name: '旁白' }, 'chosen'],
    ['not when the program has chosen it', 'It rained.', { name: 'Narrator' }, null],
    ['not for such a character when it is a place', '蓮の池。', { name: '蓮', kind: 'scene' }, null],
  ]
  test.each(cases)('%s', (_, sourceText, fields, expected) => {
    const worldBundle = sampleWorld({ characters: [sampleCharacter(), ren, chosen, given] })
    const scripts = { existingScript: undefined, previousScript: undefined }
    const scope = createScriptWorldReuseScope({
      document: createSampleDocument([]),
      scriptWindowId: 's',
      ...scripts,
      sourceText,
      worldBundle,
    })
    expect(resolveGeneratedScriptWorldEntityId(createSampleAsset({ id: 'a', name: 'Ann', ...fields }), null, worldBundle, scope)).toBe(
      expected,
    )
  })
})

test('the signature of a story is the one that projects have stored', () => {
  expect(createScriptAssetSourceSignature(' abc ', '')).toBe('v1:6a33dc51:4')
})

describe('a script that is generated again', () => {
  let count = 0
  /** The first two rows become one clip. */
  function generate(answer: GeneratedScript, previous?: GeneratedScript) {
    const rows = reconcileGeneratedScriptShotIdentities(answer, previous, () => `new-${count++}`)
    const segments = createRetainedScriptShotGroupingPlan(rows).groups.flatMap((group) => group.segments)
    const groups = [segments.slice(0, 2), segments.slice(2)].filter((group) => group.length > 0).map((group) => ({ segments: group }))
    return carryUnitPrompts(materializeScriptShotGrouping(rows, { groups })!, previous)
  }
  const first = generate(createRainNightScript())
  const written = { finalPrompt: 'Mine', finalPromptSource: 'user', finalPromptStatus: 'ready' } as const
  const previous = { ...first, shots: first.shots.map((shot) => ({ ...shot, ...written, productionShotId: `made-${shot.index}` })) }

  test('keeps ids and prompts through the grouping, and only a changed clip is out of date', () => {
    const answer = createRainNightScript()
    answer.shots[1]!.visualDescription = '陈伯在门外咳嗽。'
    expect(generate(answer, previous).shots).toMatchObject([
      { id: previous.shots[0]!.id, finalPrompt: 'Mine', finalPromptStatus: 'stale', productionShotId: 'made-1' },
      { id: previous.shots[1]!.id, ...written, productionShotId: 'made-2' },
    ])
  })

  test('knows by its rows whom their frames name without showing them', () => {
    const answer = createRainNightScript()
    const { id: shotId, visualDescription } = answer.shots[1]!
    const { framesWithUnseen, shots } = generate({ ...answer, framesWithUnseen: [{ shotId, visualDescription, unseenNames: ['陈伯'] }] })
    expect(framesWithUnseen?.[0]?.shotId).toBe(shots[0]?.timelineSegments?.[1]?.sourceShotId)
  })

  test('keeps a composed prompt ready when the same clip is made again', () => {
    const composed = { ...first, shots: first.shots.map((shot) => applyOptimizedScriptShotPrompt(shot, { prompt: 'Paid' }, first)) }
    expect(generate(createRainNightScript(), composed).shots).toMatchObject([
      { finalPromptStatus: 'ready' },
      { finalPromptStatus: 'ready' },
    ])
  })

  test('gives a shot that is as like one old shot as another a new id', () => {
    const twin = (index: number) => createSampleShot({ index, shotSize: `size ${index}` })
    const { shots } = reconcileGeneratedScriptShotIdentities(
      createSampleScript([twin(3)]),
      createSampleScript([twin(1), twin(2)]),
      () => 'new',
    )
    expect(shots[0]?.id).toBe('new')
  })

  test('never hands the video of a dropped shot to the shot that has its number, now or later', () => {
    const data = { sourceScriptWindowId: 's', sourceScriptShotId: previous.shots[0]!.id, sourceScriptShotIndex: 1, prompt: 'Mine' }
    const titles = { formatVideoTitle: String, formatGuideBoardTitle: String }
    const nextScript = createSampleScript([createSampleShot({ index: 1 })])
    let windows = [createSampleWindow({ id: 'video', type: 'video-generation', data })]
    for (const previousScript of [previous, nextScript]) {
      windows = reconcileScriptShotDependentWindows(windows, { scriptWindowId: 's', previousScript, nextScript }, titles)
      expect(windows[0]?.data).toEqual({ ...data, sourceScriptShotMissing: true })
    }
  })

  test('takes away the asset nodes that it had made, but none that the user has put to use', () => {
    const ids = ['unused', 'used', 'users']
    const nodes = ids.map((id) =>
      createSampleWindow({ id, type: 'world-asset', data: { autoCreatedByScriptWindowId: id !== 'users' && 's' } }),
    )
    const connections = [...ids.map((id) => createSampleConnection(id, 's')), createSampleConnection('used', 'picture')]
    const characters = ids.map((id) => createSampleAsset({ id, name: id, worldAssetWindowId: id }))
    const change = { scriptWindowId: 's', previousScript: createSampleScript([], { characters }), nextScript: createSampleScript([]) }
    const document = removeSupersededAssetNodes(createSampleDocument(nodes, { connections }), change)
    expect(document.windows.map(({ id }) => id)).toEqual(['used', 'users'])
    expect(document.connections.map(({ id }) => id)).toEqual(['used>picture'])
  })
})

const plans: [ShotPlanningInput, number, string[]][] = [
  [{ shotPlanningMode: 'auto' }, 40, []],
  [{ shotPlanningMode: 'range', minimumShotCount: 8, maximumShotCount: 12 }, 13, ['shot_count_overcoverage']],
  [{ shotPlanningMode: 'duration', targetDurationSeconds: 60 }, 19, ['shot_count_undercoverage']],
  [{ shotPlanningMode: 'duration', targetDurationSeconds: 60 }, 23, ['duration_overcoverage']],
]
test.each(plans)('the plan %j answered with %i shots of three seconds', (request, length, codes) => {
  const shots = Array.from({ length }, (_, at) => createSampleShot({ index: at + 1, editorialDurationSeconds: 3 }))
  expect(validateGeneratedScriptShotPlan(createSampleScript(shots), request).map(({ code }) => code)).toEqual(codes)
})

test.each([
  ['Untitled project １２', 'Untitled project １２ World', { projectName: 'Rain', worldName: 'Rain World' }],
  ['未命名项目2', 'Harbour', { projectName: 'Rain' }],
  ['Untitled project 12b', 'Harbour', {}],
])('the first script of "%s" replaces only names that nobody chose', (projectName, worldName, expected) => {
  const naming = resolveScriptGeneratedNaming({
    ...{ generatedTitle: ' Rain ', fallbackNodeTitle: 'Script', isFirstGeneratedScript: true, worldCreatedForScript: true },
    ...{ projectName, worldName, automaticWorldNameBase: projectName },
    formatWorldName: (title) => `${title} World`,
  })
  expect(naming).toEqual({ scriptNodeTitle: 'Rain', ...expected })
})

test('a failed import has ended once grouping and audit were both done by hand', () => {
  const data: ScriptData = { spreadsheetImportJob: { status: 'failed' }, error: 'Edited', spreadsheetAssetAuditStatus: 'failed' }
  const grouped = { ...data, ...describeTaskSuccess('shotGrouping', data) }
  expect(grouped).toMatchObject({ ...data, shotGroupingStatus: 'succeeded' })
  const audited = { ...grouped, ...describeTaskSuccess('spreadsheetAssetAudit', grouped) }
  expect([audited.spreadsheetImportJob, audited.error]).toEqual([undefined, undefined])
})
