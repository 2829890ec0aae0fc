/*
 * Draws a plain labelled command as a MenuEntry; onRelease stays off, so in a panel it acts on the
 * click.
 */
import type { IconComponent } from '../../foundation/page-chrome'
import { MenuEntry, type MenuPresentation } from './menu-entry'

export interface MenuActionProps {
  presentation: MenuPresentation
  icon: IconComponent
  label: string
  shortcut?: readonly string[]
  disabled?: boolean
  onSelect: () => void
}

export function MenuAction({ label, ...entry }: MenuActionProps) {
  return <MenuEntry {...entry}>{label}</MenuEntry>
}
