import { ShieldQuestion } from 'lucide-react'
import type { AssistantPermissionRequest } from '#schema/records/assistant-conversation'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { toolLabel } from '../dock/status-line'

interface PermissionRequestProps {
  request: AssistantPermissionRequest
  answering: boolean
  onAnswer: (id: string, allow: boolean) => void
}

/** The tool's own name and all its arguments can be read: several tools share one label. */
export function PermissionRequest({
  request: { id, title, details, subjects, leavingClips },
  answering,
  onAnswer,
}: PermissionRequestProps) {
  const { t } = useI18n()
  const label = toolLabel(title, t)
  return (
    <section
      role="alert"
      aria-label={t('assistantRuntime.pending')}
      className="mx-3 mb-3 flex min-h-32 flex-col gap-2 rounded-lg bg-card3 p-3"
    >
      <h3 className="flex items-center gap-2 font-medium wrap-anywhere">
        <ShieldQuestion size={16} className="flex-none text-fg-warn" />
        {t('assistantRuntime.pending')} · {label}
        {label !== title && <code className="font-mono text-2xs font-regular text-fg-muted">{title}</code>}
      </h3>
      {subjects && (
        <p tabIndex={0} className="max-h-32 flex-none overflow-y-auto wrap-anywhere whitespace-pre-line select-text">
          {subjects}
        </p>
      )}
      {leavingClips && (
        <p className="wrap-anywhere">
          {leavingClips.length > 0
            ? interpolateMessage(t('assistantRuntime.leavingClips'), { clips: leavingClips.join(t('common.listSeparator')) })
            : t('assistantRuntime.losesClips')}
        </p>
      )}
      <details open={!subjects}>
        <summary className="cursor-pointer text-xs text-fg-secondary">{t('assistantRuntime.callDetails')}</summary>
        <pre
          tabIndex={0}
          className="mt-2 max-h-48 overflow-y-auto rounded-md bg-well px-3 py-2 font-mono text-xs wrap-anywhere whitespace-pre-wrap select-text"
        >
          {details}
        </pre>
      </details>
      <div className="flex justify-end gap-2">
        <Button variant="secondary" size="sm" disabled={answering} onClick={() => onAnswer(id, false)}>
          {t('assistantRuntime.decline')}
        </Button>
        <Button size="sm" disabled={answering} onClick={() => onAnswer(id, true)}>
          {t('assistantRuntime.allow')}
        </Button>
      </div>
    </section>
  )
}
