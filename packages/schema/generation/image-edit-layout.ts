import { getMediaAspectRatioValue, IMAGE_ASPECT_RATIO_IDS } from './media-aspect-ratios'

export interface ImageSize {
  width: number
  height: number
}

export interface ImagePoint {
  x: number
  y: number
}

export interface ImageRect extends ImagePoint, ImageSize {}

export const upscaleResolutions = ['2K', '4K'] as const
export type UpscaleResolution = (typeof upscaleResolutions)[number]

/** Where the new area goes: "start" is left or above. */
export const OUTPAINT_ALIGNMENTS = ['start', 'center', 'end'] as const
export type OutpaintAlignment = (typeof OUTPAINT_ALIGNMENTS)[number]

export interface ImageOutpaintLayout {
  outputSize: ImageSize
  sourceOffset: ImagePoint
}

export const outpaintAspectRatios = IMAGE_ASPECT_RATIO_IDS.filter((id) => id !== 'auto')

const SAME_RATIO_TOLERANCE = 0.01
const GROWTH_ON_ALL_SIDES = 1.25

/** In whole pixels, and never less than one. */
export function scaleImageSize({ width, height }: ImageSize, scale: number): ImageSize {
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) }
}

const UPSCALED_LONG_EDGE = { '2K': 2048, '4K': 4096 } satisfies Record<UpscaleResolution, number>

export function getUpscaleOutputSize(source: ImageSize, resolution: UpscaleResolution): ImageSize {
  return scaleImageSize(source, UPSCALED_LONG_EDGE[resolution] / Math.max(source.width, source.height))
}

/** Any other upscale would be paid for, and shrink the picture or leave its size. */
export function getEnlargingResolutions({ width, height }: ImageSize): UpscaleResolution[] {
  return upscaleResolutions.filter((resolution) => UPSCALED_LONG_EDGE[resolution] > Math.max(width, height))
}

export function hasMatchingImageAspectRatio({ width, height }: ImageSize, ratioId: string): boolean {
  return Math.abs(ratioOf(ratioId) - width / height) < SAME_RATIO_TOLERANCE
}

/** A wide or tall picture gets more so, unless it is very much so already. */
export function getDefaultOutpaintRatio({ width, height }: ImageSize): (typeof outpaintAspectRatios)[number] {
  const ratio = width / height
  if (ratio > 1.05 && ratio < 2) return '21:9'
  if (ratio >= 0.95) return '16:9'
  return ratio > 0.48 ? '9:21' : '9:16'
}

export function getImageOutpaintLayout(source: ImageSize, ratioId: string, alignment: OutpaintAlignment): ImageOutpaintLayout {
  const outputSize = growToRatio(source, ratioId)
  const offset = (extra: number) => ({ start: extra, center: Math.round(extra / 2), end: 0 })[alignment]
  return { outputSize, sourceOffset: { x: offset(outputSize.width - source.width), y: offset(outputSize.height - source.height) } }
}

/** The middle of a picture, as large as it can be in the shape of the target. */
export function getCenterFitBand({ width, height }: ImageSize, target: ImageSize): ImageRect {
  const ratio = target.width / target.height
  const band = width / height > ratio ? { width: height * ratio, height } : { width, height: width / ratio }
  return { ...band, x: (width - band.width) / 2, y: (height - band.height) / 2 }
}

const ratioOf = (ratioId: string) => getMediaAspectRatioValue(ratioId, '16:9')

function growToRatio(source: ImageSize, ratioId: string): ImageSize {
  const { width, height } = source
  const ratio = ratioOf(ratioId)
  const grow = (side: number, wanted: number) => Math.max(side + 1, Math.round(wanted))
  if (hasMatchingImageAspectRatio(source, ratioId)) {
    return { width: grow(width, height * GROWTH_ON_ALL_SIDES * ratio), height: grow(height, height * GROWTH_ON_ALL_SIDES) }
  }
  return ratio > width / height ? { width: grow(width, height * ratio), height } : { width, height: grow(height, width / ratio) }
}
