import { Button } from './button'
import { classNames } from './class-names'
import './choices.css'

export interface ToggleSwitchProps {
  checked: boolean
  /** The accessible name; it isn't shown. */
  label: string
  disabled?: boolean
  onCheckedChange: (checked: boolean) => void
  className?: string
}

export function ToggleSwitch({ checked, label, disabled = false, onCheckedChange, className }: ToggleSwitchProps) {
  return (
    <Button
      type="button"
      variant="none"
      size="icon"
      role="switch"
      aria-checked={checked}
      aria-label={label}
      disabled={disabled}
      onClick={() => onCheckedChange(!checked)}
      className={classNames('toggle-switch', className)}
    />
  )
}
