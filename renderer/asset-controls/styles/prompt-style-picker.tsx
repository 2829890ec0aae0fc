import { ArrowLeftRight, Palette } from 'lucide-react'
import type { Ref } from 'react'
import { Button } from '../../foundation/controls'
import { ImageWithFallback } from '../../foundation/media'
import { useSwitchableOverlay } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { ControlTooltip } from '../../generation-controls'
import { buildStyleOptions, chosenStyleValue, type StyleSources } from './style-choice'
import { StylePickerPanel } from './style-picker-panel'
import './styles.css'

export interface PromptStylePickerProps extends StyleSources {
  disabled?: boolean
  /** The canvas whose wheel the panel belongs to. */
  wheelSurfaceId?: string | undefined
  triggerSize?: 'compact' | 'card'
  /** Another way to choose a style, below the list. */
  hint?: string | undefined
  onCreateCustomStyle?: (() => void) | undefined
  /** `updatePolicyStyle` makes a policy of the value. */
  onValueChange: (value: string) => void
}

/** Chooses the style of one generation. It stores nothing itself. */
export function PromptStylePicker({
  disabled = false,
  wheelSurfaceId,
  triggerSize = 'compact',
  hint,
  onCreateCustomStyle,
  onValueChange,
  ...sources
}: PromptStylePickerProps) {
  const { t } = useI18n()
  const { open, onOpenChange, triggerRef, contentRef } = useSwitchableOverlay({ group: 'select' })
  const options = buildStyleOptions(sources, t)
  const value = chosenStyleValue(sources)
  const { previewUrl, label = t('canvas.prompt.style.customOverride') } = options.find((option) => option.value === value) ?? {}
  const name = `${t('canvas.prompt.style.label')} · ${label}`
  const preview = (
    <span className="grid gap-1.5">
      {previewUrl && <ImageWithFallback src={previewUrl} alt="" className="aspect-3/4 w-36 rounded-sm object-cover" />}
      {name}
    </span>
  )
  return (
    <>
      <ControlTooltip content={disabled ? t('canvas.prompt.disabled.generating') : preview} className="flex-none">
        <Button
          ref={triggerRef as Ref<HTMLButtonElement>}
          type="button"
          variant="ghost"
          aria-label={name}
          aria-haspopup="dialog"
          aria-expanded={open}
          disabled={disabled}
          data-size={triggerSize}
          className="style-trigger"
          onClick={() => onOpenChange(!open)}
        >
          <span className="style-trigger-picture">
            {previewUrl ? (
              <ImageWithFallback src={previewUrl} alt="" sourceDetail="thumbnail" className="size-full object-cover" />
            ) : (
              <Palette size={16} />
            )}
            <span className="style-trigger-swap">
              <ArrowLeftRight size={14} />
            </span>
          </span>
          {triggerSize === 'compact' && <span className="max-w-28 truncate py-1 text-xs">{label}</span>}
        </Button>
      </ControlTooltip>
      {open && (
        <StylePickerPanel
          {...{ options, value, label, disabled, wheelSurfaceId, triggerRef, contentRef, hint, onCreateCustomStyle, onValueChange }}
          onClose={() => onOpenChange(false)}
        />
      )}
    </>
  )
}
