import type { GeneratedScriptShotGenerationMode as FrameGenerationMode } from '../production/director-plan'
import type { VideoReference } from './media-requests'

type FrameReference = Pick<VideoReference, 'mediaKind' | 'referenceRole' | 'continuityBoundary'>
type MissingFrame = 'missing_first_frame' | 'missing_last_frame'
export type FrameGenerationFallbackReason = 'provider_unsupported' | 'voice_reference_unsupported' | MissingFrame

interface Frames<Reference> {
  mode: FrameGenerationMode
  /** The ones to send. */
  references: Reference[]
  firstFrame?: Reference
  lastFrame?: Reference
}

export interface VideoBoundaryFrames<Reference> extends Frames<Reference> {
  issue?: MissingFrame
}

export interface VideoFrameGenerationPlan<Reference> extends Frames<Reference> {
  requestedMode: FrameGenerationMode
  fallbackReason?: FrameGenerationFallbackReason
}

/** The frames that a video starts from and ends on, out of its continuity references. */
export function resolveVideoBoundaryFrames<Reference extends FrameReference>(
  requestedMode: FrameGenerationMode | undefined,
  references: readonly Reference[],
): VideoBoundaryFrames<Reference> {
  const mode = requestedMode ?? 'multi_reference'
  if (mode === 'multi_reference') return { mode, references: [...references] }
  const frameAt = (boundary: 'incoming' | 'outgoing') =>
    references.find(
      ({ mediaKind = 'image', referenceRole, continuityBoundary }) =>
        mediaKind === 'image' && referenceRole === 'continuity' && (continuityBoundary === boundary || continuityBoundary === 'both'),
    )
  const firstFrame = frameAt('incoming')
  if (!firstFrame) return { mode, references: [], issue: 'missing_first_frame' }
  if (mode === 'first_frame_i2v') return { mode, references: [firstFrame], firstFrame }
  const lastFrame = frameAt('outgoing')
  if (!lastFrame) return { mode, references: [], firstFrame, issue: 'missing_last_frame' }
  return { mode, references: [...new Set([firstFrame, lastFrame])], firstFrame, lastFrame }
}

/** A run that can't be made from its boundary frames is made from all its references instead. */
export function resolveVideoFrameGenerationPlan<Reference extends FrameReference>(
  mode: FrameGenerationMode | undefined,
  references: readonly Reference[],
  options: { boundaryFramesSupported: boolean; hasVoiceReferenceConflict: boolean },
): VideoFrameGenerationPlan<Reference> {
  const { issue, ...frames } = resolveVideoBoundaryFrames(mode, references)
  const requestedMode = frames.mode
  if (requestedMode === 'multi_reference') return { requestedMode, ...frames }
  const voiceConflict = options.hasVoiceReferenceConflict ? 'voice_reference_unsupported' : undefined
  const fallbackReason = options.boundaryFramesSupported ? (voiceConflict ?? issue) : 'provider_unsupported'
  return fallbackReason
    ? { requestedMode, mode: 'multi_reference', references: [...references], fallbackReason }
    : { requestedMode, ...frames }
}
