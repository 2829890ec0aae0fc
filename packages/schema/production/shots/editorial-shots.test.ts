import { expect, test } from 'vitest'
import {
  expandGeneratedScriptGenerationUnit,
  rebindGeneratedScriptGenerationUnitAssets,
  resolveGeneratedScriptEditorialDurationSeconds,
  resolveGeneratedScriptEditorialShots,
} from './editorial-shots'
import type { GeneratedScriptShot, GeneratedScriptTimelineSegment } from '../generated-script'
import { createSampleScript, createSampleShot } from '../../scripts/sample-scripts'

const createSegment = (sourceShotIndex: number, startSeconds: number, endSeconds: number): GeneratedScriptTimelineSegment => ({
  sourceShotId: `row-${sourceShotIndex}`,
  sourceShotIndex,
  startSeconds,
  endSeconds,
  durationSeconds: endSeconds - startSeconds,
  viewpointType: 'objective',
  visualMode: 'main',
  visualDescription: `第 ${sourceShotIndex} 行的画面`,
  shotSize: '中景',
  cameraMotion: '',
  speechMode: 'none',
  continuityIn: '门开着',
})

const lengths: { name: string; shot: Partial<GeneratedScriptShot>; expected: number }[] = [
  { name: 'its own length', shot: { editorialDurationSeconds: 2.5, durationSeconds: 6 }, expected: 2.5 },
  { name: 'the generation length for zero', shot: { editorialDurationSeconds: 0, durationSeconds: 6 }, expected: 6 },
  { name: 'four seconds for nothing', shot: { durationSeconds: Number.NaN }, expected: 4 },
  { name: 'microseconds', shot: { editorialDurationSeconds: 1 / 3 }, expected: 0.333333 },
  { name: 'at least a tenth', shot: { editorialDurationSeconds: 0.00001 }, expected: 0.1 },
]
for (const { name, shot, expected } of lengths) {
  test(`measures a shot in the cut by ${name}`, () => {
    expect(resolveGeneratedScriptEditorialDurationSeconds(createSampleShot({ index: 1, ...shot }))).toBe(expected)
  })
}

test('rebuilds the rows of a script that stored none', () => {
  const unit = createSampleShot({
    index: 1,
    durationSeconds: 6,
    dialogueOrNarration: '合并后的台词',
    timelineSegments: [createSegment(1, 0, 2), createSegment(2, 2, 6)],
  })
  const rows = resolveGeneratedScriptEditorialShots({ editorialShots: [], shots: [unit, createSampleShot({ index: 2 })] })
  expect(rows.map((row) => [row.id, row.index, row.editorialDurationSeconds])).toEqual([
    ['row-1', 1, 2],
    ['row-2', 2, 4],
    ['shot-2', 2, undefined],
  ])
  expect(rows[1]).toMatchObject({
    sourceUnitId: 'row-2',
    generationContract: unit.generationContract,
    directorPlan: { sceneBeat: '第 2 行的画面', openingFrame: '门开着', firstFrameState: '' },
  })
  expect(rows[1]?.dialogueOrNarration).toBeUndefined()
})

test('gives rows that were stretched to fill a clip their length in the cut', () => {
  const unit = createSampleShot({
    index: 1,
    durationSeconds: 4,
    editorialDurationSeconds: 2,
    timelineSegments: [createSegment(1, 0, 1), createSegment(2, 1, 4)],
  })
  expect(expandGeneratedScriptGenerationUnit(unit).map((row) => row.editorialDurationSeconds)).toEqual([0.5, 1.5])
})

test('rebinds units to edited rows without losing their identity and prompt', () => {
  const single = createSampleShot({
    index: 1,
    id: 'unit-a',
    productionShotId: 'production-1',
    finalPrompt: '用户写的提示词',
    finalPromptSource: 'user',
    spreadsheetSource: { sourceUnitId: 'src_1', rowNumber: 2, cells: [] },
  })
  const merged = createSampleShot({ index: 2, id: 'unit-b', timelineSegments: [createSegment(2, 0, 2), createSegment(3, 2, 6)] })
  const edited = [
    createSampleShot({ index: 1, id: 'row-1', sourceUnitId: 'src_1', requiredAssetNames: ['陈伯'] }),
    createSampleShot({ index: 2, id: 'row-2', requiredAssetNames: ['灯笼'], referencedAssetIds: ['asset-lantern'] }),
    createSampleShot({ index: 3, id: 'row-3', requiredAssetNames: ['灯笼', '林夏'], referencedAssetIds: ['asset-linxia'] }),
  ]
  const { shots, editorialShots, shotLinks } = rebindGeneratedScriptGenerationUnitAssets(createSampleScript([single, merged]), edited)
  expect(shots[0]).toMatchObject({
    id: 'unit-a',
    index: 1,
    unitRole: 'generation_unit',
    productionShotId: 'production-1',
    finalPrompt: '用户写的提示词',
    requiredAssetNames: ['陈伯'],
  })
  expect(shots[1]).toMatchObject({ requiredAssetNames: ['灯笼', '林夏'], referencedAssetIds: ['asset-lantern', 'asset-linxia'] })
  expect(shots[1]?.timelineSegments?.[0]?.requiredAssetNames).toEqual(['灯笼'])
  expect(editorialShots?.map((row) => row.unitRole)).toEqual(['editorial_shot', 'editorial_shot', 'editorial_shot'])
  expect(shotLinks).toMatchObject([{ fromShotId: 'unit-a', toShotId: 'unit-b' }])
})
