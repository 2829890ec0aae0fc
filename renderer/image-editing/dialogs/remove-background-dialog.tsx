import { CLOUD_IMAGE_REMOVE_BACKGROUND_MODEL_ID } from '#schema/generation/image-edits'
import { useI18n } from '../../foundation/texts/i18n'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import type { SaveMode } from '../edited-node'
import { commitWholeImageEdit } from '../queued-edit-commits'
import { useFixedCloudModel } from './edit-generation-controls'
import { ModelEditDialog } from './model-edit-dialog'
import { useEditOffer } from './use-edit-offer'
import { useEditSource } from './use-edit-source'
import { usePreviewSize } from './use-preview-size'
import { type EditDialogProps, useSaving } from './use-saving'
import { ImageEditingPreview, MissingPreview, PreviewImage } from './workbench-dialog'

const operation = 'removeBackground'

export function ImageRemoveBackgroundDialog({ subject, onClose }: EditDialogProps) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const { source, failed } = useEditSource(subject.blobHash)
  const size = usePreviewSize(operation, source?.size)
  const offer = useEditOffer(subject.windowId, operation, CLOUD_IMAGE_REMOVE_BACKGROUND_MODEL_ID)
  const cloudModel = useFixedCloudModel(offer, CLOUD_IMAGE_REMOVE_BACKGROUND_MODEL_ID, operation)
  const saving = useSaving(commit, onClose, () => t('canvas.imageEditor.removeBackground.saveFailed'))

  async function commit(mode: SaveMode) {
    if (!source) return
    const order = { subject, sourceSize: source.size, generationMode: offer.mode, mode }
    await commitWholeImageEdit(editor, order, { operation }, source.blob)
  }

  return (
    <ModelEditDialog {...{ operation, offer, cloudModel, saving }} contentWidth={size.width} isReady={source !== undefined}>
      <p className="text-fg-secondary">{t('canvas.imageEditor.removeBackground.description')}</p>
      {source ? (
        <ImageEditingPreview size={size}>
          <PreviewImage src={source.previewUrl} />
        </ImageEditingPreview>
      ) : (
        <MissingPreview size={size} failed={failed} />
      )}
    </ModelEditDialog>
  )
}
