/*
 * Draws a node's references as a row of chips that can be dragged into a new order, followed by
 * the controls passed in. The strip keeps only the id of the chip being dragged; the order and all
 * other changes belong to the caller, which gets them through callbacks. For each chip it decides
 * which actions are on offer and passes undefined for the rest.
 */
import { type DragEvent, type ReactNode, useState } from 'react'
import { useI18n } from '../../foundation/texts/i18n'
import { ReferenceChip } from './reference-chip'
import type { StripItem } from './strip-items'

interface NodeReferenceStripProps {
  references: readonly StripItem[]
  /** No chip offers an action then. */
  disabled: boolean
  trailingControls: ReactNode
  onRemoveReference: (item: StripItem) => void
  onReorderReference: (draggedId: string, targetId: string) => void
  onInsertMention: (item: StripItem) => void
  onTogglePin: (item: StripItem) => void
}

/**
 * Chips of these two zones can't be dragged, dropped on or pinned. An item without a zone counts
 * as movable, though it gets no pin action.
 */
const isMovable = ({ zone }: StripItem) => zone !== 'continuity' && zone !== 'named'

export function NodeReferenceStrip({ references, disabled, trailingControls, ...on }: NodeReferenceStripProps) {
  const { t } = useI18n()
  const [draggedId, setDraggedId] = useState<string>()
  // Fixed chips don't count: one movable chip beside two continuity chips has nowhere to go, so
  // dragging stays off.
  const canReorder = !disabled && references.filter(isMovable).length > 1

  // The canvas would take the dragged text for a new node, so these events end here.
  const dragOf = ({ connectionId }: StripItem) => ({
    draggable: true,
    onDragStart({ dataTransfer }: DragEvent) {
      dataTransfer.setData('text/plain', connectionId)
      dataTransfer.effectAllowed = 'move'
      setDraggedId(connectionId)
    },
    onDragOver(event: DragEvent) {
      // Without a dragged chip of this strip the event passes through untouched, so files or text
      // from elsewhere can still reach the canvas.
      if (!draggedId) return
      // The browser allows a drop only where the default of dragover is prevented.
      event.preventDefault()
      event.stopPropagation()
      event.dataTransfer.dropEffect = 'move'
    },
    onDrop(event: DragEvent) {
      if (!draggedId) return
      event.preventDefault()
      event.stopPropagation()
      setDraggedId(undefined)
      // The chip under the pointer is the target: dropping A on C reports A, then C.
      on.onReorderReference(draggedId, connectionId)
    },
    // This also runs when a drag is cancelled or ends outside the strip, where no drop handler
    // here would clear the id.
    onDragEnd: () => setDraggedId(undefined),
  })

  return (
    <div className="flex items-center gap-1.5 [contain:inline-size]">
      {references.length > 0 && (
        <ul aria-label={t('canvas.references.label')} className="flex min-w-0 gap-1.5 overflow-x-auto [scrollbar-width:thin]">
          {references.map((item) => {
            // An action needs both its own condition and an enabled strip. The item is bound here,
            // so the chip can call it without arguments.
            const offer = (isOffered: unknown, act: (item: StripItem) => void) => (isOffered && !disabled ? () => act(item) : undefined)
            return (
              <ReferenceChip
                key={item.connectionId}
                item={item}
                disabled={disabled}
                isDragged={draggedId === item.connectionId}
                {...(canReorder && isMovable(item) && dragOf(item))}
                onInsert={offer(item.mentionId, on.onInsertMention)}
                onRemove={offer(item.removable !== false, on.onRemoveReference)}
                onTogglePin={offer(item.zone && isMovable(item), on.onTogglePin)}
              />
            )
          })}
        </ul>
      )}
      {trailingControls}
    </div>
  )
}
