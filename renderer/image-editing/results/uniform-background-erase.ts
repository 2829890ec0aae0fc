import { createTovanAssetUrl } from '#schema/blob-hash'
import type { ImageSize } from '#schema/generation/image-edit-layout'
import type { CanvasImageGeneratedEditGenerationSource } from '#schema/generation/image-edits'
import { findUniformEraseBackground, getEraseAnalysisSize, paintMaskedPixels } from '#schema/generation/uniform-erase'
import { createDrawing, type Drawing, fetchImage, withBitmap } from './drawing'

/** No more than this is held as raw pixels at a time. */
const BAND_ROWS = 128

/** The erased picture, where the backdrop is of one colour. Otherwise, and after any failure, a model has to do it. */
export async function tryUniformBackgroundErase(edit: CanvasImageGeneratedEditGenerationSource): Promise<Drawing | undefined> {
  const size = { width: edit.outputWidth, height: edit.outputHeight }
  const analysisSize = getEraseAnalysisSize(size)
  if (!analysisSize) return undefined
  try {
    const load = (blobHash: string) => fetchImage(createTovanAssetUrl(blobHash), 'Image source')
    const [sourceFile, maskFile] = await Promise.all([load(edit.inputBlobHash), load(edit.maskBlobHash)])
    return await withBitmap(sourceFile, (source) => withBitmap(maskFile, (mask) => erase(source, mask, size, analysisSize)))
  } catch (error) {
    console.warn('[TovanStudio][canvas] uniform background erase unavailable', error)
    return undefined
  }
}

function erase(source: ImageBitmap, mask: ImageBitmap, size: ImageSize, analysisSize: ImageSize): Drawing | undefined {
  if ([source, mask].some(({ width, height }) => width !== size.width || height !== size.height)) return undefined
  const { width, height } = analysisSize
  const analyse = (bitmap: ImageBitmap) => draw(bitmap, analysisSize, bitmap === source).getImageData(0, 0, width, height).data
  const color = findUniformEraseBackground(analyse(source), analyse(mask), width, height)
  if (!color) return undefined

  const [output, fullMask] = [draw(source, size, false), draw(mask, size, false)]
  for (let top = 0; top < size.height; top += BAND_ROWS) {
    const readBand = (drawing: Drawing) => drawing.getImageData(0, top, size.width, Math.min(BAND_ROWS, size.height - top))
    const band = readBand(output)
    paintMaskedPixels(band.data, readBand(fullMask).data, color)
    output.putImageData(band, 0, top)
  }
  return output
}

function draw(bitmap: ImageBitmap, size: ImageSize, isSmooth: boolean): Drawing {
  const drawing = createDrawing(size, { willReadFrequently: true })
  drawing.imageSmoothingEnabled = isSmooth
  drawing.drawImage(bitmap, 0, 0, size.width, size.height)
  return drawing
}
