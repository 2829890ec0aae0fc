import { useState } from 'react'
import {
  getDefaultOutpaintRatio,
  getImageOutpaintLayout,
  hasMatchingImageAspectRatio,
  OUTPAINT_ALIGNMENTS,
  type OutpaintAlignment,
  outpaintAspectRatios,
} from '#schema/generation/image-edit-layout'
import { CLOUD_IMAGE_EDIT_MODEL_ID } from '#schema/generation/image-edits'
import { useI18n } from '../../foundation/texts/i18n'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { useEditDraft } from '../edit-drafts'
import type { SaveMode } from '../edited-node'
import { commitMaskedEdit } from '../queued-edit-commits'
import { createOutpaintAssets } from '../results/render-edit-images'
import { ChoiceField, OutputSize, PromptField } from './edit-fields'
import { useFixedCloudModel } from './edit-generation-controls'
import { ModelEditDialog } from './model-edit-dialog'
import { placeInPercent } from './place-in-percent'
import { useEditOffer } from './use-edit-offer'
import { useEditSource } from './use-edit-source'
import { usePreviewSize } from './use-preview-size'
import { type EditDialogProps, useSaving } from './use-saving'
import { ImageEditingPreview, MissingPreview, PreviewImage } from './workbench-dialog'

const SIDEWAYS = { start: 'left', center: 'both', end: 'right' } as const
const UPRIGHT = { start: 'up', center: 'both', end: 'down' } as const

export function ImageOutpaintDialog({ subject, onClose }: EditDialogProps) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const { source, failed } = useEditSource(subject.blobHash)
  const [chosenRatio, setRatio] = useState<string>()
  const [alignment, setAlignment] = useState<OutpaintAlignment>('center')
  const { prompt, edit: editDraft, forget } = useEditDraft('outpaint', subject)
  const ratio = chosenRatio ?? (source ? getDefaultOutpaintRatio(source.size) : '16:9')
  const layout = source && getImageOutpaintLayout(source.size, ratio, alignment)
  const size = usePreviewSize('outpaint', layout?.outputSize)
  const offer = useEditOffer(subject.windowId, 'outpaint', CLOUD_IMAGE_EDIT_MODEL_ID)
  const cloudModel = useFixedCloudModel(offer, CLOUD_IMAGE_EDIT_MODEL_ID, 'maskedImageEdit')
  const saving = useSaving(commit, onClose, () => t('canvas.imageEditor.outpaint.saveFailed'))
  const isBusy = saving.busyMode !== null
  const directions = layout && layout.outputSize.width === source.size.width ? UPRIGHT : SIDEWAYS

  async function commit(mode: SaveMode) {
    if (!layout) return
    const { outputSize, sourceOffset } = layout
    const edit = {
      operation: 'outpaint',
      outputWidth: outputSize.width,
      outputHeight: outputSize.height,
      userPrompt: prompt.trim(),
      targetAspectRatio: ratio,
      expansionAlignment: alignment,
      sourceOffsetX: sourceOffset.x,
      sourceOffsetY: sourceOffset.y,
    } as const
    const order = { subject, sourceSize: source.size, generationMode: offer.mode, mode }
    await commitMaskedEdit(editor, order, edit, await createOutpaintAssets(source.blob, layout))
    if (mode === 'copy') forget()
  }

  return (
    <ModelEditDialog
      operation="outpaint"
      {...{ offer, cloudModel, saving }}
      contentWidth={size.width}
      isReady={layout !== undefined}
      holdsWork={prompt.trim() !== ''}
    >
      <div className="grid grid-cols-3 gap-4">
        <ChoiceField<string>
          label={t('canvas.imageEditor.crop.aspectRatio')}
          value={ratio}
          choices={outpaintAspectRatios.filter((id) => !source || !hasMatchingImageAspectRatio(source.size, id))}
          disabled={!source || isBusy}
          onChange={setRatio}
        />
        <ChoiceField
          label={t('canvas.imageEditor.outpaint.direction')}
          value={alignment}
          choices={OUTPAINT_ALIGNMENTS}
          nameOf={(choice) => t(`canvas.imageEditor.outpaint.directions.${directions[choice]}`)}
          disabled={!source || isBusy}
          onChange={setAlignment}
        />
        <OutputSize size={layout?.outputSize} />
      </div>
      <PromptField operation="outpaint" value={prompt} disabled={isBusy} onChange={(next) => editDraft({ prompt: next })} />
      {layout ? (
        <ImageEditingPreview size={size} className="outline outline-border-control outline-dashed">
          <PreviewImage
            src={source.previewUrl}
            className=""
            style={placeInPercent({ ...layout.sourceOffset, ...source.size }, layout.outputSize)}
          />
        </ImageEditingPreview>
      ) : (
        <MissingPreview size={size} failed={failed} />
      )}
    </ModelEditDialog>
  )
}
