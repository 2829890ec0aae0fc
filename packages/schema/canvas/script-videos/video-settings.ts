import type { VideoGenerationData } from '../node-data'
import type { GenerationMode } from '../../generation/media-requests'
import { normalizeVideoDurationSecondsForModel, VOLCENGINE_SEEDANCE_25_MODEL } from '../../generation/video-models'

export interface ScriptVideoDurationSettings {
  videoDurationSeconds: number
  cloudDurationSeconds: number
  /** The one of the two that the mode uses. */
  generationDurationSeconds: number
}

/** Whole seconds from 4 to 30, the most that any model makes: the shot's, unless the user has set the node's by hand. */
export function resolveScriptVideoDurationSettings(
  data: VideoGenerationData | undefined,
  generationMode: GenerationMode,
  scriptDurationSeconds: unknown,
): ScriptVideoDurationSettings {
  const normalize = (value: unknown, fallback?: number) =>
    normalizeVideoDurationSecondsForModel(value, VOLCENGINE_SEEDANCE_25_MODEL, fallback)
  const scripted = normalize(scriptDurationSeconds)
  const manual = data?.videoDurationSource === 'manual' ? data : {}
  const videoDurationSeconds = normalize(manual.videoDurationSeconds, scripted)
  const cloudDurationSeconds = normalize(manual.cloudDurationSeconds, scripted)
  const generationDurationSeconds = generationMode === 'cloud' ? cloudDurationSeconds : videoDurationSeconds
  return { videoDurationSeconds, cloudDurationSeconds, generationDurationSeconds }
}

/** Those of a finished video. Where its cloud model can't make the shot's length, the nearest one stays for as long as the shot has that length. */
export function resolveFinishedVideoDurations(
  data: VideoGenerationData,
  scriptDurationSeconds: unknown,
): Pick<ScriptVideoDurationSettings, 'videoDurationSeconds' | 'cloudDurationSeconds'> {
  const { videoDurationSeconds, cloudDurationSeconds } = resolveScriptVideoDurationSettings(data, 'cloud', scriptDurationSeconds)
  // A run in the cloud fits only its own length to the model.
  const isSameShot = data.videoDurationSeconds === videoDurationSeconds
  return { videoDurationSeconds, cloudDurationSeconds: (isSameShot ? data.cloudDurationSeconds : undefined) ?? cloudDurationSeconds }
}
