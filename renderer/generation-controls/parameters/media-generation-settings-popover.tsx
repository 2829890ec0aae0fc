import { SlidersHorizontal } from 'lucide-react'
import type { ReactNode } from 'react'
import type { MediaAspectRatio } from '#schema/generation/media-aspect-ratios'
import { Button } from '../../foundation/controls'
import { Popover, PopoverContent, PopoverTrigger, WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { ControlTooltip } from '../control-tooltip'
import { AspectRatioOptionsGrid } from './aspect-ratio-selector'
import './parameters.css'

export interface ResolutionChoice {
  value: string
  label: string
  badge?: string
  tooltip?: string
}

export interface MediaGenerationSettingsPopoverProps {
  /** The current settings in a few words each. */
  summaryItems: readonly string[]
  resolutionLabel: string
  resolutionValue: string | undefined
  resolutionOptions: readonly ResolutionChoice[]
  onResolutionChange: (value: string) => void
  aspectRatioLabel: string
  aspectRatioValue: string | undefined
  defaultAspectRatioValue?: string
  aspectRatioOptions?: readonly MediaAspectRatio[]
  /** Stands in place of the choice, when there is none to make. */
  aspectRatioOverrideLabel?: string | undefined
  onAspectRatioChange: (id: MediaAspectRatio['id']) => void
  contentAfterAspectRatio?: ReactNode
  rowsAfterAspectRatio?: readonly { key: string; label: string; control: ReactNode }[]
  /** The settings can still be looked at. */
  disabled?: boolean
}

export function MediaGenerationSettingsPopover({
  summaryItems,
  rowsAfterAspectRatio = [],
  disabled = false,
  ...props
}: MediaGenerationSettingsPopoverProps) {
  const { t } = useI18n()
  const title = t('canvas.prompt.moreSettings')
  const summary = summaryItems.join(' · ')
  return (
    <Popover switchGroup="select">
      <ControlTooltip content={`${title} · ${summary}`} className="flex-none">
        <PopoverTrigger asChild>
          <Button
            type="button"
            variant="ghost"
            size="sm"
            aria-label={`${title}: ${summaryItems.join(', ')}`}
            iconLeft={<SlidersHorizontal size={14} className="text-fg-secondary" />}
            className="px-2 tabular-nums"
          >
            {summary}
          </Button>
        </PopoverTrigger>
      </ControlTooltip>
      <PopoverContent side="top" align="start" collisionPadding={12} aria-label={title} className="generation-settings">
        <h2 className="flex items-center gap-2 font-semibold">
          <SlidersHorizontal size={14} className="text-fg-secondary" />
          {title}
        </h2>
        {props.resolutionOptions.length > 0 && (
          <section>
            <h3 className="setting-label">{props.resolutionLabel}</h3>
            <div role="group" aria-label={props.resolutionLabel} className="grid grid-cols-3 gap-x-1.5 gap-y-2">
              {props.resolutionOptions.map((option) => (
                <ResolutionOption
                  key={option.value}
                  option={option}
                  selected={option.value === props.resolutionValue}
                  disabled={disabled}
                  onSelect={props.onResolutionChange}
                />
              ))}
            </div>
          </section>
        )}
        <section>
          <h3 className="setting-label">{props.aspectRatioLabel}</h3>
          {props.aspectRatioOverrideLabel ?? (
            <AspectRatioOptionsGrid
              label={props.aspectRatioLabel}
              value={props.aspectRatioValue}
              defaultValue={props.defaultAspectRatioValue}
              options={props.aspectRatioOptions}
              disabled={disabled}
              onValueChange={props.onAspectRatioChange}
            />
          )}
        </section>
        {props.contentAfterAspectRatio}
        {rowsAfterAspectRatio.map(({ key, label, control }) => (
          <div key={key} className="flex items-center justify-between gap-3">
            <span className="setting-label mb-0">{label}</span>
            {control}
          </div>
        ))}
      </PopoverContent>
    </Popover>
  )
}

interface ResolutionOptionProps {
  option: ResolutionChoice
  selected: boolean
  disabled: boolean
  onSelect: (value: string) => void
}

function ResolutionOption({ option: { value, label, badge, tooltip }, selected, disabled, onSelect }: ResolutionOptionProps) {
  return (
    <WithTooltip tooltip={tooltip} side="top">
      <Button
        type="button"
        variant="none"
        aria-label={badge ? `${label} ${badge}` : label}
        aria-pressed={selected}
        disabled={disabled}
        className="setting-choice h-8"
        onClick={() => onSelect(value)}
      >
        {label}
        {badge && <span className="setting-choice-badge">{badge}</span>}
      </Button>
    </WithTooltip>
  )
}
