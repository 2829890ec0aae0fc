export const IMAGE_RESOLUTION_IDS = ['1K', '1.5K', '2K', '3K', '4K'] as const
export type ImageResolutionId = (typeof IMAGE_RESOLUTION_IDS)[number]
export const DEFAULT_KIE_IMAGE_RESOLUTION: ImageResolutionId = '2K'

export const VIDEO_RESOLUTION_IDS = ['480p', '720p', '1080p'] as const
export type VideoResolutionId = (typeof VIDEO_RESOLUTION_IDS)[number]

/** Also one that only some models offer, such as 768p or 4K. Services write them in either case. */
export function isVideoResolution(value: unknown): value is string {
  return typeof value === 'string' && /^(?:[1-9]\d{2,3}p|[1248]K)$/i.test(value)
}
