import type { CloudVideoModel } from '#schema/generation/cloud-account'
import { cloudVideoReferenceLimitViolation, cloudVideoSupportsReferenceKind } from '#schema/generation/cloud-video-options'
import type { ReferenceMediaKind } from '#schema/generation/media-requests'
import type { MessageKey } from '../../foundation/texts/messages'

const TOO_MANY = {
  images: 'canvas.prompt.errors.tooManyReferenceImages',
  videos: 'canvas.prompt.errors.tooManyReferenceVideos',
  audios: 'canvas.prompt.errors.tooManyReferenceAudios',
} as const

interface VideoInputs {
  referenceKinds: readonly ReferenceMediaKind[]
  /** What the world will add to them. */
  configuredWorldReferenceKinds: readonly ReferenceMediaKind[]
  /** Undefined when the source of an edit decides it. */
  aspectRatioId: string | undefined
}

/** Why the model would refuse the node. */
export function cloudVideoRequirementError(model: CloudVideoModel, inputs: VideoInputs): MessageKey | undefined {
  const { referenceKinds, configuredWorldReferenceKinds, aspectRatioId } = inputs
  const { minReferenceAssets, maxReferenceAssets, supportedAspectRatios: ratios } = model.limits
  const supports = (kind: ReferenceMediaKind) => cloudVideoSupportsReferenceKind(model, kind)
  if (minReferenceAssets && referenceKinds.length === 0 && !configuredWorldReferenceKinds.some(supports)) {
    return 'canvas.prompt.errors.videoReferenceRequired'
  }
  if (referenceKinds.length > (maxReferenceAssets ?? Infinity)) return 'canvas.prompt.errors.tooManyVideoReferences'
  if (!referenceKinds.every(supports)) return 'canvas.prompt.errors.unsupportedVideoReferenceKind'
  const references = referenceKinds.map((mediaKind) => ({ mediaKind }))
  const violation = cloudVideoReferenceLimitViolation(model, references)
  if (violation && violation !== 'assets') return TOO_MANY[violation]
  return aspectRatioId && ratios.length > 0 && !ratios.includes(aspectRatioId)
    ? 'canvas.prompt.errors.unsupportedVideoAspectRatio'
    : undefined
}
