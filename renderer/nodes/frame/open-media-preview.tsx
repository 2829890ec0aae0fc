/*
 * Shows the large preview that the editor state names, and nothing while that is null. Closing
 * sets it back to null, and a captured frame is handed over with the editor to make an image node.
 */
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { CanvasNodeMediaPreview } from '../../workbench/media-preview/canvas-node-media-preview'
import { createVideoFrameImageNode } from '../../workbench/media-preview/create-video-frame-image-node'

/** The picture or film of a node that is open large. */
export function OpenMediaPreview() {
  const editor = useCanvasEditor()
  const preview = useEditorState((state) => state.mediaPreview)
  return (
    preview && (
      <CanvasNodeMediaPreview
        key={preview.windowId}
        preview={preview}
        onClosed={() => editor.set({ mediaPreview: null })}
        onFrameCaptured={(capture) => createVideoFrameImageNode(editor, capture)}
      />
    )
  )
}
