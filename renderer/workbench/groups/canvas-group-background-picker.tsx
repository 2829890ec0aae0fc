/*
 * Shows the group's current colour as a swatch on a toolbar button, which opens a popover with one
 * radio swatch for each colour. The chosen id goes straight to `onChange`; the colour itself stays
 * with the caller, and only the popover's open state is kept here. Closing depends on how the
 * choice was made: a pointer click has a `detail` of at least 1 and closes the popover, while a
 * click that the keyboard brings about has 0 and leaves it open.
 */
import { type CSSProperties, useState } from 'react'
import type { CanvasGroupColor } from '#schema/canvas/canvas-document'
import { Button, Radio, RadioGroup } from '../../foundation/controls'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { ToolbarTooltip } from '../chrome/toolbar-tooltip'
import './canvas-groups.css'

/** In the order in which users see them. */
const canvasGroupBackgroundOptions = [
  { id: 'gray', swatch: 'var(--fill-secondary)' },
  { id: 'green', swatch: 'var(--product-palette-green)' },
  { id: 'yellow', swatch: 'var(--product-palette-yellow)' },
  { id: 'red', swatch: 'var(--product-palette-red)' },
  { id: 'blue', swatch: 'var(--product-palette-blue)' },
  { id: 'purple', swatch: 'var(--product-palette-purple)' },
] as const satisfies readonly { id: CanvasGroupColor; swatch: string }[]

export interface CanvasGroupBackgroundPickerProps {
  /**
   * Undefined shows as gray, without `onChange` being called for it.
   */
  value: CanvasGroupColor | undefined
  onChange: (color: CanvasGroupColor) => void
}

export function CanvasGroupBackgroundPicker({ value, onChange }: CanvasGroupBackgroundPickerProps) {
  const { t } = useI18n()
  const [open, setOpen] = useState(false)
  const label = t('canvas.groups.backgroundColor.label')
  // Falls back to the first option, so the order of the list also decides the default. Gray must
  // stay first to agree with `CanvasGroupFrame`, which marks a group without a colour as gray.
  const current = canvasGroupBackgroundOptions.find(({ id }) => id === value) ?? canvasGroupBackgroundOptions[0]
  return (
    <Popover switchGroup="select" open={open} onOpenChange={setOpen}>
      <ToolbarTooltip label={label} hidden={open}>
        <PopoverTrigger asChild>
          <Button type="button" variant="ghost" size="icon" aria-label={label}>
            <span className="canvas-group-swatch" style={toSwatchStyle(current.swatch)} />
          </Button>
        </PopoverTrigger>
      </ToolbarTooltip>
      <PopoverContent side="top" aria-label={label}>
        <RadioGroup
          aria-label={label}
          value={current.id}
          onValueChange={(id) => onChange(id as CanvasGroupColor)}
          className="grid-cols-3 gap-3"
        >
          {canvasGroupBackgroundOptions.map(({ id, swatch }) => (
            <ToolbarTooltip key={id} label={t(`canvas.groups.backgroundColor.${id}`)}>
              <Radio
                value={id}
                aria-label={t(`canvas.groups.backgroundColor.${id}`)}
                className="canvas-group-swatch"
                style={toSwatchStyle(swatch)}
                // Arrow keys choose, too, and go on to the next colour.
                onClick={(event) => event.detail > 0 && setOpen(false)}
              />
            </ToolbarTooltip>
          ))}
        </RadioGroup>
      </PopoverContent>
    </Popover>
  )
}

/**
 * The cast is needed because `CSSProperties` knows no custom properties.
 */
const toSwatchStyle = (swatch: string) => ({ '--swatch': swatch }) as CSSProperties
