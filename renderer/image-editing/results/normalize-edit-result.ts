import { createTovanAssetUrl } from '#schema/blob-hash'
import { getCenterFitBand, type ImageSize } from '#schema/generation/image-edit-layout'
import {
  checkImageEditModel,
  createImageEditFileName,
  describeConvertedEdit,
  type ImageEditConversion,
  planImageEditConversion,
} from '#schema/generation/image-edit-results'
import type { ImageEdit } from '#schema/generation/image-edits'
import type { GeneratedImageAsset } from '#schema/generation/results'
import { createDrawing, type Drawing, encodePng, fetchImage, sizeOf, withBitmap } from './drawing'
import { type EditFileStore, storeEditFile } from './edit-files'
import { tryUniformBackgroundErase } from './uniform-background-erase'

/** What a model made of an edit, in the wanted size and format. A file that is both already isn't touched. */
export async function normalizeImageEditResult(store: EditFileStore, image: GeneratedImageAsset, edit: ImageEdit) {
  async function replaceWith(drawing: Drawing, { size, generationSource }: ImageEditConversion): Promise<GeneratedImageAsset> {
    const fileName = createImageEditFileName(edit.operation)
    const stored = await storeEditFile(store, { image: await encodePng(drawing), size, fileName, generationSource })
    return { ...image, ...stored, ...size, imageUrl: createTovanAssetUrl(stored.blobHash), generationSource }
  }

  checkImageEditModel(edit, image)
  const file = await fetchImage(image.imageUrl, edit.operation === 'upscale' ? 'Upscaled image' : 'Edited image')
  return withBitmap(file, async (bitmap): Promise<GeneratedImageAsset> => {
    const erased = edit.operation === 'erase' && (await tryUniformBackgroundErase(edit))
    if (erased) {
      const generationSource = { ...describeConvertedEdit(edit, image), uniformBackgroundErase: true }
      return replaceWith(erased, { size: sizeOf(erased.canvas), generationSource })
    }
    const conversion = planImageEditConversion(edit, image, sizeOf(bitmap))
    return conversion ? replaceWith(fitCenter(bitmap, conversion.size), conversion) : { ...image, ...sizeOf(bitmap) }
  })
}

function fitCenter(bitmap: ImageBitmap, size: ImageSize): Drawing {
  const { x, y, width, height } = getCenterFitBand(bitmap, size)
  const drawing = createDrawing(size)
  drawing.drawImage(bitmap, x, y, width, height, 0, 0, size.width, size.height)
  return drawing
}
