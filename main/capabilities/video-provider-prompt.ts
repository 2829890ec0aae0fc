import type { VideoGenerationRequest, VideoReference } from '#schema/generation/media-requests'
import { takesSoundAlone } from '#schema/generation/reference-limits'
import { DEFAULT_KIE_VIDEO_GENERATE_AUDIO } from '#schema/generation/video-models'
import { distinctVideoReferences, videoOperationInstruction } from '#schema/generation/video-operation'
import { shotGenerationContractToJson } from '#schema/production/shots/shot-generation-contract'
import { joinPresent } from '#schema/prompts/prompt-text'
import { describeUnsentReferences } from '#schema/prompts/video/unsent-references'
import { composeVideoGenerationPromptDetailed, VIDEO_PROMPT_COMPOSER_VERSION } from '#schema/prompts/video/video-prompt'
import { videoPromptContextToJson } from '#schema/prompts/video/video-prompt-context'
import { VIDEO_PROMPT_MAX_LENGTH } from '#schema/prompts/video/video-prompt-length'
import { toText } from '#schema/record-reading'
import { readProseLanguage } from '#schema/text-language'

/** Without this line the models take a reference video for one to be edited or continued. */
const VIDEOS_ARE_REFERENCES = '视频素材仅作为参考，生成新视频；本次不是原视频编辑、续写或局部修改。'

/**
 * Most models refuse a voice when no picture or video goes with it. Whoever is never seen needs none, so the prompt tells how they sound. A
 * speaker who is seen still lacks a picture.
 */
export function withoutVoicesAlone(request: VideoGenerationRequest): VideoGenerationRequest {
  const { referenceImages = [], referenceMedia = [], generateAudio, voiceMode, promptContext } = request
  const model = request.generationMode === 'cloud' ? request.cloudModelId : request.model
  const isVoice = ({ mediaKind }: VideoReference) => mediaKind === 'audio'
  const isAlone = [...referenceImages, ...referenceMedia].every(isVoice)
  if (request.resumeTaskId || !isAlone || takesSoundAlone(model ?? '')) return request
  const unseen = referenceMedia.filter(({ isOnlyHeard, isForPossibleSpeaker }) => isOnlyHeard || isForPossibleSpeaker)
  const isHeard = generateAudio !== false && voiceMode !== 'model_native'
  const heard = isHeard ? unseen.filter(({ isForPossibleSpeaker }) => !isForPossibleSpeaker) : []
  const told = describeUnsentReferences(heard, request.locale ?? readProseLanguage(request.prompt), { tellsWishes: true })
  const unsentReferences = joinPresent([promptContext?.unsentReferences, told], ' ')
  return {
    ...request,
    referenceMedia: referenceMedia.filter((reference) => !unseen.includes(reference)),
    promptContext: unsentReferences ? { ...promptContext, unsentReferences } : promptContext,
  }
}

/** The request with the prompt that the generator gets, and with a record of how that came about. */
export function withComposedPrompt(given: VideoGenerationRequest): VideoGenerationRequest {
  // All that is added on the way has one language. Agents name none.
  const request = { ...given, locale: given.locale ?? readProseLanguage(given.prompt) }
  const { videoOperation, generationContract, generateAudio = DEFAULT_KIE_VIDEO_GENERATE_AUDIO } = request
  const handWritten = toText(request.providerPromptOverride)
  const verbatim = handWritten || (videoOperation && request.prompt)
  if (verbatim && verbatim.length > VIDEO_PROMPT_MAX_LENGTH) {
    throw new Error(`Provider prompt override exceeds provider prompt limit (${VIDEO_PROMPT_MAX_LENGTH}).`)
  }
  const { prompt, truncatedMiddle } = verbatim
    ? { prompt: verbatim, truncatedMiddle: false }
    : composeVideoGenerationPromptDetailed({ ...request, context: request.promptContext, generateAudio })
  const promptContext = videoPromptContextToJson(request.promptContext)
  return {
    ...request,
    prompt,
    providerPromptOverride: handWritten || undefined,
    generateAudio,
    generationSource: {
      ...request.generationSource,
      ...(videoOperation && { videoOperation: { ...videoOperation } }),
      originalPrompt: request.prompt,
      promptComposerVersion: handWritten ? 'manual-provider-prompt-v1' : VIDEO_PROMPT_COMPOSER_VERSION,
      providerPromptMode: handWritten ? 'manual_override' : 'automatic',
      promptTruncatedMiddle: truncatedMiddle || undefined,
      ...(generationContract && { generationContract: shotGenerationContractToJson(generationContract) }),
      ...(promptContext && { promptContext }),
    },
  }
}

/** The user's own providers have no field for what to do with the reference videos: a line before the prompt tells them. */
export function withLeadLine(request: VideoGenerationRequest): VideoGenerationRequest {
  const { videoOperation, resumeTaskId } = request
  const videos = distinctVideoReferences(request.referenceMedia)
  if (videos.length === 0) return request
  const sourceIndex = videos.findIndex(({ blobHash }) => blobHash === videoOperation?.sourceBlobHash)
  const leadLine = videoOperation && !resumeTaskId ? videoOperationInstruction(videoOperation, sourceIndex) : VIDEOS_ARE_REFERENCES
  const prompt = `${leadLine}\n${request.prompt}`
  // Only what somebody wrote for the provider goes as it is: any other prompt must be told which upload is whom.
  return { ...request, prompt, providerPromptOverride: request.providerPromptOverride && prompt }
}
