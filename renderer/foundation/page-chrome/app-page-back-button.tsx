import { ChevronLeft } from 'lucide-react'
import type { MouseEventHandler } from 'react'
import { Button } from '../controls'
import { WithTooltip } from '../overlays'

export interface AppPageBackButtonProps {
  label: string
  onClick: MouseEventHandler<HTMLButtonElement>
}

export function AppPageBackButton({ label, onClick }: AppPageBackButtonProps) {
  return (
    <WithTooltip tooltip={label} side="bottom">
      <Button
        type="button"
        variant="secondary"
        size="iconLg"
        aria-label={label}
        onClick={onClick}
        // Only the pointer opens the tooltip: whoever comes by keyboard has heard the name.
        onFocus={(event) => event.preventDefault()}
      >
        <ChevronLeft />
      </Button>
    </WithTooltip>
  )
}
