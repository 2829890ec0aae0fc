import { ChevronDown, ChevronUp } from 'lucide-react'
import { useRef } from 'react'
import { clamp } from '#schema/record-reading'
import { isComposingKey } from '../composing-key'
import { useBeforeLeaving } from '../use-before-leaving'
import { classNames } from './class-names'
import { ComposedInput, type ComposedInputProps } from './composed-input'

export interface NumberInputProps extends Omit<ComposedInputProps, 'type' | 'min' | 'max' | 'step' | 'onText' | 'ref'> {
  min?: number | undefined
  max?: number | undefined
  step?: number | undefined
  /** Gets the whole text, in which an input method's digits and points are those of a number. It may not be one yet. */
  onType: (text: string) => void
  onStep?: (value: number) => void
  /** Small arrows for the mouse; the arrow keys step anyway. */
  showsArrows?: boolean
}

/** The browser's own number field drops the "。" that Japanese input types for a point, which makes 25 of 2.5. */
export function NumberInput({
  min,
  max,
  step = 1,
  onType,
  onStep,
  showsArrows = true,
  containerClassName,
  onKeyDown,
  ...props
}: NumberInputProps) {
  const number = readNumber(String(props.value))
  const stepBy = (direction: 1 | -1) => onStep?.(stepNumber(number ?? min ?? 0, direction, { min, max, step }))
  const fieldRef = useRef<HTMLInputElement>(null)
  // The window closes over an open field as if the user had left that.
  useBeforeLeaving(() => {
    fieldRef.current?.blur()
    return false
  })
  const input = (
    <ComposedInput
      ref={fieldRef}
      role="spinbutton"
      inputMode="decimal"
      autoComplete="off"
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={number}
      {...props}
      onText={(text) => onType(foldNumber(text))}
      onKeyDown={(event) => {
        if (isComposingKey(event.nativeEvent)) return
        onKeyDown?.(event)
        const direction = event.key === 'ArrowUp' ? 1 : event.key === 'ArrowDown' ? -1 : 0
        if (direction === 0 || !onStep || event.defaultPrevented) return
        event.preventDefault()
        stepBy(direction)
      }}
    />
  )
  if (!onStep || !showsArrows) return input
  return (
    <span className={classNames('number-input', containerClassName)}>
      {input}
      {!props.disabled && (
        <span aria-hidden className="number-arrows" data-beside-suffix={props.suffix ? '' : undefined}>
          {([1, -1] as const).map((direction) => (
            // The focus stays in the field, which hands in what was typed when it is left.
            <button
              key={direction}
              type="button"
              tabIndex={-1}
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => stepBy(direction)}
            >
              {direction > 0 ? <ChevronUp size={10} /> : <ChevronDown size={10} />}
            </button>
          ))}
        </span>
      )}
    </span>
  )
}

/** Undefined for a text that is no number. */
export function readNumber(text: string | undefined): number | undefined {
  return text?.trim() && Number.isFinite(Number(text)) ? Number(text) : undefined
}

/** A comma stays, so that the text is no number: without it, 2,5 would be 25. */
function foldNumber(text: string): string {
  return text
    .normalize('NFKC')
    .replaceAll('。', '.')
    .replace(/[ー−]/g, '-')
    .replace(/[^\d.,-]/g, '')
}

/** On to the next multiple, counted from the least value, as browsers do. */
function stepNumber(value: number, direction: 1 | -1, range: Pick<NumberInputProps, 'min' | 'max' | 'step'>): number {
  const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY, step = 1 } = range
  const base = Number.isFinite(min) ? min : 0
  const steps = Number(((value - base) / step).toFixed(6))
  const next = base + (direction > 0 ? Math.floor(steps) + 1 : Math.ceil(steps) - 1) * step
  return clamp(Number(next.toFixed(6)), min, max)
}
