/*
 * Translates a video request and the user's settings into the task that Runway's SDK sends.
 * readRunwayValues comes first and settles prompt, model, resolution, ratio, duration and sound;
 * buildRunwayTask then joins these with the final prompt text and the references that already have
 * a uri. Nothing here touches the network, so a bad prompt or model is refused before anything is
 * uploaded if the values are read first.
 */
import type { TextToVideoCreateParams } from '@runwayml/sdk/resources/text-to-video'
import { toClosestVideoAspectRatioId } from '#schema/generation/media-aspect-ratios'
import type { VideoGenerationRequest } from '#schema/generation/media-requests'
import { OWN_KEY_PROVIDERS } from '#schema/generation/own-key-providers'
import type { VideoProviderConfig } from '#schema/generation/provider-configs'
import { DEFAULT_KIE_VIDEO_GENERATE_AUDIO, normalizeVideoDurationSeconds } from '#schema/generation/video-models'
import { MediaProviderError } from '../provider-errors'
import { type KindedReference, ofKind } from '../references/reference-media'
import { normalizeVideoResolution, requirePrompt } from '../request-values'

export class RunwayVideoProviderError extends MediaProviderError {
  override name = 'RunwayVideoProviderError'
}

/**
 * Derived from the function, so that a field added there reaches buildRunwayTask without a second
 * declaration.
 */
export type RunwayValues = ReturnType<typeof readRunwayValues>

/**
 * Width and height in pixels, by aspect ratio and then resolution. They are looked up because they
 * can't be computed from the names: 864:496 is only roughly 16:9. The literal types let the
 * compiler check them against what the client accepts.
 */
const RATIOS = {
  '21:9': { '480p': '992:432', '720p': '1470:630', '1080p': '2206:946' },
  '16:9': { '480p': '864:496', '720p': '1280:720', '1080p': '1920:1080' },
  '4:3': { '480p': '752:560', '720p': '1112:834', '1080p': '1664:1248' },
  '1:1': { '480p': '640:640', '720p': '960:960', '1080p': '1440:1440' },
  '3:4': { '480p': '560:752', '720p': '834:1112', '1080p': '1248:1664' },
  '9:16': { '480p': '496:864', '720p': '720:1280', '1080p': '1080:1920' },
} as const

export function readRunwayValues(request: VideoGenerationRequest, config: VideoProviderConfig) {
  const prompt = requirePrompt(RunwayVideoProviderError, 'Video', request.prompt)
  // The request's own resolution wins over the configured one, and an unknown value becomes 720p.
  const requestedResolution = normalizeVideoResolution(request.resolution ?? config.videoResolution)
  const aspectRatio = toClosestVideoAspectRatioId(request.aspectRatio)
  // Both resolutions are kept, as the one that chooseFormat settles on can be lower than the one
  // requested.
  return {
    prompt,
    requestedResolution,
    aspectRatio,
    ...chooseFormat(config.videoModel.trim() || OWN_KEY_PROVIDERS.runway.defaults.videoModel, requestedResolution, aspectRatio),
    durationSeconds: normalizeVideoDurationSeconds(request.durationSeconds),
    generateAudio: request.generateAudio ?? DEFAULT_KIE_VIDEO_GENERATE_AUDIO,
  }
}

/** Only the full model makes 1080p. */
function chooseFormat(model: string, requested: '480p' | '720p' | '1080p', aspectRatio: keyof typeof RATIOS) {
  if (model === 'seedance2') return { model, resolution: requested, providerRatio: RATIOS[aspectRatio][requested] } as const
  if (model !== 'seedance2_fast' && model !== 'seedance2_mini')
    throw new RunwayVideoProviderError(`Unsupported Runway video model: ${model}.`, { code: 'GENERATION_MODEL_UNSUPPORTED' })
  // With seedance2_fast, 1080p at 16:9 becomes 720p with the ratio 1280:720, while
  // requestedResolution still says 1080p.
  const resolution = requested === '1080p' ? '720p' : requested
  return { model, resolution, providerRatio: RATIOS[aspectRatio][resolution] } as const
}

export function buildRunwayTask(
  values: RunwayValues,
  promptText: string,
  references: readonly (KindedReference & { uri: string })[],
): TextToVideoCreateParams {
  // The prompt text is a parameter of its own, and values.prompt is not read here, so a caller has
  // to pass the text that is to be sent. References are sorted by kind into three lists.
  const fields = {
    promptText,
    duration: values.durationSeconds,
    audio: values.generateAudio,
    references: ofKind(references, 'image').map(({ uri }) => ({ uri })),
    referenceVideos: ofKind(references, 'video').map(({ uri }) => ({ type: 'video' as const, uri })),
    referenceAudio: ofKind(references, 'audio').map(({ uri }) => ({ type: 'audio' as const, uri })),
  }
  // Alike, but each with the ratios that the client allows for its models.
  if (values.model === 'seedance2') return { model: values.model, ratio: values.providerRatio, ...fields }
  return { model: values.model, ratio: values.providerRatio, ...fields }
}
