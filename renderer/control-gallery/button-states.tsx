/*
 * Shows the button variants against their states as a table, with a heading row above one row per
 * variant.
 */
import { Button, type ButtonProps } from '../foundation/controls'

const VARIANTS: [ButtonProps['variant'], string][] = [
  ['default', 'Generate'],
  ['secondary', 'Import'],
  ['outline', 'Choose'],
  ['ghost', 'View all'],
  ['ghostSecondary', 'Details'],
  ['plain', 'Sort'],
  ['danger', 'Delete'],
  ['link', 'Learn more'],
]

/**
 * The classes show hover, press and focus without a pointer or keyboard. The six entries must
 * match `grid-cols-6` below: a seventh would push each row's last button onto the next line.
 */
const STATES: [string, ButtonProps][] = [
  ['Rest', {}],
  ['Hover', { className: 'is-hover' }],
  ['Pressed', { className: 'is-hover is-pressed' }],
  ['Focus', { className: 'is-focus' }],
  ['Busy', { loading: true }],
  ['Disabled', { disabled: true }],
]

export function ButtonStates() {
  return (
    <div className="grid grid-cols-6 justify-items-start gap-x-2.5 gap-y-3">
      {STATES.map(([state]) => (
        <span key={state} className="text-2xs text-fg-muted">
          {state}
        </span>
      ))}
      {VARIANTS.flatMap(([variant, label]) =>
        STATES.map(([state, props]) => (
          <Button key={`${variant} ${state}`} variant={variant} {...props}>
            {label}
          </Button>
        )),
      )}
    </div>
  )
}
