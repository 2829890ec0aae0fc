import { resolveGeneratedScriptEditorialShots } from '#schema/production/shots/editorial-shots'
import type { GeneratedScript } from '#schema/production/generated-script'
import { formatScriptDurationSeconds } from '#schema/scripts/craft/script-duration'
import {
  isScriptShotPromptReady,
  resolveScriptShotPromptDisplayStatus,
  type StoryboardPromptReadiness,
} from '#interface-rules/script-state/index'
import { localizeGenerationError } from '../../foundation/errors'
import { useI18n } from '../../foundation/texts/i18n'
import { CardNotice } from '../../library/collections/card-notice'
import { getVisiblePromptError } from '../final-prompt/saved-final-prompt'
import { countEditorialShots } from '../review/scene-segments'
import { useDialogText } from '../use-dialog-text'
import { describeLimits, isGroupingUnfinished, type ShotGroupingState } from './shot-grouping-state'

/** Older versions stored this key in place of its text. */
const INTERRUPTED_KEY = 'canvas.scriptDialog.prompts.groupShotsInterrupted'

export function ScriptGroupingNotice({
  script,
  grouping,
  isCompatible,
}: {
  script: GeneratedScript
  grouping: ShotGroupingState
  isCompatible: boolean
}) {
  const { t } = useI18n()
  const text = useDialogText()
  const { status, error } = grouping
  if (!isGroupingUnfinished(grouping) && isCompatible) return null
  const limits = describeLimits(grouping, text)
  const source = resolveGeneratedScriptEditorialShots(script).length

  if (status === 'processing') {
    const detail = `${text('prompts.groupingProcessing', { source })} · ${text('prompts.groupingTarget', limits)}`
    return <CardNotice summary={text('notices.groupingProcessing')} detail={detail} />
  }
  if (status === 'failed' || status === 'idle') {
    const cause = error === INTERRUPTED_KEY ? t(INTERRUPTED_KEY) : error || text('prompts.groupingFailedSummary', { source })
    return (
      <CardNotice
        tone={status === 'failed' || !isCompatible ? 'danger' : 'muted'}
        summary={text(status === 'failed' ? 'notices.groupingFailed' : 'notices.groupingPending')}
        detail={`${cause} · ${text('prompts.groupingRetryRequired')}`}
      />
    )
  }
  const summary = text('prompts.groupingSummary', {
    source,
    units: script.shots.length,
    duration: formatScriptDurationSeconds(script.shots.reduce((total, shot) => total + shot.durationSeconds, 0)),
    segments: Math.max(1, ...script.shots.map(countEditorialShots)),
  })
  return (
    <CardNotice
      tone="danger"
      summary={text('notices.groupingIncompatible')}
      detail={`${summary} · ${text('prompts.groupingIncompatible', limits)}`}
    />
  )
}

export function ReadinessNotice({ readiness }: { readiness: StoryboardPromptReadiness }) {
  const text = useDialogText()
  const values = { count: readiness.blockingIssues.length }
  if (readiness.ready) return null
  return readiness.requiresMaterialization ? (
    <CardNotice summary={text('notices.structureRequired')} detail={text('readiness.structureDescription', values)} />
  ) : (
    <CardNotice summary={text('notices.scriptIssues', values)} detail={text('readiness.scriptDescription', values)} />
  )
}

interface PromptNoticesProps {
  script: GeneratedScript
  composingShotIds: ReadonlySet<string>
  dismissedErrors: Readonly<Record<string, string>> | undefined
}

export function PromptNotices({ script, composingShotIds, dismissedErrors }: PromptNoticesProps) {
  const { t } = useI18n()
  const text = useDialogText()
  const errors: string[] = []
  let staleCount = 0
  for (const shot of script.shots.filter(({ id }) => !composingShotIds.has(id))) {
    // A prompt that is ready needs nothing, whatever became of an attempt to compose it anew.
    const error = !isScriptShotPromptReady(shot) && getVisiblePromptError(shot, dismissedErrors)
    if (error) errors.push(`${text('prompts.promptEditorTitle', { shot: shot.index })}: ${localizeGenerationError(error, undefined, t)}`)
    else if (resolveScriptShotPromptDisplayStatus(shot) === 'stale') staleCount += 1
  }
  return (
    <>
      {errors.length > 0 && (
        <CardNotice tone="danger" summary={text('notices.promptErrors', { count: errors.length })} detail={errors.join('\n')} />
      )}
      {staleCount > 0 && (
        <CardNotice summary={text('notices.promptStale', { count: staleCount })} detail={text('prompts.promptReviewStale')} />
      )}
    </>
  )
}
