/*
 * Shows a spinner with a percentage for each running export and keeps the window from closing
 * while there is one. Both parts live off the same store of running exports: an entry that appears
 * there adds an indicator and arms the guard, and the last one to go disarms it. Pressing an
 * indicator opens the project the film belongs to.
 */
import { useState } from 'react'
import { Button, Spinner } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import { Confirmation } from '../../foundation/overlays/confirmation'
import { useI18n } from '../../foundation/texts/i18n'
import { useBeforeLeaving } from '../../foundation/use-before-leaving'
import { cancelExport, exportPercent, formatExportShare, useRunningExports } from '../../library/film-exports'
import './app-rail.css'

/** The films that are being exported, which goes on when their cutting room is closed and their project left. */
export function FilmExportIndicators({ onOpenProject }: { onOpenProject: (projectId: string) => void }) {
  const { t } = useI18n()
  // Keyed by export, not by project, so two films of one project get an indicator each.
  const exports = Object.entries(useRunningExports())
  const indicators = exports.map(([id, { projectId, film, share }]) => {
    const state = formatExportShare(share, t)
    return (
      <WithTooltip
        key={id}
        side="right"
        tooltip={
          <>
            {state}
            <span className="block text-fg-secondary">{film}</span>
          </>
        }
      >
        <Button
          type="button"
          variant="none"
          aria-label={`${state}, ${film}`}
          className="rail-credits"
          onClick={() => onOpenProject(projectId)}
        >
          <Spinner size={16} />
          {exportPercent(share)}%
        </Button>
      </WithTooltip>
    )
  })
  return (
    <>
      {indicators}
      <ClosingQuestion exportIds={exports.map(([id]) => id)} />
    </>
  )
}

/** Closing the window would cut the exports off. */
function ClosingQuestion({ exportIds }: { exportIds: readonly string[] }) {
  const { t } = useI18n()
  const [isAsking, setAsking] = useState(false)
  const isExporting = exportIds.length > 0
  // Takes the question back when the last export ends while it stands. Without this, isAsking
  // would stay true. Set during the render, it makes React render again before anything is drawn.
  if (isAsking && !isExporting) setAsking(false)
  // Returning true holds the window. The question is put in the same step, so a held close does
  // not go unexplained; with no export running, nothing is asked and the window goes.
  useBeforeLeaving(() => {
    if (isExporting) setAsking(true)
    return isExporting
  })
  return (
    <Confirmation
      open={isAsking}
      title={t('canvas.compositionDialog.closing.title')}
      description={t('canvas.compositionDialog.closing.description')}
      action={t('canvas.compositionDialog.cancelExport')}
      cancel={t('canvas.compositionDialog.closing.goOn')}
      variant="danger"
      busy={false}
      onConfirm={() => exportIds.forEach(cancelExport)}
      onClose={() => setAsking(false)}
    />
  )
}
