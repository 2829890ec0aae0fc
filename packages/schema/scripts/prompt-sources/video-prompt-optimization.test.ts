import { expect, test } from 'vitest'
import type { GeneratedScript, GeneratedScriptAsset, GeneratedScriptShot } from '../../production/generated-script'
import { syncScriptShotAssetReferences } from '../mentions/script-asset-mentions'
import { createSampleVideoScript } from '../../prompts/video/sample-video-shots'
import { composeGeneratedScriptShotPromptFromFields } from '../../prompts/writing/script-shot-prompt'
import { prepareOptimizedVideoPrompt } from '../../prompts/writing/optimized-video-prompt'
import { createSampleScript, createSampleShot } from '../sample-scripts'
import { mergeScriptShotsById } from '../shots/shot-merging'
import { editScript } from '../shots/storyboard-edits'
import { writeRow } from '../shots/storyboard-rows'
import { attachSingleShotTimeline } from '../shots/timeline-segment'
import { buildVideoPromptOptimizationRequest, type VideoPromptOptimizationInput } from './video-prompt-optimization'

const CUT_ONLY = ['REPAIR CONTRACT:', 'FINAL SOURCE CHECK:', 'LOCKED FOCUS:']
const SEQUENCE = 'The mandatory output timeline range sequence is '

const asset = (fields: Partial<GeneratedScriptAsset>) => ({ kind: 'character', summary: '', ...fields }) as GeneratedScriptAsset

function createScript(dialogue: Partial<GeneratedScriptShot> = {}): GeneratedScript {
  const script = createSampleVideoScript('zh')
  const shots = script.shots.map((shot, position) => (position === 0 ? { ...shot, ...dialogue } : shot))
  return { ...script, shots, characters: [asset({ id: 'su', name: '苏晚' }), asset({ id: 'chen', name: '陈伯', aliases: ['老陈'] })] }
}

function request(input: Partial<VideoPromptOptimizationInput>) {
  const lines = buildVideoPromptOptimizationRequest({ prompt: '雨夜', ...input }).split('\n')
  return { lines: lines.slice(0, -1), payload: JSON.parse(lines.at(-1) ?? '') }
}

test('asks for every cut of a unit with its camera, and for the repair of what the draft lacks', () => {
  const { lines, payload } = request({ sourceScript: createScript(), sourceScriptShotId: 'shot-1' })
  expect(CUT_ONLY.every((heading) => lines.some((line) => line.startsWith(heading)))).toBe(true)
  expect(lines.find((line) => line.startsWith(SEQUENCE))).toContain('is [0-3.5秒] -> [3.5-6秒]. Use')
  expect(payload.timelineContract).toMatchObject({
    kind: 'editorial_cuts',
    requiredFieldsPerCut: ['场景', '景别与构图', '机位', '运镜', '画面', '台词', '音效', '光影'],
    requiredCameraMovementParts: ['起点', '路径与速度', '终点', '焦点'],
    cameraMeasuresPerCut: [{ measures: ['0.3m'] }, { measures: ['50mm'] }],
    lockedFocusPerCut: [{ startSeconds: 3.5, endSeconds: 6, target: '苏晚' }],
    draftIssuesToRepair: [{ range: 'timeline', missing: ['range-first'] }, {}, {}, {}],
  })
  expect(payload.currentShot).not.toHaveProperty('cameraMotion')
  expect(payload).not.toHaveProperty('previousShot')
  expect(payload.nextShot).toMatchObject({ id: 'shot-2' })
})

test('tells by which name the shots call an asset that was renamed', () => {
  const script = createScript({ requiredAssetNames: ['苏晚'] })
  const characters = [asset({ id: 'su', name: '苏晚晴', proposedName: '苏晚', aliases: ['苏晚晴', '晚晚'] })]
  const { payload } = request({ sourceScript: { ...script, characters }, sourceScriptShotId: 'shot-1' })
  expect(payload.story.characters).toMatchObject([{ name: '苏晚晴', aliases: ['苏晚', '晚晚'] }])
})

test('tells whom the shot shows by a name of one of their other looks', () => {
  const shot = createSampleShot({ index: 1, visualDescription: '小倩撑伞走上渡口。', referencedAssetIds: ['white'] })
  const characters = [
    asset({ id: 'blue', name: '娘', aliases: ['小倩', '母亲'] }),
    asset({ id: 'white', name: '娘·白衣', persona: '娘', aliases: ['白衣姑娘'] }),
  ]
  const { payload } = request({ sourceScript: { ...createScript(), shots: [shot], characters }, sourceScriptShotId: shot.id })
  expect(payload.story.characters).toMatchObject([{ name: '娘·白衣', aliases: ['白衣姑娘', '小倩'] }])
})

test('a clip of one shot is told how long the film shows it, and not how long it is ordered', () => {
  const directorPlan = { actionProgression: '[0-5秒] 她转身\n[5-8.5秒] 她走远\n[8.5-9秒] 她停住' }
  const row = createSampleShot({
    ...{ index: 1, durationSeconds: 9, editorialDurationSeconds: 8, dialogueOrNarration: '苏晚：“走。”', directorPlan },
  })
  const unit = attachSingleShotTimeline(row)
  for (const shot of [row, unit]) {
    const { payload } = request({ sourceScript: { ...createScript(), shots: [shot] }, sourceScriptShotId: shot.id, durationSeconds: 9 })
    expect(payload.runtime.durationSeconds).toBe(8)
    expect(payload.timelineContract.ranges.at(-1).endSeconds).toBe(8)
    expect(JSON.stringify(payload.currentShot)).not.toContain('Seconds":9')
    expect(JSON.stringify(payload.currentShot)).toContain(String.raw`"[0-5秒] 她转身\n[5-8秒] 她走远"`)
  }
  expect(prepareOptimizedVideoPrompt('[0-9秒] 开场\n画面：雨夜。', unit)).toMatch(/^\[0-8秒\] /u)

  // The draft was composed for the length that is ordered, which is no fault of it.
  const prompt = composeGeneratedScriptShotPromptFromFields(unit, createScript())
  const { payload } = request({ prompt, sourceScript: { ...createScript(), shots: [unit] }, sourceScriptShotId: unit.id })
  expect(payload.timelineContract.draftIssuesToRepair[0].missing).toContain('camera-start')
})

test('a cut that a longer line has lengthened is told to have no time for anything else', () => {
  const rows = [1, 2].map((index) => createSampleShot({ id: `${index}`, index, durationSeconds: 4, editorialDurationSeconds: 2.5 }))
  const alone = createSampleScript(rows)
  const together = editScript(alone, (before) => ({ ...before, ...mergeScriptShotsById(before.shots, ['1', '2']) }))
  const tell = (sourceScript: GeneratedScript) => {
    const { currentShot } = request({ sourceScript, sourceScriptShotId: '1' }).payload
    return (currentShot.timelineSegments ?? [currentShot]).map((cut: { lineFillsCut?: boolean }) => Boolean(cut.lineFillsCut))
  }
  for (const [script, filled, free] of [
    [alone, [true], [false]],
    [together, [true, false], [false, false]],
  ] as const) {
    const say = (line: string) => editScript(script, (before) => writeRow(before, '1', 'dialogueOrNarration', line))
    expect(tell(say('陆景川：“我在这条街上等了你整整三年，你却连一封信都没有写过。”'))).toEqual(filled)
    expect(tell(say('陆景川：“走。”'))).toEqual(free)
  }
})

test('a cut holds pose and position only where the story goes on in the same place', () => {
  const row = (index: number, sceneLocation: string) =>
    attachSingleShotTimeline(createSampleShot({ index, requiredAssetNames: ['苏晚'], directorPlan: { sceneLocation } }))
  const shots = [row(1, '内景，老屋，夜'), row(2, '内景，老屋，夜'), row(3, '外景，渡口，清晨')]
  const sourceScript = { ...createScript(), shots, editorialShots: shots, shotLinks: [] }
  const { payload } = request({ sourceScript, sourceScriptShotId: shots[1]!.id })
  expect(payload.incomingShotLink.continuityAnchor).toBe('共享资产锚点：苏晚；同时锁定上一镜 T2 与下一镜 T0 的姿态、位置和道具状态。')
  expect(payload.outgoingShotLink.continuityAnchor).toBe('共享资产锚点：苏晚。')
})

test('names the sizes, which are stored in Chinese, in the output language', () => {
  const { shots, ...script } = createSampleVideoScript('en')
  const sized = shots.map((shot) => ({
    ...shot,
    shotSize: '中近景',
    timelineSegments: shot.timelineSegments?.map((segment) => ({ ...segment, shotSize: '中近景' })),
  }))
  const { payload } = request({ sourceScript: { ...script, shots: sized }, sourceScriptShotId: 'shot-1', locale: 'en' })
  expect(payload.currentShot.timelineSegments[0].shotSize).toBe('Medium close-up')
  expect(payload.nextShot.shotSize).toBe('Medium close-up')
})

test('paces a single shot, and sends no script that there is none of', () => {
  const { lines, payload } = request({ durationSeconds: 8, locale: 'en', sourceText: '雨'.repeat(10_000) })
  expect(lines.filter((line) => CUT_ONLY.some((heading) => line.startsWith(heading)))).toEqual([])
  expect(lines.find((line) => line.startsWith(SEQUENCE))).toMatch(/is \[0-\S+s\] -> .+-8s\]\. Use/u)
  expect(Object.keys(payload)).toEqual(['currentUserPrompt', 'outputLanguage', 'sourceText', 'runtime', 'timelineContract'])
  expect(Object.keys(payload.timelineContract)).toEqual(['kind', 'ranges'])
  expect(payload.sourceText).toHaveLength(10_000)
  expect(request({ sourceText: '雨'.repeat(10_000), sourceScript: createScript() }).payload.sourceText).toHaveLength(4000)
})

const synced = syncScriptShotAssetReferences(createScript({ requiredAssetNames: ['苏晚', '老陈'] })).script
const [unit] = synced.shots as [GeneratedScriptShot]
const drafts = [
  { name: 'a saved prompt that only repeats the fields', prompt: unit.finalPrompt, sent: false },
  { name: 'a prompt composed with the neighbouring shots', prompt: composeGeneratedScriptShotPromptFromFields(unit, synced), sent: false },
  { name: 'a draft that says more', prompt: `${unit.finalPrompt}，雨更大了`, sent: true },
  { name: "a user's own prompt", prompt: unit.finalPrompt, source: 'user', sent: true },
  { name: 'a draft beside the evidence of a spreadsheet', prompt: '雨夜', sheet: true, sent: false },
  { name: "a user's own prompt beside a spreadsheet", prompt: '雨夜', source: 'user', sheet: true, sent: true },
] as const
for (const { name, prompt = '', sent, ...options } of drafts) {
  test(`${sent ? 'sends' : 'leaves out'} ${name}`, () => {
    const finalPromptSource = 'source' in options ? options.source : unit.finalPromptSource
    const spreadsheetSource = 'sheet' in options ? { sourceUnitId: 'u', rowNumber: 2, cells: [] } : undefined
    const timelineSegments = unit.timelineSegments?.map((segment) => ({ ...segment, spreadsheetSource }))
    const sourceScript = { ...synced, shots: [{ ...unit, finalPromptSource, timelineSegments }, ...synced.shots.slice(1)] }
    const { payload } = request({ prompt, sourceScript, sourceScriptShotId: unit.id })
    expect('currentUserPrompt' in payload).toBe(sent)
    expect('visualDescription' in payload.currentShot).toBe(!spreadsheetSource)
  })
}

test('sends the assets that the unit names, also by an alias', () => {
  const names = (dialogue: Partial<GeneratedScriptShot>) => {
    const { payload } = request({ sourceScript: createScript(dialogue), sourceScriptShotIndex: 1 })
    return payload.story.characters.map(({ name }: { name: string }) => name)
  }
  expect(names({ requiredAssetNames: [' 老陈 '] })).toEqual(['陈伯'])
  expect(names({ referencedAssetIds: ['su'] })).toEqual(['苏晚'])
  expect(names({})).toEqual([])
})

const outlines = [
  { position: 0, indexes: [1, 2, 3, 4, 5] },
  { position: 7, indexes: [6, 7, 8, 9, 10] },
  { position: 9, indexes: [8, 9, 10] },
]
for (const { position, indexes } of outlines) {
  test(`outlines the shots around position ${position}`, () => {
    const sample = createSampleVideoScript('zh').shots[1] as GeneratedScriptShot
    const shots = Array.from({ length: 10 }, (_, index) => ({ ...sample, id: `s${index}`, index: index + 1 }))
    // The index belongs to another shot, but the id decides.
    const { payload } = request({
      sourceScript: { ...createScript(), shots },
      sourceScriptShotId: `s${position}`,
      sourceScriptShotIndex: 3,
    })
    expect(payload.story.shotOutline.currentShotPosition).toBe(position + 1)
    expect(payload.story.shotOutline.nearbyShots.map(({ index }: { index: number }) => index)).toEqual(indexes)
  })
}
