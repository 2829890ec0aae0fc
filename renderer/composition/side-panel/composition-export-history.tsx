/*
 * Lists a film's exports in a side panel, each as a card whose buttons follow from its record. The
 * record holds the lasting state, and a separate hook gives the share of an export under way,
 * which goes before the recorded status. From a card the user can stop a running export, open or
 * find a finished file, save a result that has no file yet, or export again after a failure. The
 * retry handler is the same for all cards and is given no record.
 */
import { CircleStop, Download, Folder, Play } from 'lucide-react'
import type { CompositionExportRecord } from '#schema/canvas/composition/composition-record'
import { getCompositionExportPreset } from '#schema/canvas/composition/export-presets'
import { Badge, Button } from '../../foundation/controls'
import { CutText } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { toIntlLocale } from '../../foundation/texts/locale'
import type { Locale } from '../../foundation/texts/text-tree'
import { useMediaDownload } from '../../library/asset-files/use-media-download'
import { openExportedFile, revealExportedFile } from '../../library/exported-file'
import { cancelExport, formatExportShare, useExportShare } from '../../library/film-exports'
import { fileManagerRevealLabel } from '../../library/reveal-local-file'
import { ExportFailureNotice } from '../composition-status-bar'
import { PanelHeader } from './panel-header'

interface CardActions {
  /** Of the film. */
  title: string
  /**
   * Shared by the cards: while it is true, the retry button of each failed export shows as
   * loading.
   */
  composing: boolean
  /** Exports the film as it is now. */
  onRetry: () => void
}

const TEXTS = 'canvas.compositionDialog.exportHistory'

/**
 * The rest of the props goes on to the cards unchanged, so a new card action needs no change here.
 * The cards keep the order of the records as given.
 */
export function CompositionExportHistory({
  records,
  onBack,
  ...actions
}: CardActions & { records: readonly CompositionExportRecord[]; onBack: () => void }) {
  const { t } = useI18n()
  return (
    <>
      <PanelHeader
        title={t(`${TEXTS}.title`)}
        description={interpolateMessage(t(`${TEXTS}.count`), { count: records.length })}
        back={{ label: t(`${TEXTS}.back`), onClick: onBack }}
      />
      {records.length === 0 ? (
        <p className="grid flex-1 place-content-center justify-items-center gap-2 text-fg-muted">
          <Download size={24} />
          {t(`${TEXTS}.empty`)}
        </p>
      ) : (
        <ul className="grid min-h-0 grid-cols-1 content-start gap-2 overflow-y-auto px-4 pb-4">
          {records.map((record) => (
            <ExportCard key={record.id} record={record} {...actions} />
          ))}
        </ul>
      )}
    </>
  )
}

/**
 * The buttons depend on separate facts and not on one state. A path together with the status
 * "complete" lets the file be played or found, while a path with another status is only shown as
 * text. A result without a path can be saved under the film's title. An error is shown whenever
 * the record has one, whatever its status.
 */
function ExportCard({
  record: { id, presetId, startedAt, status, outputPath, resultBlobHash, error },
  title,
  composing,
  onRetry,
}: CardActions & { record: CompositionExportRecord }) {
  const { t, locale } = useI18n()
  // Undefined means that no progress is known, and then the badge shows the recorded status and
  // there is no cancel button. A share of 0 is progress too, which is why the checks compare with
  // undefined.
  const share = useExportShare(id)
  // Each card calls this hook for itself, so its save button follows its own download.
  const { isDownloading, download } = useMediaDownload()
  // An interrupted export is treated as a failed one: it gets the error tone and can be tried
  // again.
  const hasFailed = status === 'failed' || status === 'interrupted'
  return (
    <li className="grid grid-cols-1 gap-2 rounded-lg bg-card2 p-3">
      <div className="flex items-start justify-between gap-2">
        <div className="min-w-0">
          <CutText className="font-medium">{t(`canvas.compositionDialog.exportPreset.${getCompositionExportPreset(presetId).id}`)}</CutText>
          <p className="text-xs text-fg-muted tabular-nums">{formatExportTimestamp(startedAt, locale)}</p>
        </div>
        <Badge tone={hasFailed ? 'error' : 'neutral'}>
          {share === undefined ? t(`${TEXTS}.status.${status}`) : formatExportShare(share, t)}
        </Badge>
      </div>
      {outputPath && <CutText className="text-xs text-fg-secondary">{outputPath}</CutText>}
      {outputPath && status === 'complete' && (
        <div className="flex gap-2">
          <Button variant="secondary" size="sm" iconLeft={<Play size={14} />} onClick={() => void openExportedFile(outputPath, t)}>
            {t('canvas.compositionDialog.player.play')}
          </Button>
          <Button variant="secondary" size="sm" iconLeft={<Folder size={14} />} onClick={() => void revealExportedFile(outputPath, t)}>
            {fileManagerRevealLabel(t)}
          </Button>
        </div>
      )}
      {error && <ExportFailureNotice error={error} />}
      {share !== undefined && (
        <Button variant="secondary" size="sm" iconLeft={<CircleStop size={14} />} onClick={() => cancelExport(id)}>
          {t('canvas.compositionDialog.cancelExport')}
        </Button>
      )}
      {/* The assistant's exports lie in the studio only, until the user wants the file. */}
      {resultBlobHash && !outputPath && (
        <Button
          variant="secondary"
          size="sm"
          iconLeft={<Download size={14} />}
          loading={isDownloading}
          onClick={() => void download({ blobHash: resultBlobHash, kind: 'video', fileName: title })}
        >
          {t(`${TEXTS}.save`)}
        </Button>
      )}
      {hasFailed && (
        <Button variant="secondary" size="sm" iconLeft={<Download size={14} />} loading={composing} onClick={onRetry}>
          {t(`${TEXTS}.retry`)}
        </Button>
      )}
    </li>
  )
}

/**
 * Gives date and time to the minute in the user's time zone, in the order that the locale has for
 * them.
 */
function formatExportTimestamp(time: string, locale: Locale): string {
  const date = new Date(time)
  // For text that isn't a date, toLocaleString would give "Invalid Date", so the recorded text is
  // shown as it stands.
  if (Number.isNaN(date.getTime())) return time
  // The h23 cycle counts hours from 00 to 23 in each locale, so half past midnight has the hour 00
  // and not 12 or 24.
  const format = { year: 'numeric', month: '2-digit', day: '2-digit', hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const
  return date.toLocaleString(toIntlLocale(locale), format)
}
