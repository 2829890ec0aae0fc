/*
 * Shows the dialog in which an area of a picture is painted over, to be changed by a prompt or
 * erased by a cloud model. The strokes and the prompt live in the edit draft, and both the mask
 * editor and the prompt field write to it. On saving, the strokes become a mask, which is sent off
 * together with an upright rendering of the source.
 */
import { CLOUD_IMAGE_EDIT_MODEL_ID } from '#schema/generation/image-edits'
import { useI18n } from '../../foundation/texts/i18n'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { PromptField } from '../dialogs/edit-fields'
import { useFixedCloudModel } from '../dialogs/edit-generation-controls'
import { ModelEditDialog } from '../dialogs/model-edit-dialog'
import { useEditOffer } from '../dialogs/use-edit-offer'
import { useEditSource } from '../dialogs/use-edit-source'
import { usePreviewSize } from '../dialogs/use-preview-size'
import { type EditDialogProps, useSaving } from '../dialogs/use-saving'
import { MissingPreview } from '../dialogs/workbench-dialog'
import { useEditDraft } from '../edit-drafts'
import type { SaveMode } from '../edited-node'
import { commitMaskedEdit } from '../queued-edit-commits'
import { renderUprightInput } from '../results/render-edit-images'
import { ImageMaskEditor } from './mask-editor'
import { exportMask } from './mask-strokes'

export function ImageMaskEditDialog({ operation, subject, onClose }: EditDialogProps & { operation: 'localEdit' | 'erase' }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const { source, failed } = useEditSource(subject.blobHash)
  const size = usePreviewSize('mask', source?.size)
  const { prompt, strokes, edit: editDraft, forget } = useEditDraft(operation, subject)
  const offer = useEditOffer(subject.windowId, operation, CLOUD_IMAGE_EDIT_MODEL_ID)
  const cloudModel = useFixedCloudModel(offer, CLOUD_IMAGE_EDIT_MODEL_ID, 'maskedImageEdit')
  const saving = useSaving(commit, onClose, () => t(`canvas.imageEditor.${operation}.saveFailed`))
  const disabled = saving.busyMode !== null
  // Only the trimmed text is sent and checked for emptiness. The field keeps the raw prompt, so
  // spaces don't vanish while typing.
  const userPrompt = prompt.trim()

  async function commit(mode: SaveMode) {
    if (!source) return
    const order = { subject, sourceSize: source.size, generationMode: offer.mode, lacksKey: offer.lacksKey, mode }
    const edit = { operation, userPrompt, outputWidth: source.size.width, outputHeight: source.size.height }
    // The mask is exported at the source's full size, not the preview's, and matches the output
    // size given above. If either image fails, nothing is ordered.
    const [maskBlob, inputBlob] = await Promise.all([exportMask(strokes, source.size), renderUprightInput(source.blob)])
    await commitMaskedEdit(editor, order, edit, { maskBlob, inputBlob })
    // Reached only once the order has gone through, so a refused one keeps the strokes and the
    // prompt. In the other mode the draft isn't forgotten here.
    if (mode === 'copy') forget()
  }

  // Both operations need at least one stroke, and only localEdit needs a prompt as well. Two
  // strokes with a prompt of blanks are ready for erase but not for localEdit. Either a stroke or
  // a prompt is enough to count as held work.
  return (
    <ModelEditDialog
      {...{ operation, offer, cloudModel, saving }}
      contentWidth={size.width}
      holdsWork={strokes.length > 0 || userPrompt !== ''}
      isReady={strokes.length > 0 && (operation === 'erase' || userPrompt !== '')}
    >
      {operation === 'erase' ? (
        <p className="text-fg-secondary">{t('canvas.imageEditor.erase.hint')}</p>
      ) : (
        <PromptField operation={operation} value={prompt} disabled={disabled} onChange={(next) => editDraft({ prompt: next })} />
      )}
      {source ? (
        <ImageMaskEditor
          sourceUrl={source.previewUrl}
          sourceSize={source.size}
          previewSize={size}
          {...{ strokes, disabled }}
          onChange={(next) => editDraft({ strokes: next })}
        />
      ) : (
        <MissingPreview size={size} failed={failed} />
      )}
    </ModelEditDialog>
  )
}
