import { type KeyboardEvent, useId, useState } from 'react'
import { clamp } from '#schema/record-reading'
import { NumberInput, readNumber } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { DottedRange } from './dotted-range'
import { commonDurationStep, nearestVideoDuration, videoDurationTicks } from './duration-steps'

export interface VideoDurationControlProps {
  value: number
  /** Those that the model accepts. No other is ever reported. */
  durations: readonly number[]
  disabled?: boolean
  onChange: (seconds: number) => void
}

export function VideoDurationControl({ value, durations, disabled = false, onChange }: VideoDurationControlProps) {
  const { t } = useI18n()
  const hintId = useId()
  // "1" may be the beginning of "12".
  const [typed, setTyped] = useState<string>()
  const offered = [...new Set(durations)].filter(Number.isFinite).sort((left, right) => left - right)
  const shown = nearestVideoDuration(offered, value)
  const isLocked = disabled || offered.length < 2
  const step = commonDurationStep(offered)
  const ticks = videoDurationTicks(offered)
  const suffix = t('canvas.videoControls.secondsSuffix')

  function report(seconds: number | undefined) {
    setTyped(undefined)
    if (!isLocked && seconds !== undefined) onChange(nearestVideoDuration(offered, seconds))
  }

  function type(text: string) {
    const seconds = readNumber(text)
    if (seconds !== undefined && offered.includes(seconds)) report(seconds)
    else setTyped(text)
  }

  function press(event: KeyboardEvent) {
    if (event.key === 'Enter') report(readNumber(typed))
    if (event.key === 'Escape') setTyped(undefined)
    if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown') return
    event.preventDefault()
    const from = offered.indexOf(nearestVideoDuration(offered, readNumber(typed) ?? shown))
    report(offered[clamp(from + (event.key === 'ArrowUp' ? 1 : -1), 0, offered.length - 1)])
  }

  return (
    // Digits and arrows would be shortcuts of the canvas. Tab goes on to the popover, which keeps the focus inside.
    <section onKeyDown={(event) => event.key !== 'Tab' && event.stopPropagation()}>
      <div className="flex items-center gap-2">
        <h3 className="setting-label mb-0">{t('canvas.videoControls.duration')}</h3>
        <span id={hintId} className="flex-1 text-2xs text-fg-muted">
          {!isLocked &&
            (step
              ? interpolateMessage(t('canvas.videoControls.durationStep'), { step })
              : t('canvas.videoControls.durationSupportedSteps'))}
        </span>
        <NumberInput
          size="sm"
          min={offered[0]}
          max={offered.at(-1)}
          value={typed ?? shown}
          disabled={isLocked}
          aria-label={t('canvas.videoControls.duration')}
          className="duration-field"
          onType={type}
          onBlur={() => report(readNumber(typed))}
          onKeyDown={press}
        />
        <span className="text-xs text-fg-muted">{suffix}</span>
      </div>
      <DottedRange
        value={Math.max(offered.indexOf(shown), 0)}
        marks={offered.map((seconds) => ({
          value: seconds,
          label: ticks.includes(seconds) ? String(seconds) : undefined,
          accessibleLabel: `${seconds} ${suffix}`,
        }))}
        label={t('canvas.videoControls.durationSlider')}
        valueText={`${shown}${suffix}`}
        describedBy={hintId}
        disabled={isLocked}
        onChange={(index) => report(offered[index])}
      />
    </section>
  )
}
