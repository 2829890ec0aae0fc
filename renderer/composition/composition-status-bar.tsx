import { Check, TriangleAlert } from 'lucide-react'
import { type CompositionClip, getSecondsWithoutPicture } from '#schema/canvas/composition/composition-clip'
import type { CompositionExportBlocker } from '#schema/canvas/composition/composition-export'
import { COMPOSITION_EXPORT_INTERRUPTED, type CompositionData } from '#schema/canvas/composition/composition-record'
import type { OutputSize } from '#schema/canvas/composition/export-presets'
import { describeFileFailure } from '../foundation/errors'
import { type Translate, useI18n } from '../foundation/texts/i18n'
import { interpolateMessage } from '../foundation/texts/interpolate-message'
import { CardNotice } from '../library/collections/card-notice'

interface CompositionStatusBarProps {
  data: CompositionData
  clips: readonly CompositionClip[]
  size: OutputSize
  blockerLabel: string | undefined
}

export function CompositionStatusBar({ size, ...status }: CompositionStatusBarProps) {
  return (
    <footer className="flex h-8 items-center justify-between gap-4 border-t border-border px-4 text-xs text-fg-muted">
      <span className="tabular-nums">
        {size.width} × {size.height}
      </span>
      <div className="min-w-0">
        <Status {...status} />
      </div>
    </footer>
  )
}

function Status({ data: { status, composeError, clipOrderMode }, clips, blockerLabel }: Omit<CompositionStatusBarProps, 'size'>) {
  const { t } = useI18n()
  if (status === 'failed' && composeError) return <ExportFailureNotice error={composeError} />
  if (blockerLabel)
    return <CardNotice tone="warning" icon={WARNING} summary={t('common.cardNotices.exportBlocked')} detail={blockerLabel} />
  const seconds = getSecondsWithoutPicture(clips)
  if (seconds > 0)
    return (
      <p role="status" className="flex items-center gap-1.5 text-fg-warn">
        {WARNING}
        {interpolateMessage(t('canvas.compositionDialog.status.soundOnly'), { seconds: seconds.toFixed(1) })}
      </p>
    )
  const order = clipOrderMode === 'manual' ? 'manualOrder' : 'automaticOrder'
  return (
    <p role="status" className="flex items-center gap-1.5">
      {status === 'complete' && <Check size={14} className="text-fg-brand" />}
      {t(`canvas.compositionDialog.status.${status === 'complete' ? 'exportReady' : order}`)}
    </p>
  )
}

export function ExportFailureNotice({ error }: { error: string }) {
  const { t } = useI18n()
  const isInterrupted = error === COMPOSITION_EXPORT_INTERRUPTED
  const detail = isInterrupted ? t('canvas.compositionDialog.status.exportInterrupted') : (describeFileFailure(error, t) ?? error)
  return <CardNotice tone="danger" icon={WARNING} summary={t('common.cardNotices.exportFailed')} detail={detail} />
}

const WARNING = <TriangleAlert size={14} />

export function formatCompositionExportBlocker(blocker: CompositionExportBlocker, t: Translate): string {
  if (blocker.kind === 'empty') return t('canvas.compositionDialog.blockers.empty')
  if (blocker.kind === 'invalid_clips')
    return interpolateMessage(t('canvas.compositionDialog.blockers.invalidClips'), { count: blocker.clipIds.length })
  const { pendingCount, missingShotIndexes, failedShotIndexes } = blocker
  const list = (shots: readonly number[]) => shots.join(t('common.listSeparator'))
  const text = (key: 'failedShots' | 'missingShots' | 'missingNumbers' | 'wayOn', values: Record<string, string | number>) =>
    interpolateMessage(t(`canvas.compositionDialog.blockers.${key}`), values)
  const failed = failedShotIndexes.length > 0 ? text('failedShots', { shots: list(failedShotIndexes) }) : ''
  const waiting = missingShotIndexes.filter((index) => !failedShotIndexes.includes(index))
  const isNamed = missingShotIndexes.length >= pendingCount
  const missing = isNamed
    ? waiting.length > 0 && text('missingNumbers', { shots: list(waiting), failed })
    : text('missingShots', { count: pendingCount, failed })
  return text('wayOn', { problem: (missing || failed).trim() })
}
