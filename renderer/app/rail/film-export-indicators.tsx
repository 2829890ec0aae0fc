import { Button, Spinner } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { exportPercent, formatExportShare, useRunningExports } from '../../library/film-exports'
import './app-rail.css'

/** The films that are being exported, which goes on when their cutting room is closed and their project left. */
export function FilmExportIndicators({ onOpenProject }: { onOpenProject: (projectId: string) => void }) {
  const { t } = useI18n()
  return Object.entries(useRunningExports()).map(([id, { projectId, film, share }]) => {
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
}
