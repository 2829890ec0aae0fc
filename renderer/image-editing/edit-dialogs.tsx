import { useState } from 'react'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { asNode } from '#schema/canvas/node-data'
import { importedOriginalOf } from '#schema/canvas/visible-images'
import { toText } from '#schema/record-reading'
import { useCanvasEditor, useEditorState } from '../workbench/editor/editor-context'
import { ImageCropDialog } from './crop/crop-dialog'
import { ImageUpscaleDialog } from './dialogs/image-upscale-dialog'
import { ImageOutpaintDialog } from './dialogs/outpaint-dialog'
import { ImageRemoveBackgroundDialog } from './dialogs/remove-background-dialog'
import { VideoUpscaleDialog } from './dialogs/video-upscale-dialog'
import { editDialog, type EditDialogKind } from './edit-dialog-state'
import { ImageManagementDialog } from './management/image-management-dialog'
import { ImageMaskEditDialog } from './mask/mask-edit-dialog'

/** Whichever is open. Each begins anew when it is opened. */
export function EditDialogs() {
  const opened = editDialog.useValue()
  const node = useEditorState(({ document }) => opened && document.windows.find(({ id }) => id === opened.windowId))
  return opened && node && <OpenDialog key={`${node.id}:${opened.kind}`} kind={opened.kind} node={node} />
}

function OpenDialog({ kind, node }: { kind: EditDialogKind; node: CanvasWindow }) {
  const editor = useCanvasEditor()
  const image = asNode(node, 'image-generation')
  // The dialog stays with the picture that it was opened on; saving over another one is refused.
  const [subject] = useState({
    windowId: node.id,
    blobHash: toText(image ? node.data.imageBlobHash : node.data.videoBlobHash),
    originalBlobHash: image && importedOriginalOf(node.data),
  })
  const props = { subject, onClose: () => editDialog.set(editor, null) }
  if (!image) return <VideoUpscaleDialog {...props} />
  switch (kind) {
    case 'management':
      return <ImageManagementDialog node={image} onClose={props.onClose} />
    case 'crop':
      return <ImageCropDialog {...props} />
    case 'upscale':
      return <ImageUpscaleDialog {...props} />
    case 'outpaint':
      return <ImageOutpaintDialog {...props} />
    case 'removeBackground':
      return <ImageRemoveBackgroundDialog {...props} />
    case 'localEdit':
    case 'erase':
      return <ImageMaskEditDialog operation={kind} {...props} />
  }
}
