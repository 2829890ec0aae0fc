/*
 * Runs the stage workflow against a test editor and a fake asset store, and checks what reaches
 * the canvas: nodes, connections, selection and media history. The fake store answers with one
 * fixed hash and can run a callback while it stores, which lets a test change the editor between
 * the start of an output and its save. Outputs are the windows after the first one.
 */
import { expect, test } from 'vitest'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { rectsIntersect } from '#interface-rules/layout/canvas-selection'
import { createDirectorStageCameraState, createDirectorStagePreviewState } from '#schema/production/director-stage/director-stage-output'
import type { LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import { provideLocalStore } from '../library/test-bridge'
import { createDirectorStageWorkflow } from './director-stage-workflow'
import { stageSessionOf } from './stage-sessions'
import { CAMERA, createStageEditor, createTestStage } from './test-stage'

const blobHash = `sha256:${'a'.repeat(64)}`
const size = { width: 720, height: 1280, cameraId: 'camera' }
const capture = {
  ...size,
  dataUrl: 'data:image/png;base64,',
  cameraState: createDirectorStageCameraState(CAMERA),
  cameraContentVersion: CAMERA.contentVersion,
}
const stageState = createDirectorStagePreviewState(createTestStage(), 'camera')
const preview = { ...size, base64Data: '', mimeType: 'video/mp4', durationSeconds: 10, stageState, outputTitle: 'Preview' }

/**
 * The callback runs inside the store call, before its answer, when the output has begun but
 * nothing is saved yet.
 */
function setUp(whileStoring: (editor: ReturnType<typeof createStageEditor>) => unknown = () => {}) {
  const editor = createStageEditor()
  const workflow = createDirectorStageWorkflow(editor, async ({ kind, mimeType = null, fileName }) => {
    whileStoring(editor)
    return {
      blobHash,
      kind: kind!,
      mimeType,
      fileName: fileName!,
      sizeBytes: 1,
      filePath: fileName!,
      previewUrl: 'file:///a',
      createdAt: '',
    }
  })
  return { editor, workflow, outputs: () => editor.documentRef.current.windows.slice(1) }
}

test('a camera keeps one video node, connected and selected', async () => {
  const { editor, workflow, outputs } = setUp()
  await workflow.exportPreview('stage', preview)
  await workflow.exportPreview('stage', { ...preview, outputTitle: 'Again' })
  const data = {
    resultUrl: `tovan://blob/${blobHash}`,
    videoWidth: 720,
    videoResultDurationSeconds: 10,
    videoAssetFilePath: 'director-stage-Cam-1-A-preview.mp4',
  }
  // An array in toMatchObject must match in length, so the single entry also proves that the
  // second export added no node.
  expect(outputs()).toMatchObject([{ id: editor.get().selectedWindowId, title: 'Again', x: 492, y: 592, data }])
  expect(editor.documentRef.current.connections).toMatchObject([{ fromWindowId: 'stage', owner: 'director-stage' }])
})

test('a capture gets an address that the page can load, and outlasts the next edit', async () => {
  const { editor, workflow, outputs } = setUp()
  const session = stageSessionOf(editor, 'stage')
  // Reads the stage before the capture: if the later edit built on this reading, it would drop the
  // capture.
  session.host.read()
  await workflow.capture('stage', [capture])
  session.updateObject('actor', { name: 'Lin' })
  // The fake store answers with a file address, which must not end up in the node.
  expect(outputs()).toMatchObject([{ data: { imageUrl: `tovan://blob/${blobHash}` } }])
  expect(session.host.read().captures).toMatchObject([{ blobHash }])
})

test('a picture that a new capture replaces stays in the history of its node', async () => {
  const versions: string[] = []
  // Lists no versions and notes the hash of each one written, so that the order of writing can be
  // checked.
  provideLocalStore({
    listCanvasMediaVersions: async () => [],
    upsertCanvasMediaVersion: async (version) => {
      versions.push(version.blobHash)
      return { ...version, id: 'version', isCurrent: true } as LocalCanvasMediaVersion
    },
  })
  const { editor, workflow, outputs } = setUp()
  await workflow.capture('stage', [capture])
  const formerHash = `sha256:${'b'.repeat(64)}`
  // The fake store gives each capture the same hash, and equal hashes add nothing to the history.
  // Another hash on the node makes the next capture a real replacement.
  editor.updateWindowData(outputs()[0]!.id, { imageBlobHash: formerHash }, recordedCanvasHistoryCommit('node.data'))
  // The first capture had no former node to keep media from.
  expect(versions).toEqual([])
  await workflow.capture('stage', [capture])
  // The capture does not wait for the history, so the test has to poll. The replaced picture comes
  // first, then the new one.
  await expect.poll(() => versions).toEqual([formerHash, blobHash])
})

test('no output hides another', async () => {
  const { editor, workflow, outputs } = setUp()
  const session = stageSessionOf(editor, 'stage')
  session.duplicateCamera('camera')
  const stage = session.host.read()
  await workflow.capture('stage', [capture])
  // Each camera's stage state comes from the stage as it is after the duplication; the shared one
  // was made from a stage before it.
  for (const { id: cameraId } of stage.cameras) {
    await workflow.exportPreview('stage', { ...preview, cameraId, stageState: createDirectorStagePreviewState(stage, cameraId) })
  }
  // Each output intersects itself, so a count of 1 means that it touches no other. The three are
  // one picture and two videos.
  expect(outputs().map((output) => outputs().filter((other) => rectsIntersect(output, other)).length)).toEqual([1, 1, 1])
})

/**
 * Each entry changes the editor while the asset is being stored; the message is a part of the
 * expected error.
 */
const refusals: { name: string; meanwhile: Parameters<typeof setUp>[0]; message: string }[] = [
  {
    name: 'the stage is edited',
    meanwhile: (editor) => stageSessionOf(editor, 'stage').updateObject('actor', { name: 'Lin' }),
    message: 'changed during',
  },
  { name: 'the folder takes no changes', meanwhile: (editor) => (editor.refusesChanges = true), message: 'did not take' },
  { name: 'the project is left', meanwhile: (editor) => (editor.isClosed = true), message: 'did not take' },
]
for (const { name, meanwhile, message } of refusals) {
  test(`nothing counts as sent when ${name} meanwhile`, async () => {
    // Two setups, because the callback changes its editor and each action must be refused by
    // itself.
    const [image, video] = [setUp(meanwhile), setUp(meanwhile)]
    await expect(image.workflow.capture('stage', [capture])).rejects.toThrow(message)
    await expect(video.workflow.exportPreview('stage', preview)).rejects.toThrow(message)
    expect([...image.outputs(), ...video.outputs()]).toEqual([])
  })
}
