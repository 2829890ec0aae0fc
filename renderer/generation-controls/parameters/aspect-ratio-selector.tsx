import { Check, ChevronDown, Scan } from 'lucide-react'
import { DEFAULT_IMAGE_ASPECT_RATIO_ID, MEDIA_ASPECT_RATIOS, type MediaAspectRatio } from '#schema/generation/media-aspect-ratios'
import { Button } from '../../foundation/controls'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/overlays'
import { type Translate, useI18n } from '../../foundation/texts/i18n'
import './parameters.css'

export interface AspectRatioChoiceProps {
  value: string | undefined
  /** Shown when `value` isn't offered. */
  defaultValue?: string | undefined
  label: string
  options?: readonly MediaAspectRatio[] | undefined
  disabled?: boolean | undefined
  onValueChange: (id: MediaAspectRatio['id']) => void
}

export function getMediaAspectRatioLabel(id: string, t: Translate): string {
  return id === 'auto' ? t('canvas.aspectRatios.auto') : id
}

export function AspectRatioSelector({ compact = false, ...choice }: AspectRatioChoiceProps & { compact?: boolean }) {
  const { t } = useI18n()
  const current = resolveCurrentAspectRatio(choice)
  return (
    <Popover switchGroup="select">
      <PopoverTrigger asChild>
        <Button
          type="button"
          variant={compact ? 'ghost' : 'secondary'}
          size={compact ? 'sm' : 'md'}
          aria-label={current ? `${choice.label}: ${getMediaAspectRatioLabel(current.id, t)}` : choice.label}
          disabled={choice.disabled ?? false}
          iconLeft={compact && current && <AspectRatioIcon ratio={current} />}
          iconRight={<ChevronDown size={14} className="text-fg-muted" />}
        >
          {current && getMediaAspectRatioLabel(current.id, t)}
        </Button>
      </PopoverTrigger>
      <AspectRatioPopoverContent {...choice} />
    </Popover>
  )
}

export const AspectRatioPopoverContent = (choice: AspectRatioChoiceProps) => (
  <PopoverContent side="top" align="start" collisionPadding={12} aria-label={choice.label} className="generation-settings">
    <section>
      <h3 className="setting-label">{choice.label}</h3>
      <AspectRatioOptionsGrid {...choice} />
    </section>
  </PopoverContent>
)

export function AspectRatioOptionsGrid(props: AspectRatioChoiceProps) {
  const { label, options = MEDIA_ASPECT_RATIOS, disabled = false, onValueChange } = props
  const { t } = useI18n()
  const current = resolveCurrentAspectRatio(props)
  return (
    <div
      role="group"
      aria-label={label}
      className={`grid gap-1.5 ${options.length <= 3 ? 'grid-cols-3' : options.length === 6 ? 'grid-cols-6' : 'grid-cols-5'}`}
    >
      {options.map((option) => (
        <Button
          key={option.id}
          type="button"
          variant="none"
          aria-pressed={option === current}
          disabled={disabled}
          className="setting-choice h-12 flex-col gap-1"
          onClick={() => onValueChange(option.id)}
        >
          <AspectRatioIcon ratio={option} />
          {getMediaAspectRatioLabel(option.id, t)}
          {option === current && <Check size={11} className="absolute top-1 right-1" />}
        </Button>
      ))}
    </div>
  )
}

/** A frame of that very shape. */
function AspectRatioIcon({ ratio: { id, width, height } }: { ratio: MediaAspectRatio }) {
  if (id === 'auto') return <Scan size={16} />
  const scale = 14 / Math.max(width, height)
  const frame = { x: 8 - (width * scale) / 2, y: 8 - (height * scale) / 2, width: width * scale, height: height * scale }
  return (
    <svg aria-hidden width={16} height={16} viewBox="0 0 16 16" className="flex-none">
      <rect {...frame} rx={1.5} fill="none" stroke="currentColor" strokeWidth={1.2} />
    </svg>
  )
}

function resolveCurrentAspectRatio({
  value,
  defaultValue = DEFAULT_IMAGE_ASPECT_RATIO_ID,
  options = MEDIA_ASPECT_RATIOS,
}: AspectRatioChoiceProps) {
  return options.find(({ id }) => id === value) ?? options.find(({ id }) => id === defaultValue)
}
