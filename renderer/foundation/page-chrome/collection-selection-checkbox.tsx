import { Check } from 'lucide-react'
import type { SyntheticEvent } from 'react'
import { Button } from '../controls'
import './collection.css'

export interface CollectionSelectionCheckboxProps {
  selected: boolean
  /** Whether anything in the view is selected. */
  selectionActive: boolean
  /** Over a card, the box stays visible while anything is selected. */
  persistSelectionState?: boolean
  disabled?: boolean
  label: string
  placement?: 'overlay' | 'inline'
  onToggle: () => void
}

/** Adds an item to the selection. It shows when the pointer comes to its card or row. */
export function CollectionSelectionCheckbox({
  selected,
  selectionActive,
  persistSelectionState = true,
  disabled = false,
  label,
  placement = 'overlay',
  onToggle,
}: CollectionSelectionCheckboxProps) {
  const visible = placement === 'inline' ? selected : persistSelectionState && (selectionActive || selected)
  return (
    <Button
      type="button"
      variant="overlay"
      size="iconSm"
      role="checkbox"
      aria-checked={selected}
      aria-label={label}
      disabled={disabled}
      data-placement={placement}
      data-visible={visible}
      className="collection-checkbox hover-reveal"
      onPointerDown={stop}
      onDoubleClick={stop}
      onClick={(event) => {
        event.stopPropagation()
        onToggle()
      }}
    >
      {selected && <Check size={16} />}
    </Button>
  )
}

const stop = (event: SyntheticEvent) => event.stopPropagation()
