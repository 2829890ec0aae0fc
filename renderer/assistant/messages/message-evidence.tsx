/*
 * Shows under a message which targets the request had and which operations were carried out for
 * it. The titles form a single line, while the operations go into a list that the user can open.
 * Either part is left out when it has nothing to show.
 */
import { ChevronRight } from 'lucide-react'
import { useId, useState } from 'react'
import type { AssistantMessage, AssistantOperationReceipt } from '#schema/records/assistant-conversation'
import { Button, classNames } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { toolLabel } from '../dock/status-line'

/** Which nodes a request was about, and what the assistant did for it. */
export function AssistantMessageEvidence({ message: { context, operations = [] } }: { message: AssistantMessage }) {
  const { t } = useI18n()
  // A message without context gives an empty list, and a target with an empty title is still
  // named, by a general label.
  const titles = context?.targets.map(({ title }) => title || t('assistantRuntime.untitledTarget')) ?? []
  return (
    <>
      {titles.length > 0 && (
        <p className="text-xs wrap-anywhere text-fg-muted">{`${t('assistantRuntime.requestTargets')}: ${titles.join(' · ')}`}</p>
      )}
      {operations.length > 0 && <Receipts operations={operations} />}
    </>
  )
}

/**
 * A status that isn't listed gets no class and keeps the muted colour around it.
 */
const STATUS_COLOURS: Partial<Record<AssistantOperationReceipt['status'], string>> = { failed: 'text-fg-danger', unknown: 'text-fg-warn' }

/**
 * Rows are created only while the list is open, but the list element itself stays, so
 * aria-controls has something to point to. The warning about an unknown outcome stands outside the
 * list and is seen even when it is closed.
 */
function Receipts({ operations }: { operations: readonly AssistantOperationReceipt[] }) {
  const { t } = useI18n()
  const listId = useId()
  const [isExpanded, setExpanded] = useState(false)
  const label = t('assistantRuntime.operationReceipts')
  return (
    <div className="grid gap-1 text-xs text-fg-muted">
      <Button
        variant="none"
        aria-expanded={isExpanded}
        aria-controls={listId}
        className="flex items-center gap-1 justify-self-start rounded-xs -outline-offset-2 hover:text-fg"
        iconLeft={<ChevronRight size={14} className={classNames(isExpanded && 'rotate-90')} />}
        onClick={() => setExpanded(!isExpanded)}
      >
        {`${label} · ${operations.length}`}
      </Button>
      {operations.some(({ status }) => status === 'unknown') && (
        <p className="text-fg-warn">{t('assistantRuntime.operationStatus.unknown')}</p>
      )}
      <ul id={listId} hidden={!isExpanded} aria-label={label} className="max-h-40 space-y-1 overflow-y-auto pl-4.5">
        {isExpanded &&
          operations.map(({ id, tool, status }) => (
            <li key={id} className={STATUS_COLOURS[status]}>
              <span className="text-fg-secondary">{toolLabel(tool, t)}</span> · {t(`assistantRuntime.operationStatus.${status}`)}
            </li>
          ))}
      </ul>
    </div>
  )
}
