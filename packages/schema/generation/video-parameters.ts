import type { VideoAspectRatioId } from '../production/shots/shot-generation-contract'
import type { VideoVoiceMode } from '../prompts/video/runtime-contract'
import type { GenerationMode } from './media-requests'

/**
 * How a video is to be made. Both modes keep their own choice, so switching loses nothing. A video node stores these
 * under the same names.
 */
export interface VideoGenerationParameters {
  /** Model, resolution and duration of the active mode are chosen by routing. */
  autoModel: boolean
  generationMode: GenerationMode
  videoModel: string
  videoResolution: string
  videoDurationSeconds: number
  cloudModelId?: string | undefined
  /** May be a super-resolution choice. */
  cloudResolution?: string | undefined
  cloudDurationSeconds: number
  generateAudio: boolean
  voiceMode: VideoVoiceMode
  aspectRatioId: VideoAspectRatioId
}

/** Only what changes. A field that is named without a value is cleared. */
export type VideoParametersPatch = Partial<VideoGenerationParameters>
