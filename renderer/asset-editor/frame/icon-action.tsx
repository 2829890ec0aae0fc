/*
 * Draws a button with only an icon, whose label is both its tooltip and its accessible name.
 */
import type { ReactNode } from 'react'
import { Button, type ButtonProps } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'

export function IconAction({ label, icon, ...button }: ButtonProps & { label: string; icon: ReactNode }) {
  // The caller's props come last and so win over the defaults. The icon gives way while loading.
  return (
    <WithTooltip tooltip={label} side="bottom">
      <Button type="button" variant="ghost" size="icon" aria-label={label} {...button}>
        {!button.loading && icon}
      </Button>
    </WithTooltip>
  )
}
