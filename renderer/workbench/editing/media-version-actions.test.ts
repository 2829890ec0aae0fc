/*
 * Checks that a node and the stored history of its media versions stay in step, both when undo or
 * redo changes the picture and when an earlier version is shown again. Each test puts a small
 * local store on the window, which the editor's code calls, and removes it afterwards.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import type { LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import { createTestEditor } from '../editor/test-editor'

test('a picture that undo brings back is the chosen one in its history again', async () => {
  // Both states are the same node and differ only in the hash of the picture.
  const show = (imageBlobHash: string) => createSampleWindow({ id: 'node', type: 'image-generation', data: { imageBlobHash } })
  let chosen = 'theirs'
  const localStore = {
    // isCurrent is worked out at each listing, so the store reflects the latest activation as a
    // real one would.
    listCanvasMediaVersions: async () => ['mine', 'theirs'].map((blobHash) => ({ id: blobHash, blobHash, isCurrent: blobHash === chosen })),
    activateCanvasMediaVersion: async ({ versionId }: { versionId: string }) => (chosen = versionId),
  }
  // Configurable, because the property couldn't be deleted again after the test otherwise.
  Object.defineProperty(window, 'tovan', { value: { localStore }, configurable: true })
  onTestFinished(() => void Reflect.deleteProperty(window, 'tovan'))
  const editor = createTestEditor({ windows: [show('mine')] })
  editor.saveDocument(
    { ...editor.documentRef.current, windows: [show('theirs')] },
    recordedCanvasHistoryCommit('node.replace-external-media'),
  )
  editor.undo()
  // The undo itself is synchronous, but the store is told later, so the test waits for it.
  await vi.waitFor(() => expect(chosen).toBe('mine'))
  editor.redo()
  await vi.waitFor(() => expect(chosen).toBe('theirs'))
})

test('a version that is shown again calls a picture that it was made with by its present name', async () => {
  // The label is the name at the time of generating. The node "p" is titled "dusk" by now, and the
  // windowId is what still connects the two.
  const promptMentionReferences = [{ id: 'image-node:p', label: 'sunset', source: 'image_node', windowId: 'p' }]
  const nodeGenerationSettings = { prompt: 'Rain at @sunset', promptMentionReferences }
  const version = {
    ...{ id: 'first', windowId: 'node', mediaKind: 'image', blobHash: 'first', source: 'generated', createdAt: '' },
    generationSnapshot: { generationSource: { nodeGenerationSettings } },
  } as unknown as LocalCanvasMediaVersion
  Object.defineProperty(window, 'tovan', {
    value: { localStore: { activateCanvasMediaVersion: async () => version } },
    configurable: true,
  })
  onTestFinished(() => void Reflect.deleteProperty(window, 'tovan'))
  const node = createSampleWindow({ id: 'node', type: 'image-generation', data: { prompt: 'Snow', imageBlobHash: 'second' } })
  const editor = createTestEditor({ windows: [node, createSampleWindow({ id: 'p', type: 'image-generation', title: 'dusk' })] })
  await editor.activateMediaVersion(version)
  expect(editor.documentRef.current.windows[0]?.data).toMatchObject({ imageBlobHash: 'first', prompt: 'Rain at @dusk' })
})
