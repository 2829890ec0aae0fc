import { DEFAULT_VIDEO_ASPECT_RATIO_ID } from '#schema/generation/media-aspect-ratios'
import type { GenerationMode } from '#schema/generation/media-requests'
import {
  DEFAULT_KIE_VIDEO_DURATION_SECONDS,
  DEFAULT_KIE_VIDEO_GENERATE_AUDIO,
  DEFAULT_KIE_VIDEO_MODEL,
  DEFAULT_KIE_VIDEO_RESOLUTION,
} from '#schema/generation/video-models'
import type { VideoGenerationParameters } from '#schema/generation/video-parameters'
import { setFields } from '#schema/production/set-fields'

/** One choice serves every node and project. */
type DurationKey = `${GenerationMode}:${string}`

const storageKey = (key: DurationKey) => `tovan-studio:video-duration:${key}`

/** The duration that the user last chose for a model. */
export function readVideoDurationPreference(key: DurationKey): number | undefined {
  try {
    const seconds = Number(localStorage.getItem(storageKey(key)))
    return Number.isInteger(seconds) && seconds > 0 ? seconds : undefined
  } catch {
    return undefined
  }
}

export function rememberVideoDuration(key: DurationKey, seconds: number): void {
  try {
    localStorage.setItem(storageKey(key), String(seconds))
  } catch {
    // The choice still reaches its node; only the next node won't begin with it.
  }
}

type Overrides = { [Name in keyof VideoGenerationParameters]?: VideoGenerationParameters[Name] | undefined }

/** An override without a value leaves the default, so a node's data can be passed as it is. */
export function createDefaultVideoGenerationParameters(overrides: Overrides = {}): VideoGenerationParameters {
  const { videoModel = DEFAULT_KIE_VIDEO_MODEL, cloudModelId } = overrides
  return {
    autoModel: false,
    generationMode: 'local_byok',
    videoModel,
    videoResolution: DEFAULT_KIE_VIDEO_RESOLUTION,
    videoDurationSeconds: readVideoDurationPreference(`local_byok:${videoModel}`) ?? DEFAULT_KIE_VIDEO_DURATION_SECONDS,
    cloudDurationSeconds: (cloudModelId && readVideoDurationPreference(`cloud:${cloudModelId}`)) || DEFAULT_KIE_VIDEO_DURATION_SECONDS,
    generateAudio: DEFAULT_KIE_VIDEO_GENERATE_AUDIO,
    voiceMode: 'voice_reference',
    aspectRatioId: DEFAULT_VIDEO_ASPECT_RATIO_ID,
    ...setFields<Partial<VideoGenerationParameters>>(overrides),
  }
}
