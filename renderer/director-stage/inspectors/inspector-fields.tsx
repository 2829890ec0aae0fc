/*
 * Holds the labelled inputs that the inspectors are built from, along with the conversion between
 * stored radians and shown degrees. The fields are controlled: they display the value they are
 * given and report a change through onChange without keeping it. Sliders clamp only the position
 * of their handle, so a stored value outside the range is still shown as text and is not altered
 * by being displayed.
 */
import type { ComponentProps } from 'react'
import type { Vector3 } from '#schema/production/director-stage/director-stage'
import { clamp } from '#schema/record-reading'
import { Field, Input, Slider, ToggleSwitch } from '../../foundation/controls'
import { ChoiceSelect } from '../../foundation/controls/choice-select'
import { useI18n } from '../../foundation/texts/i18n'

export const toDegrees = (radians: number) => (radians * 180) / Math.PI
export const toRadians = (degrees: number) => (degrees * Math.PI) / 180

/**
 * Rounds to two decimals and drops trailing zeros: 1.256 gives 1.26, and 2 gives 2.
 */
const formatValue = (value: number) => `${Math.round(value * 100) / 100}`

interface Range {
  min: number
  max: number
  step: number
}

interface SliderFieldProps extends Range {
  label: string
  value: number
  /**
   * Replaces the two-decimal text where a value reads better in another form, such as a
   * percentage.
   */
  valueText?: string
  onChange: (value: number) => void
}

/**
 * With a range up to 10, a value of 12 puts the handle at 10 while the text still says 12.
 */
export function SliderField({ label, value, valueText = formatValue(value), onChange, ...range }: SliderFieldProps) {
  return (
    <div>
      <div className="field-label flex w-auto justify-between">
        {label}
        <span className="text-fg tabular-nums">{valueText}</span>
      </div>
      <Slider {...{ label, valueText }} {...range} value={clamp(value, range.min, range.max)} onValueChange={onChange} />
    </div>
  )
}

interface VectorEditorProps {
  label: string
  value: Vector3
  /** The value is in radians and shown in degrees. */
  degrees?: boolean
  /**
   * Given in the unit that is shown, so in degrees when degrees is set. It replaces the default
   * range for either unit.
   */
  range?: Range
  onChange: (value: Vector3) => void
}

const METERS = { min: -50, max: 50, step: 0.1 }
const DEGREES = { min: -180, max: 180, step: 1 }

/** Moving one axis leaves the other two exactly as they are. */
export function VectorEditor({ label, value, degrees = false, range = degrees ? DEGREES : METERS, onChange }: VectorEditorProps) {
  const [x, y, z] = value
  // Only the entered axis is converted, so 90 degrees is stored as about 1.571. The others are
  // passed on as stored, because a trip through degrees and back could shift them by a rounding
  // error.
  function change(axis: number, entered: number) {
    const next = degrees ? toRadians(entered) : entered
    onChange([axis === 0 ? next : x, axis === 1 ? next : y, axis === 2 ? next : z])
  }
  return (
    <div role="group" aria-label={label}>
      <div className="field-label">{label}</div>
      {value.map((stored, axis) => {
        // The shown value stays unclamped for the text: 3.5 radians reads 200.54 while the handle
        // rests at 180.
        const [name, shown] = ['XYZ'[axis], degrees ? toDegrees(stored) : stored]
        return (
          <div key={name} className="grid h-6 grid-cols-[1rem_minmax(0,1fr)_3rem] items-center gap-1 text-xs">
            <span className="text-fg-muted">{name}</span>
            <Slider
              label={`${label} ${name}`}
              {...range}
              value={clamp(shown, range.min, range.max)}
              valueText={formatValue(shown)}
              onValueChange={(entered) => change(axis, entered)}
            />
            <span className="text-right tabular-nums">{formatValue(shown)}</span>
          </div>
        )
      })}
    </div>
  )
}

/**
 * Reports the text on each edit, untrimmed, and an empty name is passed on too.
 */
export function NameField({ name, onChange }: { name: string; onChange: (name: string) => void }) {
  const { t } = useI18n()
  return (
    <Field label={t('directorStage.inspector.name')}>
      <Input value={name} onChange={({ target }) => onChange(target.value)} />
    </Field>
  )
}

/**
 * The type parameter carries the exact set of choices through to onChange, so callers get back one
 * of their own values and not a plain string.
 */
export function ChoiceField<Choice extends string>(props: ComponentProps<typeof ChoiceSelect<Choice>>) {
  return (
    <Field label={props.label}>
      <ChoiceSelect {...props} />
    </Field>
  )
}

/**
 * The surrounding label element makes the text part of the switch's click area.
 */
export function ToggleRow({ label, active, onChange }: { label: string; active: boolean; onChange: (active: boolean) => void }) {
  return (
    <label className="flex items-center justify-between gap-2">
      {label}
      <ToggleSwitch label={label} checked={active} onCheckedChange={onChange} />
    </label>
  )
}
