import { Button, type ButtonProps, classNames } from '../controls'
import { WithTooltip } from '../overlays'
import type { IconComponent } from './icon-component'

interface ToolButtonProps extends ButtonProps {
  icon: IconComponent
  label: string
  /** For one that is switched on and off. */
  pressed?: boolean
}

/** A click leaves the focus where it is, so that Space goes on playing and pausing. */
export function ToolButton({ icon: Icon, label, pressed, className, ...props }: ToolButtonProps) {
  return (
    <WithTooltip tooltip={label}>
      <Button
        type="button"
        variant="ghostSecondary"
        size="icon"
        aria-label={label}
        aria-pressed={pressed}
        className={classNames(pressed && 'bg-card4 text-accent', className)}
        onMouseDown={(event) => event.preventDefault()}
        {...props}
      >
        <Icon size={17} />
      </Button>
    </WithTooltip>
  )
}
