export { DEFAULT_KIE_VIDEO_DURATION_SECONDS } from '#schema/scripts/spreadsheet-import'

/** What a new video node asks for. */
export const DEFAULT_KIE_VIDEO_MODEL = 'bytedance/seedance-2-fast'
export const DEFAULT_KIE_VIDEO_RESOLUTION = '720p'
export const DEFAULT_KIE_VIDEO_GENERATE_AUDIO = true
