import { isOneOf, type JsonRecord } from '../record-reading'
import { getUpscaleOutputSize, type ImageSize, scaleImageSize } from './image-edit-layout'
import type { CanvasImageUpscaleGenerationSource, ImageEdit, ImageEditOperation } from './image-edits'
import type { GeneratedImageAsset } from './results'
import { LEGACY_IMAGE_UPSCALE_MODEL_ID, TOPAZ_IMAGE_MODEL_ID } from './upscale-models'

type ProviderImage = Pick<GeneratedImageAsset, 'blobHash' | 'mimeType' | 'model' | 'generationSource'>

/** The PNG that is to be made of a provider's picture, by fitting its middle into the size. */
export interface ImageEditConversion {
  size: ImageSize
  generationSource: JsonRecord
}

/** They enlarge pixel by pixel: a result of another size isn't what was ordered. */
const EXACT_UPSCALERS = [LEGACY_IMAGE_UPSCALE_MODEL_ID, 'professional']

export function createImageEditFileName(operation: ImageEditOperation, role?: 'mask' | 'input', mimeType = 'image/png'): string {
  const name = operation === 'removeBackground' ? 'remove-background' : operation
  return `${['image', name, role, Date.now()].filter(Boolean).join('-')}.${mimeType === 'image/jpeg' ? 'jpg' : 'png'}`
}

/** Can be asked before the picture is read. */
export function checkImageEditModel(edit: ImageEdit, image: ProviderImage): void {
  if (edit.operation !== 'upscale' || edit.upscaleModelId !== TOPAZ_IMAGE_MODEL_ID) return
  if (image.generationSource.modelId !== TOPAZ_IMAGE_MODEL_ID) throw invalidResult('Enhancement returned a different model than requested.')
}

/** Null when the provider's file serves as it is. Throws for an enhancement that can't be used. */
export function planImageEditConversion(edit: ImageEdit, image: ProviderImage, decoded: ImageSize): ImageEditConversion | null {
  if (edit.operation === 'upscale') return planUpscale(edit, image, decoded)
  const size = edit.operation === 'removeBackground' ? decoded : { width: edit.outputWidth, height: edit.outputHeight }
  if (image.mimeType === 'image/png' && deviation(decoded, size) === 0) return null
  return { size, generationSource: describeConvertedEdit(edit, image) }
}

export function describeConvertedEdit(
  edit: ImageEdit,
  image: ProviderImage,
  fields: JsonRecord = { outputFormatNormalized: 'png' },
): JsonRecord {
  return { ...image.generationSource, ...edit, ...fields, providerBlobHash: image.blobHash }
}

function planUpscale(edit: CanvasImageUpscaleGenerationSource, image: ProviderImage, decoded: ImageSize): ImageEditConversion | null {
  const source = { width: edit.sourceWidth, height: edit.sourceHeight }
  const isByFactor = edit.upscaleModelId === TOPAZ_IMAGE_MODEL_ID
  const size =
    isByFactor && edit.upscaleFactor ? scaleImageSize(source, edit.upscaleFactor) : getUpscaleOutputSize(source, edit.upscaleResolution)
  if (isByFactor || isOneOf(EXACT_UPSCALERS, image.model)) {
    if (deviation(decoded, size) > 1) throw invalidResult('Enhancement returned unexpected dimensions.')
    return null
  }
  if (deviation(decoded, size) === 0) return null
  const fields = { aspectRatioNormalized: true, outputWidth: size.width, outputHeight: size.height }
  return { size, generationSource: describeConvertedEdit(edit, image, fields) }
}

const deviation = (first: ImageSize, second: ImageSize) =>
  Math.max(Math.abs(first.width - second.width), Math.abs(first.height - second.height))

const invalidResult = (message: string) => new Error(`[ENHANCEMENT_RESULT_INVALID] ${message}`)
