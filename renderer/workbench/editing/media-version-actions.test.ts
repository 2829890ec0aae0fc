import { expect, onTestFinished, test, vi } from 'vitest'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { createTestEditor } from '../editor/test-editor'

test('a picture that undo brings back is the chosen one in its history again', async () => {
  const show = (imageBlobHash: string) => createSampleWindow({ id: 'node', type: 'image-generation', data: { imageBlobHash } })
  let chosen = 'theirs'
  const localStore = {
    listCanvasMediaVersions: async () => ['mine', 'theirs'].map((blobHash) => ({ id: blobHash, blobHash, isCurrent: blobHash === chosen })),
    activateCanvasMediaVersion: async ({ versionId }: { versionId: string }) => (chosen = versionId),
  }
  Object.defineProperty(window, 'tovan', { value: { localStore }, configurable: true })
  onTestFinished(() => void Reflect.deleteProperty(window, 'tovan'))
  const editor = createTestEditor({ windows: [show('mine')] })
  editor.saveDocument(
    { ...editor.documentRef.current, windows: [show('theirs')] },
    recordedCanvasHistoryCommit('node.replace-external-media'),
  )
  editor.undo()
  await vi.waitFor(() => expect(chosen).toBe('mine'))
  editor.redo()
  await vi.waitFor(() => expect(chosen).toBe('theirs'))
})
