import { type ImageSize, scaleImageSize } from './image-edit-layout'

// What stands on a backdrop of one colour is erased by painting it over, without a model.

/** Red, green, blue and alpha, row by row. */
type Pixels = Uint8Array | Uint8ClampedArray

export type Rgb = readonly [number, number, number]

const MAX_PIXELS = 16_000_000
const ANALYSIS_SIDE = 768
const GRID_STEP = 1
/** How far from the mask the backdrop is looked at. */
const RING = 4
const MIN_SAMPLES = 48
const OPAQUE_ALPHA = 250

/** The size at which the backdrop is judged. None for a picture that is too large to be painted here. */
export function getEraseAnalysisSize(size: ImageSize): ImageSize | undefined {
  if (size.width * size.height > MAX_PIXELS) return undefined
  return scaleImageSize(size, Math.min(1, ANALYSIS_SIDE / Math.max(size.width, size.height)))
}

/** The colour around the mask, when it is one and opaque. */
export function findUniformEraseBackground(source: Pixels, mask: Pixels, width: number, height: number): Rgb | undefined {
  const samples = findRingOffsets(mask, width, height).map((offset) => source.subarray(offset, offset + 4))
  const shareOf = (holds: (sample: Pixels) => boolean) => samples.filter(holds).length / samples.length
  if (samples.length < MIN_SAMPLES || shareOf((sample) => sample[3]! >= OPAQUE_ALPHA) < 0.99) return undefined

  const median = (channel: number) => Uint8Array.from(samples, (sample) => sample[channel]!).toSorted()[Math.floor(samples.length / 2)]!
  const color: Rgb = [median(0), median(1), median(2)]
  const shareWithin = (tolerance: number) =>
    shareOf((sample) => color.every((value, channel) => Math.abs(sample[channel]! - value) <= tolerance))
  return shareWithin(20) >= 0.95 && shareWithin(32) >= 0.99 ? color : undefined
}

export function paintMaskedPixels(pixels: Pixels, mask: Pixels, color: Rgb): void {
  const opaque = Uint8Array.of(...color, 255)
  for (let offset = 0; offset < pixels.length; offset += 4) {
    if (isMasked(mask, offset)) pixels.set(opaque, offset)
  }
}

const isMasked = (mask: Pixels, offset: number) => mask[offset]! < 128

/** The kept pixels along the outline of the mask. */
function findRingOffsets(mask: Pixels, width: number, height: number): number[] {
  const neighbours = [-4 * RING, 4 * RING, -4 * RING * width, 4 * RING * width]
  const offsets: number[] = []
  for (let y = RING; y < height - RING; y += GRID_STEP) {
    for (let x = RING; x < width - RING; x += GRID_STEP) {
      const offset = 4 * (y * width + x)
      if (!isMasked(mask, offset) && neighbours.some((distance) => isMasked(mask, offset + distance))) offsets.push(offset)
    }
  }
  return offsets
}
