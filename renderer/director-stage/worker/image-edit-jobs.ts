/*
 * Does the canvas work of image edits: it checks a source, input and mask before an edit, prepares
 * crops, masks and outpaint inputs, and brings a finished result to the expected size. Sizes are
 * held to one budget throughout the checking and preparing. The masks made here follow the same
 * convention that `checkMask` enforces: opaque, black where the edit applies and white elsewhere.
 * Images come in and prepared ones go out as data URLs.
 */
import type { GeneratedAssetInput } from '#bridge/local-store/files'
import type { DesktopRenderJob, DesktopRenderResult, RenderedImage } from '#bridge/render-jobs'
import { getImageOutpaintLayout, type ImageRect, type ImageSize } from '#schema/generation/image-edit-layout'
import { readImageEdit } from '#schema/generation/image-edits'
import { createDrawing, encodePng, fetchImage, sizeOf, withBitmap } from '../../image-editing/results/drawing'
import type { EditFileStore } from '../../image-editing/results/edit-files'
import { normalizeImageEditResult } from '../../image-editing/results/normalize-edit-result'
import { createOutpaintAssets, renderCrop } from '../../image-editing/results/render-edit-images'
import { blobToDataUrl } from '../../workbench/clipboard/clipboard-image'

const LONGEST_SIDE = 8192
const MOST_PIXELS = 32_000_000

/**
 * Both limits count: 8192 × 3906 is 31,997,952 pixels and passes, while 8192 × 3907 is over the
 * pixel limit although its sides are allowed.
 */
const exceedsBudget = ({ width, height }: ImageSize) => Math.max(width, height) > LONGEST_SIDE || width * height > MOST_PIXELS

export async function inspectImageEdit(job: DesktopRenderJob<'inspect_image_edit'>): Promise<DesktopRenderResult<'inspect_image_edit'>> {
  // The budget is checked before `read`, so no canvas is created for too large a mask.
  const decode = async <Result>(dataUrl: string, read: (bitmap: ImageBitmap) => Result) =>
    withBitmap(await fetchImage(dataUrl, 'Image'), (bitmap) => {
      if (exceedsBudget(bitmap)) throw new Error('Image exceeds the edit pixel budget.')
      return read(bitmap)
    })
  const source = await decode(job.source, sizeOf)
  const input = await decode(job.input, sizeOf)
  // Compared with the input and not the source, because an outpaint's input is larger than its
  // source.
  if (job.mask) await decode(job.mask, (mask) => checkMask(mask, input))
  return { kind: job.kind, sourceWidth: source.width, sourceHeight: source.height, outputWidth: input.width, outputHeight: input.height }
}

function checkMask(mask: ImageBitmap, { width, height }: ImageSize) {
  if (mask.width !== width || mask.height !== height) throw new Error('Mask and input dimensions must match.')
  const drawing = createDrawing(mask, { willReadFrequently: true })
  drawing.drawImage(mask, 0, 0)
  const { data } = drawing.getImageData(0, 0, width, height)
  let hasEditablePixel = false
  // Four bytes per pixel. Red has to be 0 or 255, green and blue equal to it, and alpha 255; a
  // grey of 128 or an alpha of 254 ends the scan with an error.
  for (let start = 0; start < data.length; start += 4) {
    const red = data[start]
    const isBinary = (red === 0 || red === 255) && data[start + 1] === red && data[start + 2] === red && data[start + 3] === 255
    if (!isBinary) throw new Error('Mask must be opaque binary black/white PNG.')
    // Black marks what may be edited. One such pixel is enough, but the scan goes on, since every
    // pixel still has to be binary.
    hasEditablePixel ||= red === 0
  }
  if (!hasEditablePixel) throw new Error('The mask contains no editable pixels.')
}

export async function normalizeImageEdit(
  job: DesktopRenderJob<'normalize_image_edit'>,
): Promise<DesktopRenderResult<'normalize_image_edit'>> {
  const edit = readImageEdit(job.source)
  if (!edit) throw new Error('Image edit metadata is incomplete.')
  // Stays null unless the normalizer stores something, which tells the sender that the asset can
  // be used as it is.
  let storedInput: GeneratedAssetInput | null = null
  // The page can store nothing. It hands what is to be stored to the sender.
  const recorder: EditFileStore = {
    // Keeps the input and answers with the job's own asset, so the normalizer can go on as if it
    // had been stored.
    async storeGeneratedAsset(input) {
      storedInput = input
      return job.asset
    },
  }
  const { width, height } = await normalizeImageEditResult(recorder, job.asset, edit)
  return { kind: job.kind, storedInput, width: width!, height: height! }
}

export async function prepareImageEdit(job: DesktopRenderJob<'prepare_image_edit'>): Promise<DesktopRenderResult<'prepare_image_edit'>> {
  const { kind, operation, regions = [], aspectRatio, alignment = 'center' } = job
  const image = await fetchImage(job.dataUrl, 'Image')
  // The bitmap is opened just to measure; the drawing functions below get the fetched image
  // itself.
  const source = withinBudget(await withBitmap(image, sizeOf))
  if (operation === 'outpaint') {
    if (!aspectRatio || aspectRatio === 'auto') throw new Error('Outpaint requires an explicit aspectRatio.')
    const layout = getImageOutpaintLayout(source, aspectRatio, alignment)
    // Checked again, because an outpaint enlarges: a source within the budget can grow past it.
    const size = withinBudget(layout.outputSize)
    const { inputBlob, maskBlob } = await createOutpaintAssets(image, layout)
    // Input and mask share one size, as `inspectImageEdit` demands.
    return { kind, ...size, outputs: { input: await toRenderedImage(inputBlob, size), mask: await toRenderedImage(maskBlob, size) } }
  }
  const [first] = regions
  // A mask takes one or more regions, a crop exactly one. Absent regions become an empty list and
  // fail here too.
  if (!first || (operation === 'crop' && regions.length > 1)) throw new Error('Provide selected rectangles (exactly one for crop).')
  if (regions.some(({ x, y, width, height }) => x + width > source.width || y + height > source.height)) {
    throw new Error('Selection extends outside the source image.')
  }
  // A crop reports the size of its region, a mask that of the whole source.
  return operation === 'crop'
    ? { kind, ...sizeOf(first), outputs: { image: await toRenderedImage(await renderCrop(image, first), first) } }
    : { kind, ...source, outputs: { mask: await toRenderedImage(await renderMask(source, regions), source) } }
}

function withinBudget(size: ImageSize): ImageSize {
  if (exceedsBudget(size)) throw new Error('Image edit exceeds the pixel budget.')
  return size
}

/**
 * White goes first, or it would cover the regions; overlapping ones simply stay black. The
 * rectangles need whole numbers: a fractional edge blends to grey, which `checkMask` refuses.
 */
function renderMask(size: ImageSize, regions: readonly ImageRect[]): Promise<Blob> {
  const drawing = createDrawing(size)
  drawing.fillStyle = 'white'
  drawing.fillRect(0, 0, size.width, size.height)
  drawing.fillStyle = 'black'
  for (const { x, y, width, height } of regions) drawing.fillRect(x, y, width, height)
  return encodePng(drawing)
}

/**
 * The size is the one the caller passes; it isn't read from the PNG.
 */
const toRenderedImage = async (png: Blob, size: ImageSize): Promise<RenderedImage> => ({
  dataUrl: await blobToDataUrl(png),
  ...sizeOf(size),
})
