import { normalizeVideoDurationSecondsForModel, VOLCENGINE_SEEDANCE_25_MODEL } from '../generation/video-models'
import { type JsonRecord, toRecord } from '../record-reading'
import type { VideoGenerationData } from './node-data'

/** The longest that any model makes. */
export const toClipSeconds = (shotSeconds: unknown) => normalizeVideoDurationSecondsForModel(shotSeconds, VOLCENGINE_SEEDANCE_25_MODEL)

/**
 * How long a clip is ordered that is as long as its shot. Where the cloud's model couldn't make that length, a finished clip keeps the nearest
 * for as long as the shot has it.
 */
export function followShotLength({ generationSource }: JsonRecord, shotSeconds: unknown): VideoGenerationData {
  const seconds = toClipSeconds(shotSeconds)
  const made: VideoGenerationData = toRecord(toRecord(generationSource).nodeGenerationSettings)
  const cloudSeconds = made.videoDurationSeconds === seconds ? made.cloudDurationSeconds : undefined
  return { videoDurationSeconds: seconds, cloudDurationSeconds: cloudSeconds ?? seconds, videoDurationSource: 'script' }
}
