import { VIDEO_ASPECT_RATIO_IDS, type VideoAspectRatioId } from './shots/shot-generation-contract'
import { type JsonRecord, readEnum } from '../record-reading'

const DEFAULT_SHOW_VIDEO_ASPECT_RATIO: VideoAspectRatioId = '16:9'

export function createShowFormat(videoAspectRatio = DEFAULT_SHOW_VIDEO_ASPECT_RATIO): JsonRecord {
  return { videoAspectRatio }
}

/** A show without a valid ratio, or an episode without a show, uses the default. */
export function readShowVideoAspectRatio(format: unknown): VideoAspectRatioId {
  return readEnum(format, VIDEO_ASPECT_RATIO_IDS, 'videoAspectRatio') ?? DEFAULT_SHOW_VIDEO_ASPECT_RATIO
}
