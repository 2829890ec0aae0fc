/*
 * Turns the stored state of an image generation into words for the interface. One function gives a
 * single sentence for the current status; another gives a notice for a picture already on show.
 * The notice looks first for a save that is running or pending, then for a recovery phase, then
 * for a failure, and the first that applies wins. A failure borrows its summary from the status
 * sentence, so both places word it alike.
 */
import {
  getTaskRecoveryPhase,
  hasPendingAssetMaterialization,
  isAssetMaterializationRetry,
  isOrderedElsewhere,
} from '#schema/canvas/generation-state/index'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { isOneOf } from '#schema/record-reading'
import { localizeGenerationError } from '../../foundation/errors'
import type { Translate } from '../../foundation/texts/i18n'
import type { CardNoticeProps } from '../../library/collections/card-notice'

/**
 * Each name is also the last part of a text key under canvas.nodeCards.imageStatus, so a stage
 * added here needs a text of the same name.
 */
const NAMED_STAGES = [
  'uploading_references',
  'submitting',
  'submitted',
  'polling',
  'waiting_for_capacity',
  'waiting_for_service',
  'downloading',
  'storing',
] as const

/** Empty when there is nothing to say. */
export function getImageStatusMessage(data: ImageGenerationData, t: Translate): string {
  const { status, generationError, generationErrorCode, assetStoreError, generationStage: stage } = data
  // An error text counts under any status, but a code alone counts only once the run has failed.
  if (generationError || (status === 'failed' && generationErrorCode))
    return localizeGenerationError(generationError, generationErrorCode, t)
  if (assetStoreError) {
    // With status 'complete', an imageBlobHash and a store error of 'locked', the picture exists
    // and only its saving is open, so the pending text replaces the error.
    const isOnlyUnsaved = status !== 'failed' && (data.imageBlobHash || data.imageUrl)
    return isOnlyUnsaved ? t('canvas.nodeCards.imageStatus.assetSavePending') : localizeGenerationError(assetStoreError, undefined, t)
  }
  if (status === 'queued') return t('canvas.nodeCards.imageStatus.queued')
  // A missing or unlisted stage falls back to 'generating' instead of forming a key that has no
  // text.
  if (status === 'generating') return t(`canvas.nodeCards.imageStatus.${isOneOf(NAMED_STAGES, stage) ? stage : 'generating'}`)
  return status === 'failed' ? t('common.errors.generationFailed') : ''
}

/** What lies across an image that is on show. */
export function describeShownImage(data: ImageGenerationData, t: Translate): CardNoticeProps | undefined {
  // Asked before the pending check, so data that meets both conditions reads as saving.
  if (isAssetMaterializationRetry(data)) {
    return { tone: 'warning', summary: t('common.cardNotices.saving'), detail: t('canvas.nodeCards.imageStatus.assetSaving') }
  }
  if (hasPendingAssetMaterialization(data)) {
    return { tone: 'warning', summary: t('common.cardNotices.savePending'), detail: t('canvas.nodeCards.imageStatus.assetSavePending') }
  }
  // A refused edit leaves its picture complete, with the reason.
  const hasFailed = data.status === 'failed' || data.generationError !== undefined
  const tone = isOrderedElsewhere(data) ? 'muted' : 'danger'
  // A recovery phase outranks the failure, so a failed run that can be recovered shows a warning
  // and not its error.
  return describeRecovery(data, t) ?? (hasFailed ? { tone, summary: getImageStatusMessage(data, t) } : undefined)
}

export function describeRecovery(data: ImageGenerationData, t: Translate): CardNoticeProps | undefined {
  // The phase itself ends the key of the detail, so each phase needs a text of its own under
  // canvas.generationTasks.recovery.
  const phase = getTaskRecoveryPhase(data)
  if (!phase) return undefined
  return {
    tone: 'warning',
    summary: t(phase === 'available' ? 'canvas.generationTasks.status.recoverable' : 'common.cardNotices.recovering'),
    detail: t(`canvas.generationTasks.recovery.${phase}`),
  }
}
