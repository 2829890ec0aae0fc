export const IMAGE_RESOLUTION_IDS = ['1K', '1.5K', '2K', '3K', '4K'] as const
export type ImageResolutionId = (typeof IMAGE_RESOLUTION_IDS)[number]
export const DEFAULT_KIE_IMAGE_RESOLUTION: ImageResolutionId = '2K'

export const VIDEO_RESOLUTION_IDS = ['480p', '720p', '1080p'] as const
export type VideoResolutionId = (typeof VIDEO_RESOLUTION_IDS)[number]
