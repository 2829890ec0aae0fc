/*
 * Checks guide boards from the prompt text up to the window that lands on the canvas. Small sample
 * scripts and canvases go through the real builders, and the cases look at panel counts, subject
 * bindings, placement, signatures and the references that a board takes from its video. Many
 * expectations quote phrases of the board wording literally, so rewording a sentence there can
 * break cases here.
 */
import { expect, test } from 'vitest'
import type { WorldReferenceStore } from '#schema/canvas/generation-inputs/index'
import { findMediaRun, type ImageRun } from '#schema/canvas/generation-run/index'
import { signGuideBoardVideo } from '../canvas/guide-board-sources'
import { asNode, type VideoGenerationData } from '#schema/canvas/node-data'
import { rectsIntersect } from '../layout/canvas-selection'
import { createSampleConnection, createSampleDocument, createSampleGroup, createSampleWindow } from '#schema/canvas/sample-canvas'
import type { GeneratedScript, GeneratedScriptTimelineSegment } from '#schema/production/generated-script'
import { createLighthouseScript, createRainNightScript, createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { editScript } from '#schema/scripts/shots/storyboard-edits'
import { prepareImageRequest } from '../image-run/image-request'
import { materializeGeneratedScriptStoryboardStructure } from '../script-state/storyboard-structure'
import { writeGuideBoard } from './board-node'
import { type GuideBoardPlan, planGuideBoard } from './board-plan'
import { buildStoryboardGuideBoardPrompt } from './board-prompt'
import { createStoryboardGuideBoardManualReferences, getStoryboardGuideBoardVideoReferenceWindows } from './board-references'
import { createStoryboardGuideBoardSourceSignature } from './board-source'

/**
 * Builds a new script on each call, so equal results in the tests come from equal content and not
 * from a shared object.
 */
const scriptOf = (durationSeconds: number) => createSampleScript([createSampleShot({ index: 1, durationSeconds })])

// Eight seconds still belong to the 9-panel grid, and 8.01 is the first step beyond. The opening
// and the ending take 1 panel each out of 6 and 2 each out of 9 or 12; the action gets the rest,
// such as 12 − 2 − 2 = 8. The dot in the patterns doesn't cross line breaks, so the three beats
// must stand on one line in this order.
test.for([
  [5, '6 panels in a 3-column × 2-row', /panel 1 show T0.*panels 2–5.*panel 6 show T2/u],
  [8, '9 panels in a 3-column × 3-row', /panels 1–2 show T0.*panels 3–7.*panels 8–9 show T2/u],
  [8.01, '12 panels in a 4-column × 3-row', /panels 1–2 show T0.*panels 3–10.*panels 11–12 show T2/u],
] as const)('a shot of %s seconds is drawn as %s grid', ([seconds, grid, beats]) => {
  // The instruction is a single space, which has to count as no instruction.
  const prompt = buildStoryboardGuideBoardPrompt({ script: scriptOf(seconds), shotId: 'shot-1', locale: 'en', userInstruction: ' ' })
  expect(prompt).toContain(grid)
  expect(prompt).toMatch(beats)
  expect(prompt).toContain('Fixed camera plan: Medium shot;')
  // One line for each sentence of the wording that applies: the identity lock takes a single line
  // without bindings, and the user's note is left out. A blank note that slipped through would
  // make it 15.
  expect(prompt.split('\n')).toHaveLength(14)
})

test('each subject is bound once', () => {
  // The second entry equals the first once case and outer spaces are ignored, so it must vanish.
  // The third has the same name but another kind, which makes it a subject of its own.
  const referenceBindings = [
    { kind: 'character', name: 'Anna', description: '红发' },
    { kind: 'character', name: ' anna ' },
    { kind: 'scene', name: 'Anna', description: ' ' },
  ] as const
  const lines = buildStoryboardGuideBoardPrompt({ script: scriptOf(5), shotId: 'shot-1', locale: 'zh', referenceBindings }).split('\n')
  // Only binding sentences use the "「" bracket, so the filter picks them out. The scene's pattern
  // allows no "；", the sign that opens the cues: a description of one space must not leave an
  // empty cue behind.
  expect(lines.filter((line) => line.includes('「'))).toEqual([
    expect.stringMatching(/^角色「Anna」.*识别特征：红发。/u),
    expect.stringMatching(/^场景「Anna」[^；]*$/u),
  ])
})

// The prompt itself says "Character" and speaks of a character reference. The kind of the target
// asset has to decide what is sent, not those words.
test('a board that speaks of a character reference is not sent as a character sheet', async () => {
  const referenceBindings = [{ kind: 'character', name: 'Anna' }] as const
  const prompt = buildStoryboardGuideBoardPrompt({ script: createLighthouseScript(), shotId: 'shot-1', locale: 'en', referenceBindings })
  const data = { status: 'queued', prompt, targetAsset: { kind: 'motion_board' }, storyboardGuideBinding: { scriptWindowId: 'script' } }
  const document = createSampleDocument([createSampleWindow({ id: 'board', type: 'image-generation', data })])
  // The store is an empty object behind a cast, so a call to one of its methods would throw. The
  // case works only while preparing this request needs nothing from it.
  const surroundings = { document, store: {} as WorldReferenceStore, mode: 'local_byok', locale: 'en', worldId: undefined } as const
  const { request } = await prepareImageRequest(findMediaRun(document, 'board') as ImageRun, surroundings)
  expect(request.prompt).toContain(prompt)
  expect(request.prompt).not.toContain('Character design:')
})

test('the signature follows the shot, and survives being stored', () => {
  const sign = (script = scriptOf(5)) => createStoryboardGuideBoardSourceSignature({ script, shotId: 'shot-1' })
  // A round trip through JSON drops keys whose value is undefined and makes new objects. The
  // signature may depend on neither, or a reloaded canvas would show its boards as out of date.
  expect(sign(JSON.parse(JSON.stringify(scriptOf(5))))).toBe(sign())
  expect(sign(scriptOf(6))).not.toBe(sign())
})

// Prompt and signature are compared side by side: a signature that changes alone would flag a
// board for nothing, and a prompt that changes alone would leave an old board unnoticed.
test("a board is out of date after a neighbour's edit only when its prompt tells of the change", () => {
  const script = materializeGeneratedScriptStoryboardStructure(createRainNightScript())
  const source = { script, shotId: 'shot-2', locale: 'zh' } as const
  // Lays the edit over the script and returns two flags, first whether the prompt changed and then
  // whether the signature did.
  const follow = (edit: (script: GeneratedScript) => Partial<GeneratedScript>) => {
    const edited = { ...source, script: editScript(script, (before) => ({ ...before, ...edit(before) })) }
    return [buildStoryboardGuideBoardPrompt, createStoryboardGuideBoardSourceSignature].map((tell) => tell(edited) !== tell(source))
  }
  const neighbour = { soundEffect: '雷声', visualDescription: '林夏熄了灯。' }
  // Shot 1 is edited while the board belongs to shot 2. Its sound and picture aren't told in shot
  // 2's prompt, so both flags stay false.
  expect(follow(({ shots: [first, ...others] }) => ({ shots: [{ ...first!, ...neighbour }, ...others] }))).toEqual([false, false])
  // A link joins neighbouring shots, and its action bridge does reach the prompt of shot 2, so
  // both flags turn true. Without links in the sample script the edit would change nothing and the
  // case would fail.
  expect(follow(({ shotLinks = [] }) => ({ shotLinks: shotLinks.map((link) => ({ ...link, actionBridge: '门已半开' })) }))).toEqual([
    true,
    true,
  ])
})

test("a board is out of date when its video's prompt changes, and not when the video is given the board", () => {
  const video = { prompt: 'Mara runs', referencePolicy: { characterRefs: [{ id: 'mara' }], propRefs: [] } }
  // Handing the finished board to the video writes its hash into the policy. If the signature
  // counted that hash, the board would be out of date as soon as it was used.
  const withBoard = { ...video, referencePolicy: { ...video.referencePolicy, motionBoardBlobHash: 'board' } }
  expect(signGuideBoardVideo(withBoard)).toBe(signGuideBoardVideo(video))
  expect(signGuideBoardVideo({ ...video, prompt: 'Mara waits' })).not.toBe(signGuideBoardVideo(video))
})

test("a video's board stands free and outside its group, and follows the prompt that the user wrote", () => {
  const size = { width: 569, height: 320 }
  // The videos are 320 high and start at 0 and 784, which leaves a gap of 464 between them. A
  // board put there could miss both windows and still lie within their group.
  const videoOf = (id: string, y: number, shotId: string) =>
    createSampleWindow({ ...size, id, y, type: 'video-generation', data: { sourceScriptWindowId: 'script', sourceScriptShotId: shotId } })
  const script = createSampleWindow({ id: 'script', type: 'script', x: 2000, data: { script: createLighthouseScript() } })
  const videos = [videoOf('upper', 0, 'shot-1'), videoOf('lower', 784, 'shot-2')]
  const document = createSampleDocument([script, ...videos], { groups: [createSampleGroup('videos', videos)] })
  const plan = planGuideBoard(document, { scriptWindowId: 'script', shotId: 'shot-2', sourceVideoWindowId: 'lower' }) as GuideBoardPlan
  const surroundings = { title: 'Guide', description: '', locale: 'en', worldId: undefined, defaultMode: 'local_byok' } as const
  // Relies on the new board being the last window of the returned document.
  const board = writeGuideBoard(document, plan, surroundings).document.windows.at(-1)!
  // Tested against the windows and groups from before the board was written, so the board can't
  // collide with itself.
  expect([...document.windows, ...document.groups].filter((box) => rectsIntersect(box, board))).toEqual([])
  // The instruction to follow the video takes the place of the shot size, which is why "; angle"
  // comes right after it.
  expect(board.data.prompt).toContain('Follow the current video-card prompt exactly; angle')
})

/**
 * Writes one cut of three seconds as a block of prompt text. The lighting line repeats 16
 * characters nine times, 144 in all, so that three blocks make a long prompt.
 */
const cut = (startSeconds: number, text: string) =>
  `[${startSeconds}-${startSeconds + 3}s] Hard cut\nScene: Boiler room\nFrame: ${text}\n${'Lighting: lamp. '.repeat(9)}\n`
/**
 * The same times as in the text blocks: 0–3, 3–6 and 6–9 seconds. The cast allows segments that
 * hold nothing but their times.
 */
const cuts = [0, 3, 6].map((startSeconds) => ({ startSeconds, endSeconds: startSeconds + 3 }) as GeneratedScriptTimelineSegment)

// Nine seconds give 12 panels in both shapes, but the grid turns with the clip: 3 × 4 when
// upright, 4 × 3 when wide. The last pattern gathers phrases that must be absent: those for a shot
// without cuts, the name of the other orientation, and a camera value left as unspecified.
test.for([
  ['9:16', 'zh', '严格生成 12 格竖幅画面，按 3 列 × 4 行', /连续 Shot|多个不同镜头|横向|未指定；构图/u],
  [
    '16:9',
    'en',
    'Draw exactly 12 panels in a 4-column × 3-row',
    /continuous shot|invent cuts|several different shots|vertical|composition unspecified/u,
  ],
] as const)(
  "the board of a %s clip with cuts has the clip's shape, and all that happens in it",
  ([aspectRatioId, locale, grid, excluded]) => {
    const shot = { ...createSampleShot({ index: 1, durationSeconds: 9 }), timelineSegments: cuts }
    const script = createSampleWindow({ id: 'script', type: 'script', data: { script: createSampleScript([shot]) } })
    const prompt = [cut(0, 'Wataru answers'), cut(3, 'Chinatsu picks up the spanner'), cut(6, 'the boiler rumbles')].join('')
    const data = { prompt, aspectRatioId, videoDurationSeconds: 9, sourceScriptWindowId: 'script', sourceScriptShotId: 'shot-1' }
    const document = createSampleDocument([script, createSampleWindow({ id: 'clip', type: 'video-generation', data })])
    const plan = planGuideBoard(document, { scriptWindowId: 'script', shotId: 'shot-1', sourceVideoWindowId: 'clip' }) as GuideBoardPlan
    const surroundings = { title: 'Guide', description: '', locale, worldId: undefined, defaultMode: 'local_byok' } as const
    const board = writeGuideBoard(document, plan, surroundings).document.windows.at(-1)!
    expect(board.data.aspectRatioId).toBe(aspectRatioId)
    expect(board.data.prompt).toContain(grid)
    // Comes from the last of the three cuts, so it shows that the long text isn't cut off before
    // its end.
    expect(board.data.prompt).toContain('the boiler rumbles')
    expect(board.data.prompt).not.toMatch(excluded)
  },
)

const asset = (id: string, entityType: string, entityId: string, entityRevision: number) =>
  createSampleWindow({ id, type: 'world-asset', data: { entityType, entityId, entityRevision } })
/**
 * Names one character and no props. Without a revision, it asks for the latest one.
 */
const policy = (revision?: number) => ({ characterRefs: [{ id: 'ann', revision }], propRefs: [] })

/**
 * Four nodes are wired to the video: revision 3 of ann, the quay, a sketch and a style image.
 * Revision 5 of ann is on the canvas but not wired, so it can only be found through the policy.
 * The style image is expected in none of the cases. In the third case a removal outweighs both the
 * policy and the listed source window; in the last, the mentioned revision 3 outweighs the
 * policy's 5.
 */
const referenceCases: [string, VideoGenerationData, string[]][] = [
  ['all visual inputs without a policy', {}, ['old', 'quay', 'sketch']],
  ['the latest node of a named entity, and no unnamed one', { referencePolicy: policy() }, ['new', 'sketch']],
  [
    'nothing that was removed from it, also when nothing else is left',
    { referencePolicy: policy(), sourceScriptReferenceWindowIds: ['old'], removedEntityIds: ['ann', 'quay'] },
    ['sketch'],
  ],
  ['the revision that the prompt mentions', { referencePolicy: policy(5), promptMentionReferencePolicy: policy(3) }, ['old', 'sketch']],
]
test.for(referenceCases)('a board made from a video takes %s', ([, data, expected]) => {
  const video = asNode(createSampleWindow({ id: 'video', type: 'video-generation', data }), 'video-generation')!
  const images = [{ id: 'sketch' }, { id: 'style', kind: 'style_ref' }].map(({ id, kind }) =>
    createSampleWindow({ id, type: 'image-generation', data: { targetAsset: { kind } } }),
  )
  const document = createSampleDocument(
    [video, asset('old', 'character', 'ann', 3), asset('new', 'character', 'ann', 5), asset('quay', 'scene', 'quay', 1), ...images],
    {
      connections: ['old', 'quay', 'sketch', 'style'].map((id) => createSampleConnection(id, 'video')),
    },
  )
  expect(getStoryboardGuideBoardVideoReferenceWindows(document, video).map(({ id }) => id)).toEqual(expected)
})

test("of a video's uploads a board takes each image once", () => {
  const image = { id: 'photo', blobHash: 'a', fileName: 'photo.png' }
  // The voice has no type and is told by its file name alone. The second entry is left out because
  // its media kind says video, although its MIME type says image. The photo also comes in the
  // other list, and its hash must make it count once.
  const manualReferenceMedia = [
    { blobHash: 'b', fileName: 'voice.mp3' },
    { blobHash: 'c', mediaKind: 'video', mimeType: 'image/png' },
    image,
  ]
  expect(createStoryboardGuideBoardManualReferences({ manualReferenceMedia, manualReferenceImages: [image] })).toEqual([image])
})
