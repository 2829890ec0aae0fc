import { Check } from 'lucide-react'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import type { ScriptData } from '#schema/canvas/node-data'
import { SCRIPT_STEPS } from '#schema/scripts/production-steps'
import {
  getBusyScriptWorkflowStep,
  getCurrentScriptWorkflowStep,
  getScriptWorkflowStepStatus,
  isScriptNodeGenerationActive,
} from '#interface-rules/script-state/index'
import { Spinner } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import './project-folder.css'

export interface ProjectFolderNodeSummaryProps {
  node: CanvasWindow
  /** One line. */
  compact?: boolean
  /** Of a script. */
  hasAllShotVideos?: boolean | undefined
}

/** What a text says, or how far a script has come. Nothing for other nodes. */
export function ProjectFolderNodeSummary({
  node: { type, data },
  compact = false,
  hasAllShotVideos = false,
}: ProjectFolderNodeSummaryProps) {
  if (type === 'script') return <ScriptSteps data={data} hasAllShotVideos={hasAllShotVideos} compact={compact} />
  const text = type === 'text-editor' && readFolderNodeText(data.text, compact)
  if (!text) return null
  return compact ? (
    <p className="truncate text-xs text-fg-secondary">{text}</p>
  ) : (
    <p className="size-full p-3">
      <span className="line-clamp-6 text-xs whitespace-pre-line text-fg-secondary">{text}</span>
    </p>
  )
}

/** As much of a text as can be seen. */
export const readFolderNodeText = (text: unknown, compact = false): string =>
  typeof text === 'string' ? text.slice(0, compact ? 180 : 600).trim() : ''

function ScriptSteps({ data, hasAllShotVideos, compact }: { data: ScriptData; hasAllShotVideos: boolean; compact: boolean }) {
  const { t } = useI18n()
  const done = getScriptWorkflowStepStatus(data, hasAllShotVideos)
  const busy = isScriptNodeGenerationActive(data) ? 'script' : getBusyScriptWorkflowStep(data)
  const current = getCurrentScriptWorkflowStep(done)
  return (
    <ol className="grid w-full grid-cols-4 px-3 text-center text-3xs">
      {SCRIPT_STEPS.map((step, index) => {
        const isDone = done[step]
        const isBusy = busy === step
        return (
          <li
            key={step}
            aria-busy={isBusy}
            aria-current={step === current ? 'step' : undefined}
            data-done={isDone || undefined}
            className="folder-script-step"
          >
            <span className="folder-script-step-mark">
              {isBusy ? <Spinner size={12} /> : isDone ? <Check size={13} strokeWidth={2.5} /> : index + 1}
            </span>
            <span className={compact ? 'sr-only' : 'truncate'}>{t(`canvas.nodeCards.script.steps.${step}`)}</span>
            {isDone && <span className="sr-only">{t('common.status.completed')}</span>}
          </li>
        )
      })}
    </ol>
  )
}
