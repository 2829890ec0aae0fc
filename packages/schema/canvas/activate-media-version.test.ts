import { expect, test } from 'vitest'
import type { JsonRecord } from '../record-reading'
import type { LocalCanvasMediaVersion } from '../records/canvas-media-version'
import { activateCanvasMediaVersionInDocument } from './activate-media-version'
import type { CanvasWindow } from './canvas-document'
import { captureMediaGenerationSettings, restoreMediaGenerationSettings } from './media-generation-settings'
import { createSampleConnection, createSampleDocument, createSampleWindow } from './sample-canvas'

const version = (fields: Partial<LocalCanvasMediaVersion>): LocalCanvasMediaVersion => ({
  ...{ id: 'version', projectId: 'project', windowId: 'source', mediaKind: 'image', blobHash: 'sha256:old', source: 'generated' },
  ...{
    mimeType: 'image/png',
    sizeBytes: 5,
    width: 720,
    height: 720,
    durationSeconds: null,
    generationRunId: 'run',
    generationTaskId: null,
  },
  ...{ generationSnapshot: {}, isCurrent: true, createdAt: 'then' },
  ...fields,
})
const video = (id: string, data: JsonRecord) => createSampleWindow({ id, type: 'video-generation', data: { status: 'complete', ...data } })

function activate(source: Partial<CanvasWindow>, others: CanvasWindow[], activated: LocalCanvasMediaVersion): JsonRecord[] {
  const windows = [createSampleWindow({ id: 'source', type: 'image-generation', ...source }), ...others]
  const connections = others.map(({ id }) => createSampleConnection('source', id))
  return activateCanvasMediaVersionInDocument(createSampleDocument(windows, { connections }), activated).windows.map(({ data }) => data)
}

test('shows a version as it was made, without the errors of later runs', () => {
  const settings = captureMediaGenerationSettings({ prompt: 'A lamp', generationMode: 'cloud', cloudModelId: 'image-1' })
  const generationSource = { provider: 'cloud', nodeGenerationSettings: settings }
  const data = {
    imageBlobHash: 'sha256:new',
    prompt: 'A storm',
    manualReferenceImages: [{ id: 'r' }],
    generationError: 'x',
    generationTaskId: 't',
  }
  const [shown] = activate({ data }, [], version({ generationSnapshot: { generationSource, completedAt: 'done' } }))
  expect(shown).toMatchObject({
    ...{
      imageBlobHash: 'sha256:old',
      imageUrl: 'tovan://blob/sha256:old',
      imageWidth: 720,
      renderedAspectRatioId: '1:1',
      status: 'complete',
    },
    ...{ prompt: 'A lamp', cloudModelId: 'image-1', generationRunId: 'run', completedAt: 'done', cloudModelSelectionSource: 'manual' },
    restoredHistory: { incomplete: false, provider: 'cloud' },
  })
  for (const key of ['generationError', 'generationTaskId', 'manualReferenceImages']) expect(shown).not.toHaveProperty(key)
})

test('words that nothing was made with yet are there again after a look at an earlier picture', () => {
  const made = (prompt: string) => ({ provider: 'cloud', nodeGenerationSettings: captureMediaGenerationSettings({ prompt }) })
  const versions = ['old', 'new'].map((name) =>
    version({ blobHash: `sha256:${name}`, generationSnapshot: { generationSource: made(`The ${name} lamp`) } }),
  )
  const draft = { prompt: 'A storm', manualReferenceImages: [{ id: 'mine' }], promptSource: 'user' }
  const first = { imageBlobHash: 'sha256:new', generationSource: made('The new lamp'), ...draft }
  const [old] = activate({ data: first }, [], versions[0]!)
  expect(old).toMatchObject({ prompt: 'The old lamp' })
  const [again] = activate({ data: old! }, [], versions[1]!)
  expect(again).toMatchObject({ ...draft, imageBlobHash: 'sha256:new' })
  expect(again).not.toHaveProperty('unusedGenerationSettings')
})

test.each([
  ['user', 'By my own hand', 'user'],
  ['script', 'Of the storyboard', 'script'],
])(
  'a clip that was made with words of its %s has those again, though the node follows its storyboard since',
  (madeBy, prompt, promptSource) => {
    const own = { prompt: 'By my own hand', promptSource: madeBy }
    const versions = ['old', 'new'].map((name) => {
      const generationSource = { provider: 'cloud', nodeGenerationSettings: captureMediaGenerationSettings(own) }
      return version({ mediaKind: 'video', blobHash: `sha256:${name}`, generationSnapshot: { generationSource } })
    })
    const { generationSource } = versions[1]!.generationSnapshot
    const following = { videoBlobHash: 'sha256:new', generationSource, prompt: 'Of the storyboard', promptSource: 'script' }
    const [old] = activate({ type: 'video-generation', data: following }, [], versions[0]!)
    const [again] = activate({ type: 'video-generation', data: old! }, [], versions[1]!)
    expect(again).toMatchObject({ prompt, promptSource })
  },
)

test('a video shown again remembers what it was ordered with, and what continued from the one before it lets go of its last frame', () => {
  const made = { prompt: 'Rain', references: [] }
  const continuing = video('next', { continuityIncomingReference: { predecessorWindowId: 'source', sourceVideoBlobHash: 'sha256:new' } })
  const activated = version({ mediaKind: 'video', generationSnapshot: { generatedOrder: made } })
  const source = { type: 'video-generation', data: { videoBlobHash: 'sha256:new', sourceScriptWindowId: 'script', promptSource: 'script' } }
  const [shown, next] = activate(source, [continuing], activated)
  expect(shown).toMatchObject({ generatedOrder: made, videoBlobHash: 'sha256:old', productionReview: { status: 'pending' } })
  expect(next).not.toHaveProperty('continuityIncomingReference')
})

test("hands a guide board's picture to the videos of its shot", () => {
  const binding = { scriptWindowId: 'script', sourceShotId: 'shot-1', sourceShotIndex: 1 }
  const data = { targetAsset: { kind: 'motion_board' }, storyboardGuideBinding: binding }
  const linked = (id: string, fields: JsonRecord) => video(id, { sourceScriptWindowId: 'script', ...fields })
  const script = {
    characters: [],
    scenes: [],
    props: [],
    shots: [
      { id: 'shot-1', index: 1 },
      { id: 'shot-2', index: 2 },
    ],
  }
  const others = [
    linked('by id', { sourceScriptShotId: 'shot-1', sourceScriptShotIndex: 2 }),
    linked('by number', { sourceScriptShotIndex: 1 }),
    linked('other shot', { sourceScriptShotId: 'shot-2', sourceScriptShotIndex: 1 }),
    linked('lost', { sourceScriptShotId: 'shot-1', sourceScriptShotMissing: true }),
    createSampleWindow({ id: 'script', type: 'script', data: { script } }),
  ]
  const boards = activate({ data }, others, version({})).map(
    ({ referencePolicy }) => (referencePolicy as JsonRecord | undefined)?.motionBoardBlobHash,
  )
  expect(boards.slice(1, 5)).toEqual(['sha256:old', 'sha256:old', undefined, undefined])
})

const settingCases: { name: string; fields: Partial<LocalCanvasMediaVersion>; source?: JsonRecord; expected: JsonRecord }[] = [
  {
    name: 'a file that the user brought in clears all settings',
    fields: { source: 'uploaded' },
    expected: { prompt: '', cloudModelId: undefined, restoredHistory: { blobHash: 'sha256:old', incomplete: true } },
  },
  {
    name: 'an old cloud image tells its model',
    fields: {},
    source: { provider: 'cloud', model: 'image-model-7', prompt: 'A lamp' },
    expected: { generationMode: 'cloud', cloudModelId: 'image-model-7', generationModeSelectionSource: 'manual', prompt: 'A lamp' },
  },
  {
    name: 'the provider that made an image wins over the chosen one',
    fields: {},
    source: { provider: 'kie', nodeGenerationSettings: { generationMode: 'local_byok', localImageProvider: 'openai' } },
    expected: { localImageProvider: 'kie', localImageProviderSelectionSource: 'manual' },
  },
  {
    name: 'a length of zero is no choice',
    fields: { mediaKind: 'video' },
    source: { nodeGenerationSettings: { videoDurationSeconds: 0 }, durationSeconds: 8 },
    expected: { videoDurationSeconds: 0, cloudDurationSeconds: 8, videoDurationSource: undefined, autoModel: false },
  },
]
for (const { name, fields, source, expected } of settingCases) {
  test(name, () => {
    const restored = restoreMediaGenerationSettings(version({ ...fields, generationSnapshot: { generationSource: source } }))
    expect(restored).toMatchObject(expected)
  })
}

test.each<[string, Partial<LocalCanvasMediaVersion>, string | undefined]>([
  ['generated', { source: 'generated' }, undefined],
  ['enhanced', { source: 'enhanced' }, undefined],
  ['uploaded', { source: 'uploaded' }, 'external_reference'],
  ['cropped from an upload', { source: 'edited', generationSnapshot: { canvasRole: 'external_reference' } }, 'external_reference'],
])('a node that shows a file from outside is what its media is: %s', (_name, fields, canvasRole) => {
  const [shown] = activate({ data: { canvasRole: 'external_reference', imageBlobHash: 'sha256:new' } }, [], version(fields))
  expect(shown?.canvasRole).toBe(canvasRole)
})
