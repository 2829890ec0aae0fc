import type { CanvasDocument } from '#schema/canvas/canvas-document'
import {
  assertRequiredVideoVoiceReferences,
  assertSubmittedVideoVoiceReferences,
  findUnavailableConnectedWorldAsset,
  resolveVideoActionHandoffIssue,
  resolveVideoTimeOfDayContinuityIssue,
  type VideoGenerationReferences,
  type VideoSpeaker,
} from '#schema/canvas/generation-inputs/index'
import type { VideoPlan } from '#schema/canvas/generation-run/index'
import { chooseVideoFrames, readReferenceLimits } from '#schema/canvas/video-order/planned-order'
import { cloudVideoSupportsDuration, prepareCloudVideoReferences } from '#schema/generation/cloud-video-options'
import { assertWithinReferenceLimits } from '#schema/generation/reference-limits'
import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'

/** Why a video can't succeed, as far as that shows before its references are gathered. */
export function findVideoRefusal(editor: CanvasEditor, plan: VideoPlan): string | undefined {
  const { t } = editor.get()
  const { run, cloudModel, durationSeconds, requestedSeconds } = plan
  const lostAsset = findUnavailableConnectedWorldAsset(run.node.id, editor.documentRef.current)
  if (lostAsset) return interpolateMessage(t('canvas.prompt.errors.worldAssetUnavailable'), { name: lostAsset.title })
  if (cloudModel && !cloudVideoSupportsDuration(cloudModel, durationSeconds)) {
    return interpolateMessage(t('canvas.prompt.errors.videoDurationUnsupportedByModel'), {
      model: cloudModel.name,
      duration: durationSeconds,
    })
  }
  // The run's duration is the requested one within the limits of its model.
  if (Math.round(requestedSeconds) > durationSeconds) {
    return interpolateMessage(t('canvas.prompt.errors.videoDurationNeedsSeedance25'), { duration: requestedSeconds, cap: durationSeconds })
  }
  const lacksFrame = plan.contract?.dependency === 'sequential' && !plan.data.continuityIncomingReference
  return lacksFrame ? t('canvas.prompt.errors.sequentialVideoUnsupported') : undefined
}

/** The references that are sent, and how. Throws a text for the user when the model can't take them. */
export function planVideoFrames(
  plan: VideoPlan,
  { referenceMedia, leftOut, speakingCharacters, assembledReferences }: VideoGenerationReferences,
  t: Translate,
) {
  const { data, cloudModel } = plan
  const frames = chooseVideoFrames(plan, referenceMedia)
  if (data.videoOperation && frames.requestedMode !== 'multi_reference') throw new Error(t('videoOperation.frameConflict'))
  const speechEnabled = plan.hasNativeSpeech && plan.voiceMode === 'voice_reference'
  const voices = { speechEnabled, speakingCharacters, misorderedVoiceMessage: t('canvas.prompt.errors.misorderedCharacterVoices') }
  assertRequiredVideoVoiceReferences({
    ...voices,
    assembledReferences,
    missingVisualMessage: t('canvas.prompt.errors.missingSpeakingCharacterSheets'),
    missingVoiceMessage: t('canvas.prompt.errors.missingCharacterVoices'),
  })
  if (cloudModel && prepareCloudVideoReferences(cloudModel, frames.references).unsupported.length > 0) {
    throw new Error(t('canvas.prompt.errors.unsupportedVideoReferenceKind'))
  }
  const isHeard = ({ entityId }: VideoSpeaker) =>
    !leftOut.some(({ mediaKind, worldEntityId }) => mediaKind === 'audio' && worldEntityId === entityId)
  assertSubmittedVideoVoiceReferences({
    ...voices,
    speakingCharacters: speakingCharacters.filter(isHeard),
    references: frames.references,
  })
  assertWithinReferenceLimits(frames.references, readReferenceLimits(plan))
  return frames
}

/** For the log. None of it stops a run. */
export function warnOfWeakInputs(
  { run, data }: VideoPlan,
  { unresolvedSpeakerLabels }: VideoGenerationReferences,
  document: CanvasDocument,
): void {
  if (unresolvedSpeakerLabels.length > 0) {
    const facts = { windowId: run.node.id, runId: run.runId, unresolvedSpeakerCount: unresolvedSpeakerLabels.length }
    console.warn('[TovanStudio][canvas] incomplete speaker inference; generating', facts)
  }
  const shot = `Shot ${data.sourceScriptShotIndex ?? '?'}`
  if (resolveVideoActionHandoffIssue(data, document))
    console.warn(`${shot} ends mid-action without a last-frame handoff; generating anyway.`)
  if (resolveVideoTimeOfDayContinuityIssue(data, document))
    console.warn(`${shot} jumps time-of-day against its predecessor; generating anyway.`)
}
