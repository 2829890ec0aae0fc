import { MonitorSmartphone, TriangleAlert } from 'lucide-react'
import { getTaskRecoveryPhase, isOrderedElsewhere } from '#schema/canvas/generation-state/index'
import { type JsonRecord, toRecord, toText } from '#schema/record-reading'
import { localizeGenerationError } from '../../foundation/errors'
import { classNames } from '../../foundation/controls'
import { type Translate, useI18n } from '../../foundation/texts/i18n'
import { CardNoticeOverlay, type CardNoticeProps } from '../../library/collections/card-notice'
import { getVideoErrorMessage, getVideoFailureReason } from './video-failure'

export interface VideoGenerationFailureNoticeProps {
  data: JsonRecord
  /** The card still shows an earlier video. */
  hasPreviousResult?: boolean
  /** Places the notice, such as above a player's controls. */
  overlayClassName?: string
}

/** What went wrong with a node's video, and whether it can be put right: across the video, or instead of one. */
export function VideoGenerationFailureNotice({ data, hasPreviousResult = false, overlayClassName }: VideoGenerationFailureNoticeProps) {
  const { t } = useI18n()
  if (data.status === 'queued' || data.status === 'generating') return null
  const enhancement = describeEnhancement(data, t)
  const notice = enhancement ?? describeFailure(data, hasPreviousResult, t)
  if (!notice) return null
  const isElsewhere = isOrderedElsewhere(data)
  const Icon = isElsewhere && !enhancement ? MonitorSmartphone : TriangleAlert
  const overlay = (
    <CardNoticeOverlay
      {...notice}
      icon={(enhancement || hasPreviousResult) && <Icon size={18} />}
      className={classNames('node-notice', overlayClassName)}
    />
  )
  if (enhancement || hasPreviousResult) return overlay

  const isRecoverable = getTaskRecoveryPhase(data) !== undefined
  const reason = getVideoFailureReason(data, t)
  return (
    <>
      <div className="node-failure" data-raised={isRecoverable || undefined} data-elsewhere={isElsewhere || undefined}>
        <Icon size={48} />
        {reason && !isRecoverable && (
          <p role={isElsewhere ? 'status' : 'alert'} data-generation-status-reason="">
            {reason}
          </p>
        )}
      </div>
      {isRecoverable && overlay}
    </>
  )
}

/** The video itself is complete; only its larger version isn't. */
function describeEnhancement(data: JsonRecord, t: Translate): CardNoticeProps | undefined {
  const { phase, error, errorCode } = toRecord(data.superResolution)
  if (phase === 'stopped') {
    return {
      tone: 'warning',
      summary: t('canvas.nodeCards.videoStatus.superResolutionStopped'),
      detail: t('canvas.nodeCards.videoStatus.superResolutionStoppedDetail'),
    }
  }
  if (phase !== 'failed') return undefined
  return {
    tone: 'warning',
    summary: t('canvas.nodeCards.videoStatus.superResolutionFailed'),
    detail: joinLines(
      t('canvas.nodeCards.videoStatus.superResolutionFallback'),
      localizeGenerationError(toText(error), toText(errorCode), t),
      t('canvas.nodeCards.videoStatus.retrySuperResolutionHint'),
    ),
  }
}

function describeFailure(data: JsonRecord, hasPreviousResult: boolean, t: Translate): CardNoticeProps | undefined {
  const message = getVideoErrorMessage(data, t)
  const phase = getTaskRecoveryPhase(data)
  if (!message && !phase) return undefined
  const recovery = phase === 'available' ? t('canvas.generationTasks.status.recoverable') : phase && t('common.cardNotices.recovering')
  const tone = hasPreviousResult || phase ? 'warning' : 'danger'
  return {
    tone: isOrderedElsewhere(data) ? 'muted' : tone,
    summary: recovery ?? getVideoFailureReason(data, t) ?? t('common.cardNotices.generationFailed'),
    detail: joinLines(
      hasPreviousResult && t('canvas.nodeCards.videoStatus.previousResultFallback'),
      phase && t(`canvas.generationTasks.recovery.${phase}`),
      message,
    ),
  }
}

const joinLines = (...lines: (string | false | undefined)[]) => lines.filter(Boolean).join('\n')
