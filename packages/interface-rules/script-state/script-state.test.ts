import { describe, expect, test } from 'vitest'
import type { ScriptData } from '#schema/canvas/node-data'
import type { GeneratedScriptShot } from '#schema/production/generated-script'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createLighthouseScript, createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import {
  canUndoScriptShotPromptGeneration,
  getScriptWorkflowActionState,
  getScriptWorkflowStepStatus,
  getStoryboardPromptReadiness,
  materializeGeneratedScriptStoryboardStructure,
  resolveGeneratedScriptShotSceneLabels,
  resolveScriptShotPromptDisplayStatus,
  validateGeneratedScriptStoryboard,
} from './index'

describe('the shots that may become videos', () => {
  const ready = { finalPrompt: '雨夜。', finalPromptSource: 'optimized', finalPromptStatus: 'ready' } as const
  const ann = createSampleAsset({ id: 'ann', name: '林夏', promotedEntityId: 'entity', imageUrl: 'picture' })
  const scriptWith = (first: Partial<GeneratedScriptShot> = {}, asset = ann) =>
    createSampleScript(
      [
        createSampleShot({ index: 1, ...ready, requiredAssetNames: ['林夏'], ...first }),
        createSampleShot({ index: 2, ...ready, visualDescription: '雨停了。' }),
      ],
      { characters: [asset] },
    )
  const cases: [string, ScriptData, string[]][] = [
    ['all, whatever the findings on the storyboard', {}, ['shot-1', 'shot-2']],
    ['none whose prompt was only put together', { script: scriptWith({ finalPromptSource: 'generated' }) }, ['shot-2']],
    ['none whose asset has no picture', { script: scriptWith({}, { ...ann, imageUrl: ' ' }) }, ['shot-2']],
    ['none that is being composed', { promptCompositionStatus: 'processing', promptCompositionShotIds: ['shot-2'] }, ['shot-1']],
    ['none while all are composed', { promptCompositionStatus: 'processing' }, []],
    ['none after a failed grouping', { shotGroupingStatus: 'failed' }, []],
    ['none during an import', { spreadsheetImportJob: { status: 'processing' } }, []],
  ]
  test.each(cases)('%s', (_, data, expected) => {
    expect(getScriptWorkflowActionState({ script: scriptWith(), ...data }).readyVideoShotIds).toEqual(expected)
  })
})

test('a caller that knows of no running preparation overrules the stored status', () => {
  const isActive = (flag?: boolean) => getScriptWorkflowActionState({ assetPreparationStatus: 'processing' }, flag).assetGenerationActive
  expect([isActive(), isActive(false)]).toEqual([true, false])
})

test('a production of which everything was deleted has no step done', () => {
  expect(Object.values(getScriptWorkflowStepStatus({ script: createSampleScript([]) }))).toEqual([false, false, false, false])
  expect(getScriptWorkflowStepStatus({ script: createSampleScript([createSampleShot({ index: 1 })]) })).toMatchObject({ assets: true })
})

test('a shot that never had a prompt has none that is out of date, and none to go back to', () => {
  const edited = createSampleShot({ index: 1, finalPromptStatus: 'stale', finalPromptSource: 'generated' })
  const composed = { ...edited, finalPrompt: 'Rain.', finalPromptSource: 'optimized' } as const
  expect([edited, composed].map(resolveScriptShotPromptDisplayStatus)).toEqual(['pending', 'stale'])
  const previous = [{ finalPromptSource: 'generated' }, { finalPromptSource: 'user', finalPrompt: 'Snow.' }] as const
  expect(previous.map((finalPromptPrevious) => canUndoScriptShotPromptGeneration({ ...composed, finalPromptPrevious }))).toEqual([
    false,
    true,
  ])
})

test('film terms are no error in an English storyboard, also when the check is given only a cap', () => {
  const { issues } = validateGeneratedScriptStoryboard(createLighthouseScript(), { generationUnitCap: { maxDurationSeconds: 5 } })
  const codes = issues.map(({ code }) => code)
  expect(codes).toContain('unitExceedsModelDurationCap')
  expect(codes).not.toContain('craft.english_technical_leak')
  const imported = { ...createLighthouseScript(), title: '分镜', summary: '从 分镜.xlsx 导入 3 个镜头。' }
  const shots = imported.shots.map((shot) => ({ ...shot, cameraMotion: 'handheld' }))
  expect(validateGeneratedScriptStoryboard({ ...imported, shots }).issues.map(({ code }) => code)).not.toContain(
    'craft.english_technical_leak',
  )
})

test('what a shot needs and no asset is called is told before its pictures are bought', () => {
  const script = createLighthouseScript()
  const named = (names: string[]) => ({ ...script, shots: script.shots.map((shot) => ({ ...shot, requiredAssetNames: names })) })
  const unknownIn = (given: typeof script) =>
    validateGeneratedScriptStoryboard(given).issues.flatMap(({ code, params, shotIndex }) =>
      code === 'unknownAssetName' ? `${shotIndex} ${params?.name}` : [],
    )
  const characters = [createSampleAsset({ id: 'mara', name: 'Mara' })]
  expect(unknownIn({ ...named(['Mara', 'The jetty']), characters })).toEqual(script.shots.map(({ index }) => `${index} The jetty`))
  expect(unknownIn({ ...named(['Mara']), characters: [], scenes: [], props: [] })).toEqual([])
})

test('writing the structure into a script makes it ready for prompts, unless a shot has an impossible length', () => {
  const script = createLighthouseScript()
  expect(getStoryboardPromptReadiness(script).requiresMaterialization).toBe(true)
  const written = materializeGeneratedScriptStoryboardStructure(script)
  expect(getStoryboardPromptReadiness(written).ready).toBe(true)
  const shots = written.shots.map((shot) => (shot.index === 2 ? { ...shot, durationSeconds: 30.5 } : shot))
  expect(getStoryboardPromptReadiness({ ...written, shots }).blockingIssues).toMatchObject([{ code: 'invalidShotDuration', shotIndex: 2 }])
})

test('a shot without a scene takes that of its neighbours when they agree, and the longer name wins', () => {
  const places = ['', 'the quay', '', 'Quay, at night', '', 'quay house']
  const shots = places.map((sceneLocation, at) => createSampleShot({ index: at + 1, directorPlan: { sceneLocation } }))
  const labels = resolveGeneratedScriptShotSceneLabels({ shots, sceneNames: ['Quay', 'Quay House (2)'], fallbackLabel: '?' })
  expect(labels).toEqual(['Quay', 'Quay', 'Quay', 'Quay', '?', 'Quay House (2)'])
})

test.each([
  ['Interior, hut by the river, night', ['river', 'hut'], 'hut'],
  ['内景，老河边的磨坊，夜晚', ['老河边', '磨坊'], '磨坊'],
  ["Interior, innkeeper's dining hall, dinner", ['inn', 'hall'], 'hall'],
  ['Interior, Harrow Lodge music room, dusk', ['Harrow Lodge', 'music room'], 'music room'],
  ['Exterior, Harrow Lodge in the rain, dusk', ['Harrow Lodge', 'music room'], 'Harrow Lodge'],
  ['Exterior, old mill yard, dawn', ['old mill', 'mill yard'], 'mill yard'],
])('the scene of "%s" is the place itself, not what lies beside it', (sceneLocation, sceneNames, label) => {
  const shots = [createSampleShot({ index: 1, directorPlan: { sceneLocation } })]
  expect(resolveGeneratedScriptShotSceneLabels({ shots, sceneNames, fallbackLabel: '?' })).toEqual([label])
})
