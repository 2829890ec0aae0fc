/*
 * Runs the frame-to-node step against a real test editor that holds one video node and an open
 * preview of it. The first call must add an image node and a connection; the second call, after
 * the preview points elsewhere, must give undefined.
 */
import { expect, test } from 'vitest'
import type { CapturedVideoFrame } from '#bridge/local-store/media'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { createTestEditor } from '../editor/test-editor'
import { createVideoFrameImageNode } from './create-video-frame-image-node'

test('a captured frame stands beside its video and stays connected to it', () => {
  const video = createSampleWindow({ id: 'video', type: 'video-generation', width: 569, height: 320 })
  const anchorRect = { left: 0, top: 0, width: 569, height: 320 }
  const mediaPreview = { kind: 'video', src: '', title: 'Shot 04', windowId: 'video', videoBlobHash: 'sha256:2', anchorRect } as const
  const editor = createTestEditor({ windows: [video] }, { mediaPreview })
  const metadata = { width: 640, height: 360, frameRate: 25, frameRateSource: 'stream' }
  // The index counts from 0 and the title from 1, so index 4 becomes 'Frame 5'. At 25 frames per
  // second it begins at 4 / 25 = 0.16 seconds.
  const capture = { blobHash: 'sha256:1', frameIndex: 4, captureTimeSeconds: 0.16, metadata } as CapturedVideoFrame

  const id = createVideoFrameImageNode(editor, capture)
  expect(editor.documentRef.current.windows[1]).toMatchObject({ id, type: 'image-generation', title: 'Frame 5' })
  expect(editor.documentRef.current.connections).toMatchObject([
    { fromWindowId: 'video', toWindowId: id, owner: 'video-frame-inspector', disconnectPolicy: 'owner-action' },
  ])
  // No window has this id, so the lookup finds no video node to stand beside.
  editor.set({ mediaPreview: { ...mediaPreview, windowId: 'deleted' } })
  expect(createVideoFrameImageNode(editor, capture)).toBeUndefined()
})
