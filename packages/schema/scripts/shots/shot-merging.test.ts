import { expect, test } from 'vitest'
import type { GeneratedScriptShot } from '../../production/generated-script'
import { createLighthouseScript, createRainNightScript, createSampleShot } from '../sample-scripts'
import { formatTimelineSegmentSummary } from '../../prompts/writing/segment-summary'
import { mergeGeneratedScriptShots, mergeScriptShotsById } from './shot-merging'
import { attachSingleShotTimeline, type SegmentAnnotation } from './timeline-segment'

const shotsOf = (...lengths: number[]) =>
  lengths.map((editorialDurationSeconds, position) => createSampleShot({ index: position + 1, editorialDurationSeconds }))

const rangesOf = (shot: GeneratedScriptShot | undefined) =>
  shot?.timelineSegments?.map((segment) => [segment.startSeconds, segment.endSeconds, segment.durationSeconds])

test('writes a Chinese unit from its rows', () => {
  const merge = mergeGeneratedScriptShots(createRainNightScript().shots, [
    { sourceShotIndex: 2, viewpointType: 'character_pov', viewpointCharacterName: '林夏', transitionIn: { type: 'dissolve', motif: '雨' } },
  ])
  expect(merge).toMatchObject({ totalDurationSeconds: 10, segmentCount: 3, warnings: [] })
  expect(merge?.shot.visualDescription.split('\n')).toEqual([
    '[0-2.5秒]（客观视角｜中景｜平视｜固定镜头） 林夏推开木门，雨水顺着门檐滴落。',
    '[2.5-5.5秒]（林夏主观视角｜中景｜平视｜缓慢推进｜叠化承接：雨） 门外站着浑身湿透的陈伯，手里提着灯笼。',
    '[5.5-10秒]（客观视角｜特写｜平视｜固定镜头） 灯笼在檐下摇晃，门缓缓合上。',
  ])
  expect(merge?.shot).toMatchObject({
    id: 'shot-1',
    dialogueOrNarration: '[2.5-5.5秒] 陈伯：孩子，让我避避雨。',
    speechMode: 'dialogue',
    soundEffect: '[5.5-10秒] 木门吱呀作响',
    cameraMotion: '[0-2.5秒] 固定镜头；[2.5-5.5秒] 缓慢推进；[5.5-10秒] 固定镜头',
    requiredAssetNames: ['林夏', '老屋', '陈伯'],
    directorPlan: {
      sceneBeat: '覆盖原分镜第 1-3 镜：林夏听见敲门声；陈伯求宿；门在两人身后关上',
      openingFrame: '木门紧闭',
      closingFrame: '门已合拢',
    },
    generationContract: { audio: { speech: true }, continuity: { incomingState: '木门紧闭', outgoingState: '门已合拢' } },
  })
})

test('writes a Japanese unit without a Chinese word', () => {
  const rows = ['源造が浜へおりる。', 'すずが岩かげで泣いている。'].map((visualDescription, position) =>
    createSampleShot({ index: position + 1, visualDescription, cameraMotion: '' }),
  )
  const unit = mergeGeneratedScriptShots(rows)?.shot
  expect(unit?.directorPlan?.sceneBeat).toMatch(/^もとのショット 1-2：源造が浜へおりる。/u)
  expect(unit?.cameraMotion).toContain('固定カメラ')
  expect(JSON.stringify(unit)).not.toMatch(/秒|镜|视角/u)
})

test('writes an English unit without a Chinese word', () => {
  const shot = mergeGeneratedScriptShots(createLighthouseScript().shots)?.shot
  expect(shot?.visualDescription.split('\n')[1]).toBe(
    '[2.5-5.5s]（objective viewpoint | Medium shot | level angle | slow push-in） She stops: a sail stands on the horizon.',
  )
  expect(shot).toMatchObject({
    cameraMotion: '[0-2.5s] locked camera; [2.5-5.5s] slow push-in; [5.5-10s] locked camera',
    lightingMood: 'cold dawn light; warm lamp glow',
  })
  expect(`${shot?.visualDescription}${shot?.directorPlan?.sceneBeat}`).not.toMatch(/\p{Script=Han}/u)
})

const layouts = [
  {
    lengths: [1, 1],
    ranges: [
      [0, 2, 2],
      [2, 4, 2],
    ],
    editorial: 2,
  },
  {
    lengths: [1 / 3, 1 / 3, 1 / 3],
    ranges: [
      [0, 1.333333, 1.333333],
      [1.333333, 2.666666, 1.333333],
      [2.666666, 4, 1.333334],
    ],
    editorial: 0.999999,
  },
]
for (const { lengths, ranges, editorial } of layouts) {
  test(`stretches ${lengths.length} short rows to the shortest clip`, () => {
    const shot = mergeGeneratedScriptShots(shotsOf(...lengths))?.shot
    expect(rangesOf(shot)).toEqual(ranges)
    expect(shot).toMatchObject({ durationSeconds: 4, editorialDurationSeconds: editorial })
  })
}

const warnings = [
  { total: 15, expected: [] },
  { total: 15.5, expected: ['requires_extended_duration_model'] },
  { total: 31, expected: ['exceeds_max_duration'] },
]
for (const { total, expected } of warnings) {
  test(`warns about a unit of ${total} seconds: ${expected.join() || 'nothing'}`, () => {
    expect(mergeGeneratedScriptShots(shotsOf(total - 5, 5))?.warnings).toEqual(expected)
  })
}

const line = { dialogueOrNarration: '陈伯：砰！快走。', speechMode: 'dialogue', soundEffect: '雷声' } as const
const annotations: { name: string; shot?: Partial<GeneratedScriptShot>; annotation: SegmentAnnotation; expected: object }[] = [
  {
    name: 'keeps who speaks, and all words, when the plan copies only some',
    annotation: { spokenContent: '快走。', speakerName: '陈伯' },
    expected: { dialogueOrNarration: '陈伯：砰！快走。', speakerName: '陈伯', speechMode: 'dialogue' },
  },
  {
    name: 'refuses words that the row does not have',
    annotation: { spokenContent: '站住！' },
    expected: { dialogueOrNarration: '陈伯：砰！快走。' },
  },
  {
    name: 'hears a line as a sound when the plan says so',
    shot: { dialogueOrNarration: '陈伯（大声）：砰！' },
    annotation: { speechMode: 'none', soundContent: '砰！' },
    expected: { dialogueOrNarration: undefined, speechMode: 'none', soundEffect: '雷声\n砰！' },
  },
  {
    name: 'keeps a line of which the plan hears only a part as a sound',
    annotation: { speechMode: 'none', soundContent: '砰！' },
    expected: { dialogueOrNarration: '陈伯：砰！快走。', speechMode: 'dialogue', soundEffect: '雷声' },
  },
  {
    name: 'keeps a line that the plan only forgot',
    annotation: { speechMode: 'none', soundContent: '雷声' },
    expected: { dialogueOrNarration: '陈伯：砰！快走。', speechMode: 'dialogue', soundEffect: '雷声' },
  },
  {
    name: 'hears a sound word that nobody speaks',
    shot: { dialogueOrNarration: '咔嚓', speechMode: 'none', soundEffect: undefined },
    annotation: {},
    expected: { dialogueOrNarration: undefined, soundEffect: '咔嚓' },
  },
]
for (const { name, shot, annotation, expected } of annotations) {
  test(name, () => {
    const unit = attachSingleShotTimeline(createSampleShot({ index: 1, ...line, ...shot }), annotation)
    expect(unit).toMatchObject({ timelineSegments: [expected] })
    expect(unit.generationContract?.audio.speech).toBe(unit.speechMode !== 'none')
    expect(unit.dialogueOrNarration).toBe(unit.timelineSegments?.[0]?.dialogueOrNarration)
  })
}

test('merges units again from their lengths in the cut and keeps how their rows were seen', () => {
  const [first, second, third] = createRainNightScript().shots.map((shot) => ({ ...shot, durationSeconds: 8 }))
  if (!first || !second || !third) throw new Error('The sample has three rows.')
  const pov = { viewpointType: 'character_pov', viewpointCharacterName: '林夏' } as const
  const singles = [attachSingleShotTimeline(first, pov), attachSingleShotTimeline(second)]
  const pair = mergeGeneratedScriptShots(singles)
  expect(rangesOf(pair?.shot)).toEqual([
    [0, 2.5, 2.5],
    [2.5, 5.5, 3],
  ])
  const all = pair && mergeGeneratedScriptShots([pair.shot, third])?.shot
  expect(all?.timelineSegments?.[0]).toMatchObject(pov)
  expect(rangesOf(all)?.at(-1)).toEqual([5.5, 10, 4.5])
})

test('never tells how a unit is entered from its first segment', () => {
  const [segment] = attachSingleShotTimeline(createSampleShot({ index: 1 }), { transitionIn: { type: 'fade' } }).timelineSegments ?? []
  expect(segment && formatTimelineSegmentSummary(segment, 'zh')).not.toContain('承接')
})

test('merges only neighbours, and goes on after a group that fails', () => {
  const shots = shotsOf(2, 2, 2, 2)
  expect(mergeScriptShotsById(shots, ['shot-1', 'shot-3'])).toBeUndefined()
  expect(mergeScriptShotsById(shots, ['shot-4', 'shot-5'])).toBeUndefined()
  const result = mergeScriptShotsById(shots, ['shot-3', 'shot-2'])
  expect(result?.shots.map((shot) => [shot.id, shot.index])).toEqual([
    ['shot-1', 1],
    ['shot-2', 2],
    ['shot-4', 3],
  ])
})
