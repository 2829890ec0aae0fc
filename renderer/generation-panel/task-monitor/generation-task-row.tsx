/*
 * Draws one task of the monitor: title and state, prompt, details, diagnostics, the advice after a
 * failure and the buttons that apply. The wording comes from `task-wording` and the permissions
 * from the task's own flags, so the row decides only what is shown and in which tone. Retrying and
 * stopping are passed to `control` and focusing to the monitor; copying the diagnostics is the one
 * action done here.
 */
import { Clapperboard, Copy, Image, LocateFixed, RotateCcw, ScrollText } from 'lucide-react'
import { memo } from 'react'
import { Badge, Button, classNames } from '../../foundation/controls'
import { CutText } from '../../foundation/page-chrome'
import { type Translate, useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { GenerationCancelButton } from '../../generation-controls'
import { CardNotice } from '../../library/collections/card-notice'
import type { GenerationTaskControl } from '../../workbench/features/generation-task-slot'
import { type CanvasGenerationTask, hasGenerationFailed, isActiveTask } from './generation-tasks'
import {
  buildGenerationDiagnosticText,
  describeTaskNotice,
  getGenerationErrorNextStepKey,
  getRetryKey,
  getTaskStatusKey,
  listTaskDetails,
  listTaskDiagnostics,
  type TaskLine,
} from './task-wording'

/**
 * Indexed by `task.kind`. A new kind needs an entry, since React can't render an undefined icon.
 */
const ICONS = { image: Image, video: Clapperboard, script: ScrollText }

interface GenerationTaskRowProps {
  task: CanvasGenerationTask
  /**
   * Without it there are no buttons to retry or stop, but focusing and copying still work.
   */
  control: GenerationTaskControl | undefined
  onFocusTask: (windowId: string) => void
}

/**
 * `memo` compares the props by identity, so a row is spared only if its task object, `control` and
 * `onFocusTask` are the same as before.
 */
export const GenerationTaskRow = memo(function GenerationTaskRow({ task, control, onFocusTask }: GenerationTaskRowProps) {
  const { t, locale } = useI18n()
  const Icon = ICONS[task.kind]
  // Serves as the condition for the copy button as well as the text it copies, so an empty text
  // hides the button.
  const diagnosticText = buildGenerationDiagnosticText(task, t)
  const notice = describeTaskNotice(task, t)
  // The advice on what to do next is for failures that need a new attempt. A task that can be
  // resumed goes without it, as its retry button already continues the existing work. Retrying and
  // stopping are checked separately, so either button can appear without the other.
  return (
    <li className="grid grid-cols-1 gap-2 px-4 py-3 text-xs">
      <div className="flex items-center gap-2">
        <Icon size={16} className="flex-none text-fg-muted" />
        <CutText className="min-w-0 flex-1 text-sm font-medium">{task.title}</CutText>
        <Badge tone={chooseTone(task)}>{t(getTaskStatusKey(task))}</Badge>
      </div>
      <p className="line-clamp-2 wrap-anywhere text-fg-secondary">{task.prompt || t('canvas.generationTasks.noPrompt')}</p>
      <Lines lines={listTaskDetails(task, locale, t)} />
      <Lines lines={listTaskDiagnostics(task, t)} className="rounded-md bg-well p-2 [&_dd]:font-mono" />
      {hasGenerationFailed(task) && !task.resumesExistingTask && (
        <Lines
          lines={[
            { label: t('canvas.generationTasks.nextStep'), value: t(getGenerationErrorNextStepKey(task.errorCode, task.errorDiagnostics)) },
          ]}
        />
      )}
      <div className="flex flex-wrap gap-1.5">
        <Button type="button" variant="secondary" size="sm" iconLeft={<LocateFixed size={14} />} onClick={() => onFocusTask(task.windowId)}>
          {t('canvas.generationTasks.focusNode')}
        </Button>
        {control && task.canRetry && (
          <Button
            type="button"
            variant="secondary"
            size="sm"
            iconLeft={<RotateCcw size={14} />}
            onClick={() => control.retryGenerationTask(task)}
          >
            {t(getRetryKey(task))}
          </Button>
        )}
        {control && task.canStop && (
          <GenerationCancelButton
            beforeSubmission={task.canCancelBeforeSubmission}
            queued={task.status === 'queued'}
            cancellationMode={task.cancellationMode}
            refundableCredits={task.refundableCredits}
            isScript={task.kind === 'script'}
            onCancel={() => control.stopQueuedGenerationTask(task)}
          />
        )}
        {diagnosticText && (
          <Button
            type="button"
            variant="ghost"
            size="sm"
            iconLeft={<Copy size={14} />}
            onClick={() => void copyDiagnostics(diagnosticText, t)}
          >
            {t('canvas.generationTasks.diagnostics.copy')}
          </Button>
        )}
      </div>
      {notice && <CardNotice {...notice} />}
    </li>
  )
})

/**
 * Shows labelled values as a description list. The label is the React key, so labels must be
 * unique within one list.
 */
function Lines({ lines, className }: { lines: readonly TaskLine[]; className?: string }) {
  // Chinese uses the full-width colon, which brings its own spacing. Other languages get a colon
  // and a space.
  const colon = useI18n().locale === 'zh' ? '：' : ': '
  // Without this, a task with no diagnostics would still show their padded, coloured box.
  if (lines.length === 0) return null
  return (
    <dl className={classNames('grid gap-0.5 wrap-anywhere', className)}>
      {lines.map(({ label, value }) => (
        <div key={label}>
          <dt className="inline text-fg-muted">
            {label}
            {colon}
          </dt>
          <dd className="inline text-fg-secondary select-text">{value}</dd>
        </div>
      ))}
    </dl>
  )
}

/**
 * The order matters, as a task can meet several conditions. A failed task whose result can still
 * be saved or resumed gets `warn` and not `error`, because the work isn't lost.
 */
function chooseTone(task: CanvasGenerationTask) {
  if (isActiveTask(task)) return 'brand'
  if (task.assetSaveState || task.resumesExistingTask) return 'warn'
  // What is left is either a plain failure or a task that has ended without one.
  return task.status === 'failed' ? 'error' : 'neutral'
}

/**
 * Reports the outcome either way, so the caller can drop the promise.
 */
async function copyDiagnostics(text: string, t: Translate) {
  try {
    // Rejects when the clipboard can't be written, for example if permission is denied. The
    // success message therefore waits for it.
    await navigator.clipboard.writeText(text)
    appToast.success(t('canvas.generationTasks.diagnostics.copied'))
  } catch (error) {
    appToast.errorFrom(error, t('canvas.generationTasks.diagnostics.copyFailed'))
  }
}
