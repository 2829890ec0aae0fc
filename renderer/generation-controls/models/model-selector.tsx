import type { CloudModel } from '#schema/generation/cloud-account'
import {
  classNames,
  Input,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  selectTriggerVariants,
  Spinner,
} from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { ControlTooltip } from '../control-tooltip'
import { CloudDiscountBadge, type PriceDetails } from './cloud-discount-badge'
import { ModelIcon } from './model-icon'
import './model-selector.css'

export interface ModelOption extends PriceDetails {
  value: string
  label: string
  /** Picks the glyph, where `value` isn't the model's id. */
  modelId?: string | undefined
  provider?: string | undefined
  description?: string | undefined
  disabled?: boolean | undefined
}

export interface ModelSelectorProps {
  /** "input" takes any model id that is typed. */
  mode?: 'select' | 'readOnly' | 'input'
  value: string
  options: readonly ModelOption[]
  onValueChange?: (value: string) => void
  /** The current model was picked again. */
  onValueReselect?: (value: string) => void
  loading?: boolean
  loadingLabel?: string
  placeholder?: string
  tooltip?: string | undefined
  tooltipSide?: 'top' | 'bottom'
  /** "compact" is as wide as its name, for a row of controls; "field" fills its place in a form. */
  density?: 'compact' | 'field'
  variant?: 'plain' | 'default' | 'filled'
  truncateTriggerLabel?: boolean
  disabled?: boolean
  ariaLabel: string
}

export function toCloudModelOption({ id, name, discount, pricingState }: CloudModel, description: string): ModelOption {
  return { value: id, label: name, discount, pricingState, description }
}

export function ModelSelector({
  mode = 'select',
  value,
  options,
  onValueChange,
  onValueReselect,
  loading = false,
  loadingLabel,
  placeholder,
  tooltip,
  tooltipSide,
  density = 'compact',
  variant = 'plain',
  truncateTriggerLabel = true,
  disabled = false,
  ariaLabel,
}: ModelSelectorProps) {
  const { t } = useI18n()
  const selected = options.find((option) => option.value === value)
  // A stored model that is no longer offered still shows what it was.
  const shown: ModelOption | undefined = selected ?? (value ? { value, label: value } : undefined)
  const emptyText = placeholder ?? t('canvas.modelSelector.unavailable')
  const size = density === 'compact' ? 'sm' : 'md'
  const explained = {
    content: tooltip,
    side: tooltipSide,
    className: density === 'field' ? 'w-full' : classNames(!truncateTriggerLabel && 'flex-none'),
  }

  if (mode === 'input') {
    return (
      <ControlTooltip {...explained}>
        <span className="model-input">
          <ModelIcon modelId={value} modelName={shown?.label} provider={shown?.provider} />
          <Input
            {...{ value, variant, size, disabled }}
            aria-label={ariaLabel}
            placeholder={emptyText}
            spellCheck={false}
            onChange={(event) => onValueChange?.(event.target.value)}
          />
        </span>
      </ControlTooltip>
    )
  }

  const face = loading ? (
    <span className="model-identity text-fg-muted">
      <Spinner size={14} />
      <span className="truncate">{loadingLabel ?? t('canvas.modelSelector.loading')}</span>
    </span>
  ) : shown ? (
    <ModelIdentity option={shown} />
  ) : (
    <span className="min-w-0 flex-1 truncate text-fg-muted">{emptyText}</span>
  )

  if (mode === 'readOnly' || loading || options.length === 0) {
    const look = selectTriggerVariants({ variant: variant === 'plain' ? 'plain' : 'filled', size, tone: 'none' })
    return (
      <ControlTooltip {...explained}>
        <span role="group" aria-label={ariaLabel} aria-busy={loading} className={classNames(look, 'model-trigger model-trigger-still')}>
          {face}
        </span>
      </ControlTooltip>
    )
  }

  const reselect = (option: ModelOption) => option === selected && !option.disabled && onValueReselect?.(value)
  return (
    <Select {...{ value, variant, size, disabled }} onValueChange={(chosen) => onValueChange?.(chosen)}>
      <ControlTooltip {...explained}>
        <SelectTrigger aria-label={ariaLabel} className="model-trigger">
          {face}
        </SelectTrigger>
      </ControlTooltip>
      <SelectContent collisionPadding={12}>
        {[...(selected ? [selected] : []), ...options.filter((option) => option !== selected)].map((option) => (
          <SelectItem
            key={option.value}
            value={option.value}
            textValue={option.label}
            disabled={option.disabled ?? false}
            className="model-option"
            onPointerUp={() => reselect(option)}
            onKeyDown={({ key }) => (key === 'Enter' || key === ' ') && reselect(option)}
          >
            <ModelIdentity option={option} description={option.description} />
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}

function ModelIdentity({ option, description }: { option: ModelOption; description?: string | undefined }) {
  const { value, modelId = value, label, provider, discount, pricingState } = option
  return (
    <span className="model-identity">
      <span className="model-tile">
        <ModelIcon modelId={modelId} modelName={label} provider={provider} size={14} />
      </span>
      <span className="min-w-0">
        <span className="flex items-center gap-1.5">
          <span className="truncate">{label}</span>
          {discount && <CloudDiscountBadge discount={discount} pricingState={pricingState} />}
        </span>
        {description && <span className="line-clamp-2 text-2xs whitespace-normal text-fg-secondary">{description}</span>}
      </span>
    </span>
  )
}
