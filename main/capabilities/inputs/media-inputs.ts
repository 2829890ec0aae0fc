import { IMAGE_ASPECT_RATIO_IDS } from '#schema/generation/media-aspect-ratios'
import {
  type ImageGenerationRequest,
  LOCAL_IMAGE_PROVIDERS,
  VIDEO_PROMPT_SHAPES,
  VIDEO_PROVIDERS,
  type VideoGenerationRequest,
} from '#schema/generation/media-requests'
import { IMAGE_RESOLUTION_IDS, isVideoResolution } from '#schema/generation/resolutions'
import { isVideoModelId } from '#schema/generation/video-models'
import { parseVideoOperation } from '#schema/generation/video-operation'
import { GENERATED_SCRIPT_SHOT_GENERATION_MODES } from '#schema/production/director-plan'
import { IMAGE_STYLE_CONTRACT_VERSION, type ImageStyleContract } from '#schema/prompts/images/image-style-contract'
import { WORLD_ASSET_KINDS } from '#schema/records/world'
import { optionalBoolean, optionalOneOf, optionalStringArray, requireOneOf, requireRecord, requireString } from '../../store'
import {
  generationRunFields,
  optional,
  optionalChoice,
  optionalList,
  optionalRecord,
  optionalText,
  pricedRequestFields,
} from './field-readers'
import { optionalImageReferences, optionalVideoReferences, requireReferenceRole } from './reference-inputs'
import { shotFields } from './shot-inputs'

export function generateImageInput(value: unknown): ImageGenerationRequest {
  const input = requireRecord(value, 'Generate image input')
  return {
    prompt: requireString(input.prompt, 'Image prompt'),
    ...pricedRequestFields(input),
    resolution: optionalChoice(IMAGE_RESOLUTION_IDS, input.resolution, 'Image resolution'),
    aspectRatio: optionalChoice(IMAGE_ASPECT_RATIO_IDS, input.aspectRatio, 'Image aspect ratio'),
    cloudModelId: optionalText(input.cloudModelId, 'Cloud image model id'),
    localProvider: optionalChoice(LOCAL_IMAGE_PROVIDERS, input.localProvider, 'Local image provider'),
    ...generationRunFields(input),
    resumeTaskId: optionalText(input.resumeTaskId, 'Resume task id'),
    targetKind: optionalText(input.targetKind, 'Target kind'),
    referenceImages: optionalImageReferences(input.referenceImages),
    styleContract: optional(input.styleContract, imageStyleContract),
    generationSource: optionalRecord(input.generationSource, 'Generation source'),
  }
}

export function generateVideoInput(value: unknown): VideoGenerationRequest {
  const input = requireRecord(value, 'Generate video input')
  return {
    prompt: requireString(input.prompt, 'Video prompt'),
    ...pricedRequestFields(input),
    providerPromptOverride: optionalText(input.providerPromptOverride, 'Provider prompt override'),
    model: optional(input.model, videoModel),
    cloudModelId: optionalText(input.cloudModelId, 'Cloud video model id'),
    resolution: optional(input.resolution, videoResolution),
    cloudResolution: optionalText(input.cloudResolution, 'Cloud video resolution'),
    frameGenerationMode: optionalChoice(GENERATED_SCRIPT_SHOT_GENERATION_MODES, input.frameGenerationMode, 'Frame generation mode'),
    videoOperation: parseVideoOperation(input.videoOperation),
    ...shotFields(input),
    voiceMode: optionalChoice(['voice_reference', 'model_native'], input.voiceMode, 'Voice mode'),
    ...generationRunFields(input),
    cloudRecoveryOnly: optionalBoolean(input.cloudRecoveryOnly, 'Cloud recovery only'),
    resumeTaskId: optionalText(input.resumeTaskId, 'Resume task id'),
    resumeProvider: optionalOneOf(
      VIDEO_PROVIDERS,
      input.resumeProvider,
      'Resume provider must be kie, openrouter, runway, volcengine, or cloud.',
    ),
    referenceImages: optionalVideoReferences(input.referenceImages),
    referenceMedia: optionalVideoReferences(input.referenceMedia),
    isToldInFirstPerson: optionalBoolean(input.isToldInFirstPerson, 'Told in first person'),
    promptShape: optionalChoice(VIDEO_PROMPT_SHAPES, input.promptShape, 'Prompt shape'),
    generationSource: optionalRecord(input.generationSource, 'Generation source'),
  }
}

function videoModel(value: unknown): string {
  if (!isVideoModelId(value)) throw new Error('Video model must be a model id.')
  return value
}

function videoResolution(value: unknown): string {
  if (!isVideoResolution(value)) throw new Error('Video resolution must be like 720p or 4K.')
  return value
}

function imageStyleContract(value: unknown): ImageStyleContract {
  const contract = requireRecord(value, 'Image style contract')
  return {
    version: requireOneOf([IMAGE_STYLE_CONTRACT_VERSION], contract.version, 'Image style contract version is invalid.'),
    selectionMode: requireOneOf(['inherit_world', 'asset_override'], contract.selectionMode, 'Image style selection mode is invalid.'),
    assetKind: requireOneOf(WORLD_ASSET_KINDS, contract.assetKind, 'Image style contract asset kind is invalid.'),
    ...(contract.locale !== undefined && {
      locale: requireOneOf(['zh', 'en'] as const, contract.locale, 'Image style contract locale is invalid.'),
    }),
    profileId: requireString(contract.profileId, 'Image style profile id'),
    presetId: optionalText(contract.presetId, 'Image style preset id'),
    subjectPrompt: requireString(contract.subjectPrompt, 'Image style subject prompt'),
    stylePrompt: requireString(contract.stylePrompt, 'Image style prompt'),
    styleNegativePrompt: optionalText(contract.styleNegativePrompt, 'Image style negative prompt'),
    styleReferenceBlobHashes: optionalStringArray(contract.styleReferenceBlobHashes, 'Image style reference blob hashes'),
    precomposedReferenceRoles: optionalList(
      contract.precomposedReferenceRoles,
      'Image style precomposed reference roles',
      requireReferenceRole,
    ),
    definitionFingerprint: requireString(contract.definitionFingerprint, 'Image style definition fingerprint'),
  }
}
