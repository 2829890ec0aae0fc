/*
 * Supplies the pieces from which the rail is put together: a panel, an icon button and a divider.
 * They keep no state, so the caller decides what is active and what a click does.
 */
import type { ReactNode } from 'react'
import { Button } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import type { IconComponent } from '../../foundation/page-chrome'
import './app-rail.css'

export interface AppRailPanelProps {
  position: 'top' | 'bottom'
  children: ReactNode
}

/** A narrow panel that floats over the left edge of every view. */
export function AppRailPanel({ position, children }: AppRailPanelProps) {
  return (
    <div data-position={position} className="rail">
      {children}
    </div>
  )
}

export interface AppRailButtonProps {
  icon: IconComponent
  /**
   * The button draws only an icon, so this text is both its tooltip and its accessible name.
   */
  label: string
  /** What it opens is on screen. */
  active?: boolean
  onClick: () => void
}

/**
 * An inactive button gets undefined, which makes React leave aria-current out altogether.
 */
export function AppRailButton({ icon: Icon, label, active = false, onClick }: AppRailButtonProps) {
  return (
    <WithTooltip tooltip={label} side="right">
      <Button
        type="button"
        variant="none"
        aria-label={label}
        aria-current={active ? 'page' : undefined}
        className="rail-button"
        onClick={onClick}
      >
        <Icon size={20} />
      </Button>
    </WithTooltip>
  )
}

/**
 * Purely visual, hence hidden from screen readers.
 */
export const AppRailDivider = () => <span aria-hidden className="rail-divider" />
