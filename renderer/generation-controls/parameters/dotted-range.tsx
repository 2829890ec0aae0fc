import type { CSSProperties } from 'react'
import { Button } from '../../foundation/controls'
import './parameters.css'

export interface RangeMark {
  value: number
  /** Printed under the mark. */
  label?: string | undefined
  accessibleLabel: string
}

interface DottedRangeProps {
  /** The index of the current mark. */
  value: number
  marks: readonly RangeMark[]
  label: string
  /** Read aloud, and shown above the thumb while it is held or has the focus. */
  valueText: string
  describedBy?: string | undefined
  disabled: boolean
  onChange: (index: number) => void
}

/** More dots than this would run into a line. */
const MAX_DOTS = 61

/** A slider that stops only at its marks, which stand equally far apart whatever their values. */
export function DottedRange({ value, marks, label, valueText, describedBy, disabled, onChange }: DottedRangeProps) {
  const last = marks.length - 1
  const placeOf = (index: number) => `${last > 0 ? (index / last) * 100 : 0}%`
  return (
    <div className="dotted-range" style={{ '--place': placeOf(value) } as CSSProperties}>
      <input
        type="range"
        min={0}
        max={Math.max(last, 0)}
        step={1}
        value={value}
        disabled={disabled}
        aria-label={label}
        aria-valuetext={valueText}
        aria-describedby={describedBy}
        onChange={(event) => onChange(event.target.valueAsNumber)}
      />
      <div aria-hidden className="dotted-range-track">
        {marks.map(
          (mark, index) =>
            (mark.label || marks.length <= MAX_DOTS) && (
              <i key={mark.value} data-labelled={Boolean(mark.label)} data-passed={index <= value} style={{ left: placeOf(index) }} />
            ),
        )}
        <span className="dotted-range-thumb">
          <span>{valueText}</span>
        </span>
      </div>
      <div className="dotted-range-labels">
        {marks.map(
          (mark, index) =>
            mark.label && (
              <Button
                key={mark.value}
                type="button"
                variant="none"
                tabIndex={-1}
                aria-label={mark.accessibleLabel}
                aria-pressed={index === value}
                disabled={disabled}
                style={{ left: placeOf(index) }}
                onClick={() => onChange(index)}
              >
                {mark.label}
              </Button>
            ),
        )}
      </div>
    </div>
  )
}
