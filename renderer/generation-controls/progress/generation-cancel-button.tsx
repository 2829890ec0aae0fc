import { CircleStop } from 'lucide-react'
import { type SyntheticEvent, useState } from 'react'
import { Button, classNames } from '../../foundation/controls'
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
  AlertDialogTrigger,
} from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import './progress.css'

export interface GenerationCancelButtonProps {
  /** Counts only while the run has reported no mode. */
  beforeSubmission?: boolean
  queued?: boolean
  /** The small form that stands beside a progress. */
  textOnly?: boolean
  /** Anything but "cancel_refund" only stops the waiting. */
  cancellationMode?: string | undefined
  refundableCredits?: number | undefined
  batch?: boolean
  /** A storyboard doesn't come by itself, as pictures and clips do. */
  isScript?: boolean
  labelOverride?: string
  className?: string
  /** Tells its own outcome. When it rejects, the question stays open for another try. */
  onCancel: () => Promise<unknown>
}

const QUESTIONS = {
  batch: { title: 'canvas.generationTasks.confirm.batchTitle', action: 'canvas.generationTasks.cancelAll' },
  refund: { title: 'canvas.generationTasks.confirm.cancelTitle', action: 'canvas.generationTasks.confirm.cancelAction' },
  stop: { title: 'canvas.generationTasks.confirm.stopTitle', action: 'canvas.generationTasks.confirm.stopAction' },
} as const

const keepHere = (event: SyntheticEvent) => event.stopPropagation()

/** Stops a generation, after saying what that does to its credits. Key it by the run, so that each begins unasked. */
export function GenerationCancelButton({
  beforeSubmission = false,
  queued = false,
  textOnly = false,
  cancellationMode = beforeSubmission ? 'cancel_refund' : 'stop_waiting',
  refundableCredits = 0,
  batch = false,
  isScript = false,
  labelOverride,
  className,
  onCancel,
}: GenerationCancelButtonProps) {
  const { t } = useI18n()
  const [isAsking, setAsking] = useState(false)
  const [isPending, setPending] = useState(false)
  const refunds = cancellationMode === 'cancel_refund'
  const question = QUESTIONS[batch ? 'batch' : refunds ? 'refund' : 'stop']
  const refund = refundableCredits > 0 ? 'refundCredits' : 'refundSafe'
  const stop = isScript ? 'stopWaitingForScript' : 'stopWaiting'
  const consequence = t(`canvas.generationTasks.confirm.${batch ? 'batch' : refunds ? refund : stop}`)
  const act = t(`canvas.generationTasks.${refunds ? 'cancelBeforeSubmission' : queued ? 'stopQueued' : 'stopWaiting'}`)
  const label = isPending ? t('canvas.generationTasks.canceling') : (labelOverride ?? (textOnly ? t('common.actions.cancel') : act))

  async function confirm() {
    setPending(true)
    try {
      await onCancel()
      setAsking(false)
    } catch {
      // The host has said why.
    } finally {
      setPending(false)
    }
  }

  return (
    // The dialog's events bubble through its portal, too. None may drag, select, open or delete the node below.
    <span
      className="contents"
      onPointerDown={keepHere}
      onClick={keepHere}
      onDoubleClick={keepHere}
      onContextMenu={keepHere}
      onKeyDown={(event) => isAsking && keepHere(event)}
    >
      <AlertDialog open={isAsking} onOpenChange={(open) => !isPending && setAsking(open)}>
        <AlertDialogTrigger asChild>
          <Button
            type="button"
            variant={textOnly ? 'overlay' : 'secondary'}
            size="sm"
            title={refunds ? t('canvas.generationTasks.cancelBeforeSubmissionHint') : label}
            aria-busy={isPending}
            disabled={isPending}
            loading={isPending && !textOnly}
            iconLeft={!textOnly && <CircleStop size={14} />}
            className={classNames(textOnly && 'generation-cancel-compact', className)}
          >
            {label}
          </Button>
        </AlertDialogTrigger>
        <AlertDialogContent>
          <AlertDialogHeader>
            <AlertDialogTitle>{t(question.title)}</AlertDialogTitle>
            <AlertDialogDescription>{interpolateMessage(consequence, { credits: refundableCredits })}</AlertDialogDescription>
          </AlertDialogHeader>
          <AlertDialogFooter>
            <AlertDialogCancel disabled={isPending}>{t('common.actions.back')}</AlertDialogCancel>
            <Button type="button" variant="danger" loading={isPending} onClick={() => void confirm()}>
              {t(question.action)}
            </Button>
          </AlertDialogFooter>
        </AlertDialogContent>
      </AlertDialog>
    </span>
  )
}
