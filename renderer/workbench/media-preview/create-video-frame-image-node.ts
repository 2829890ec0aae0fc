import type { CapturedVideoFrame } from '#bridge/local-store/media'
import type { CanvasEditor } from '../editor/canvas-editor'
import { createVideoFrameImageRequest } from '../video-frame-image'

/** Puts a frame of the video that is open large beside its node. Nothing when the node has gone meanwhile. */
export function createVideoFrameImageNode(editor: CanvasEditor, capture: CapturedVideoFrame): string | undefined {
  const { mediaPreview, t } = editor.get()
  const video = editor.documentRef.current.windows.find(({ id }) => id === mediaPreview?.windowId)
  if (!mediaPreview?.videoBlobHash || video?.type !== 'video-generation') return undefined
  const request = createVideoFrameImageRequest({
    capture,
    sourceVideoBlobHash: mediaPreview.videoBlobHash,
    sourceWindowId: video.id,
    title: `${t('canvas.frameInspector.imageNodeTitle')} ${capture.frameIndex + 1}`,
  })
  return editor.createConnectedModuleFromRequest(video, request)
}
