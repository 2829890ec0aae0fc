import { RotateCcw } from 'lucide-react'
import { useState } from 'react'
import { createTovanAssetUrl } from '#schema/blob-hash'
import type { ImageRect } from '#schema/generation/image-edit-layout'
import {
  createImageCropRect,
  cropCenter,
  type CropRatioId,
  IMAGE_CROP_ASPECT_RATIO_IDS,
  roundImageCropRect,
} from '#interface-rules/image-editing/crop-geometry'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { ChoiceField, OutputSize } from '../dialogs/edit-fields'
import { useEditSource } from '../dialogs/use-edit-source'
import { usePreviewSize } from '../dialogs/use-preview-size'
import { type EditDialogProps, useSaving } from '../dialogs/use-saving'
import { ImageEditingPreview, ImageEditingWorkbenchDialog, MissingPreview, PreviewImage } from '../dialogs/workbench-dialog'
import type { SaveMode } from '../edited-node'
import { commitImageCrop } from '../local-edit-commits'
import { fetchImage } from '../results/drawing'
import { findSharpestSource } from '../results/find-sharpest-source'
import { renderCrop } from '../results/render-edit-images'
import { CropBox } from './crop-box'

export function ImageCropDialog({ subject, onClose }: EditDialogProps) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const { source, failed } = useEditSource(subject.blobHash)
  const size = usePreviewSize('whole', source?.size)
  const [ratioId, setRatioId] = useState<CropRatioId>('original')
  const [changedRect, setRect] = useState<ImageRect>()
  const rect = source && (changedRect ?? createImageCropRect(source.size, ratioId))
  const saving = useSaving(commit, onClose, (mode) =>
    t(mode === 'copy' ? 'canvas.imageEditor.copySaveFailed' : 'canvas.imageEditor.saveFailed'),
  )
  const disabled = !source || saving.busyMode !== null

  function chooseRatio(next: CropRatioId) {
    setRatioId(next)
    if (rect) setRect(createImageCropRect(source.size, next, cropCenter(rect)))
  }

  async function commit(mode: SaveMode) {
    if (!rect) return
    const crop = roundImageCropRect(rect, source.size)
    const picture = await fetchImage(createTovanAssetUrl(await findSharpestSource(subject, source.size)), 'Image source')
    await commitImageCrop(editor, subject, { png: await renderCrop(picture, crop), crop, sourceSize: source.size }, mode)
  }

  return (
    <ImageEditingWorkbenchDialog
      title={t('canvas.imageEditor.actions.crop')}
      description={t('canvas.imageEditor.crop.description')}
      saveLabel={t('canvas.imageEditor.crop.save')}
      saveDisabled={!source}
      contentWidth={size.width}
      saving={saving}
    >
      <div className="grid grid-cols-[12rem_1fr_auto] items-end gap-4">
        <ChoiceField
          label={t('canvas.imageEditor.crop.aspectRatio')}
          value={ratioId}
          choices={IMAGE_CROP_ASPECT_RATIO_IDS}
          nameOf={(id) => (id === 'free' || id === 'original' ? t(`canvas.imageEditor.crop.${id}Ratio`) : id)}
          disabled={saving.busyMode !== null}
          onChange={chooseRatio}
        />
        <OutputSize size={rect} />
        <Button type="button" variant="ghost" iconLeft={<RotateCcw />} disabled={disabled} onClick={() => chooseRatio('original')}>
          {t('canvas.imageEditor.crop.reset')}
        </Button>
      </div>
      {rect ? (
        <ImageEditingPreview size={size}>
          <PreviewImage src={source.previewUrl} />
          <CropBox {...{ rect, ratioId, disabled }} image={source.size} onChange={setRect} />
        </ImageEditingPreview>
      ) : (
        <MissingPreview size={size} failed={failed} />
      )}
    </ImageEditingWorkbenchDialog>
  )
}
