import { type JsonRecord, numberOr, toRecord, toText } from '#schema/record-reading'
import { CutText } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { WORKBENCH_NODE_DEFINITIONS } from '../../workbench/node-types/node-definitions'
import { CanvasNodeCenterIcon } from './canvas-node-card'
import { NodeCardScaffold } from './node-card-scaffold'

/** What stands above a sound's controls. */
export function AudioFace({ data }: { data: JsonRecord }) {
  const fileName = toText(toRecord(data.generationSource).originalFileName)
  return (
    <div className="flex w-full min-w-0 flex-col items-center gap-2 px-14 text-node-audio">
      <CanvasNodeCenterIcon icon={WORKBENCH_NODE_DEFINITIONS.audio.icon} />
      {fileName && <CutText className="max-w-full text-node-sm text-fg-secondary">{fileName}</CutText>}
    </div>
  )
}

/** Looks like the player, and loads nothing. */
export function AudioSummaryCard({ data }: { data: JsonRecord }) {
  const { t } = useI18n()
  const player = toText(data.audioBlobHash) && (
    <div aria-hidden className="grid size-full grid-cols-1 grid-rows-[1fr_auto] items-center">
      <AudioFace data={data} />
      <div className="flex items-center gap-3 p-4 font-mono text-node-sm text-fg-muted">
        <span className="h-1 flex-1 rounded-full bg-card4" />
        0:00 / {formatAudioDuration(numberOr(data.durationSeconds, 0))}
      </div>
    </div>
  )
  return <NodeCardScaffold type="audio" media={player} emptyLabel={t('canvas.nodeCards.emptyStates.audio')} />
}

function formatAudioDuration(seconds: number): string {
  const whole = Math.max(0, Math.round(seconds))
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`
}
