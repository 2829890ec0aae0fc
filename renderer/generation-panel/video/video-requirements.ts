import type { CloudVideoModel } from '#schema/generation/cloud-account'
import { cloudVideoSupportsReferenceKind } from '#schema/generation/cloud-video-options'
import type { ReferenceMediaKind } from '#schema/generation/media-requests'
import type { MessageKey } from '../../foundation/texts/messages'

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
  const { minReferenceAssets, supportedAspectRatios: ratios } = model.limits
  const supports = (kind: ReferenceMediaKind) => cloudVideoSupportsReferenceKind(model, kind)
  if (minReferenceAssets && referenceKinds.length === 0 && !configuredWorldReferenceKinds.some(supports)) {
    return 'canvas.prompt.errors.videoReferenceRequired'
  }
  if (!referenceKinds.every(supports)) return 'canvas.prompt.errors.unsupportedVideoReferenceKind'
  return aspectRatioId && ratios.length > 0 && !ratios.includes(aspectRatioId)
    ? 'canvas.prompt.errors.unsupportedVideoAspectRatio'
    : undefined
}
