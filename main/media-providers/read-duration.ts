import { normalizeVideoOperationDuration } from '#schema/generation/video-operation'
import { probeCanvasExternalMedia } from '../media'

/** Of a video that is to be edited or extended, in hundredths of a second. */
export async function readDuration(filePath: string): Promise<number> {
  const seconds = (await probeCanvasExternalMedia(filePath, 'video').catch(() => null))?.durationSeconds
  if (!seconds) throw new Error('[VIDEO_OPERATION_SOURCE_UNREADABLE] Cannot read original video duration. Replace or re-upload it.')
  return normalizeVideoOperationDuration(seconds)
}
