/*
 * Lists the script's steps in the fixed order of SCRIPT_STEPS, each with a mark, a name and
 * optional content at its side.
 */
import { Check } from 'lucide-react'
import type { ReactNode } from 'react'
import { SCRIPT_STEPS, type ScriptStep } from '#schema/scripts/production-steps'
import { getCurrentScriptWorkflowStep, type ScriptWorkflowStepStatus } from '#interface-rules/script-state/index'
import { Spinner } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'

interface ScriptWorkflowProgressProps {
  status: ScriptWorkflowStepStatus
  /**
   * Null when no step is being worked on. It is separate from the status, so a step that was
   * completed can be busy again.
   */
  busyStep: ScriptStep | null
  sideContent: Partial<Record<ScriptStep, ReactNode>>
}

export function ScriptWorkflowProgress({ status, busyStep, sideContent }: ScriptWorkflowProgressProps) {
  const { t } = useI18n()
  // The current step is derived from the status alone; the busy step may be a different one.
  const activeStep = getCurrentScriptWorkflowStep(status)
  // In the mark, busy comes before done, and done before the number. With the first step done and
  // the second busy, the marks are a check, a spinner and then 3.
  return (
    <ol className="script-steps">
      {SCRIPT_STEPS.map((step, position) => (
        <li
          key={step}
          aria-busy={step === busyStep}
          aria-current={step === activeStep ? 'step' : undefined}
          data-done={status[step] || undefined}
        >
          <span className="script-step-mark">
            {step === busyStep ? <Spinner size={16} /> : status[step] ? <Check size={16} strokeWidth={2.5} /> : position + 1}
          </span>
          <span>
            {t(`canvas.nodeCards.script.steps.${step}`)}
            {status[step] && <span className="sr-only">{t('common.status.completed')}</span>}
          </span>
          {sideContent[step]}
        </li>
      ))}
    </ol>
  )
}
