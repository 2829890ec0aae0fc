import { useState } from 'react'
import { normalizeShotSizeValue, SHOT_SIZE_CANONICAL_VALUES } from '#schema/production/shots/shot-size'
import type { SpreadsheetSource } from '#schema/production/spreadsheet-source'
import { Select, SelectContent, SelectItem, SelectTrigger } from '../../foundation/controls'
import { useDialogText } from '../use-dialog-text'

export interface ShotSizeFieldProps {
  value: string
  spreadsheetSource: SpreadsheetSource | undefined
  disabled: boolean
  onValueChange: (value: string) => void
}

/** In the order of the canonical sizes. */
const SIZE_NAMES = ['extremeWide', 'wide', 'full', 'mediumFull', 'medium', 'mediumClose', 'close', 'closeUp', 'extremeCloseUp'] as const
const SIZES = SHOT_SIZE_CANONICAL_VALUES.map(({ value }) => value)

export function ShotSizeField({ value, spreadsheetSource, disabled, onValueChange }: ShotSizeFieldProps) {
  const text = useDialogText()
  const [open, setOpen] = useState(false)
  const imported = spreadsheetSource?.cells.find(({ mappedField }) => mappedField === 'shotSize')?.value.trim()
  const chosen = normalizeShotSizeValue(value)
  function labelOf(size: string) {
    const name = SIZE_NAMES[SIZES.indexOf(size)]
    return name ? text(`shotSizes.${name}`) : size
  }
  return (
    <>
      {imported && imported !== value && (
        <div title={imported} className="mb-1.5 truncate text-2xs text-fg-muted">
          {imported}
        </div>
      )}
      <Select size="sm" variant="plain" value={chosen} disabled={disabled} open={open} onOpenChange={setOpen} onValueChange={onValueChange}>
        <SelectTrigger aria-label={text('shots.shotSize')} showChevron={false} className="shot-cell">
          {labelOf(chosen)}
        </SelectTrigger>
        {/* A closed select would draw all its items out of sight, for every row that scrolls in. */}
        {open && (
          <SelectContent>
            {(SIZES.includes(chosen) ? SIZES : [chosen, ...SIZES]).map((size) => (
              <SelectItem key={size} value={size}>
                {labelOf(size)}
              </SelectItem>
            ))}
          </SelectContent>
        )}
      </Select>
    </>
  )
}
