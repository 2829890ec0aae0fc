/*
 * Draws the options as buttons with the radio role and leaves the choice to the caller: a click or
 * a key only calls `onChange`, and the new `value` comes back as a prop. `targetOf` turns a key
 * into an index, and `moveTo` reports that option and moves the focus to it. Tab reaches only the
 * checked option, so `value` has to be that of one of the options.
 */
import { type KeyboardEvent, useId } from 'react'
import { Button, classNames } from '../foundation/controls'
import './radio-choice-group.css'

export interface RadioChoice<Value extends string> {
  value: Value
  title: string
  description: string
  disabled?: boolean
}

export interface RadioChoiceGroupProps<Value extends string> {
  value: Value
  onChange: (value: Value) => void
  /** Names the group. */
  label: string
  options: readonly RadioChoice<Value>[]
  disabled?: boolean
  /** The arrow keys go on at the other end. */
  wraps?: boolean
  /** Each option carries its value in it. */
  valueAttribute?: `data-${string}`
}

/** One of a few options that each need a sentence. */
export function RadioChoiceGroup<Value extends string>({
  value,
  onChange,
  label,
  options,
  disabled = false,
  wraps = true,
  valueAttribute = 'data-value',
}: RadioChoiceGroupProps<Value>) {
  // Begins the ids of titles and descriptions, so that two groups with the same values on a page
  // don't share them.
  const id = useId()

  function moveTo(event: KeyboardEvent<HTMLButtonElement>, index: number) {
    const target = targetOf(event.key, index, options.length, wraps)
    const option = target === undefined ? undefined : options[target]
    // Other keys, such as Tab, keep their usual effect.
    if (!option) return
    // Comes before the check for a disabled option, so that an arrow key towards one doesn't
    // scroll the page. The choice then stays where it is and doesn't skip ahead.
    event.preventDefault()
    if (option.disabled) return
    onChange(option.value)
    // The index fits because each option draws one radio, in the order of `options`.
    event.currentTarget.parentElement?.querySelectorAll<HTMLElement>('[role=radio]')[target ?? 0]?.focus()
  }

  return (
    <div role="radiogroup" aria-label={label} className="grid gap-2">
      {options.map((option, index) => {
        const checked = option.value === value
        return (
          <Button
            key={option.value}
            type="button"
            variant="none"
            role="radio"
            {...{ [valueAttribute]: option.value }}
            aria-checked={checked}
            aria-labelledby={`${id}-${option.value}-title`}
            aria-describedby={`${id}-${option.value}-description`}
            tabIndex={checked ? 0 : -1}
            disabled={disabled || option.disabled === true}
            className="radio-choice"
            onClick={() => onChange(option.value)}
            onKeyDown={(event) => moveTo(event, index)}
          >
            <span aria-hidden data-state={checked ? 'checked' : 'unchecked'} className={classNames('radio', 'pointer-events-none')} />
            <span className="grid min-w-0 gap-0.5">
              <span id={`${id}-${option.value}-title`} className="font-medium">
                {option.title}
              </span>
              <span id={`${id}-${option.value}-description`} className="text-xs text-fg-muted">
                {option.description}
              </span>
            </span>
          </Button>
        )
      })}
    </div>
  )
}

function targetOf(key: string, index: number, count: number, wraps: boolean): number | undefined {
  switch (key) {
    case 'ArrowDown':
    case 'ArrowRight':
      // From the last of three, (2 + 1) % 3 = 0 leads to the first. Without wrapping the index
      // stays at 2.
      return wraps ? (index + 1) % count : Math.min(index + 1, count - 1)
    case 'ArrowUp':
    case 'ArrowLeft':
      // `count` is added because `%` keeps the sign: from the first of three, (0 + 3 - 1) % 3 = 2,
      // while -1 % 3 would be -1.
      return wraps ? (index + count - 1) % count : Math.max(index - 1, 0)
    case 'Home':
      return 0
    case 'End':
      return count - 1
    default:
      return undefined
  }
}
