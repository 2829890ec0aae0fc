import type { ReactNode } from 'react'
import { Button, classNames, ShortcutKeys } from '../../foundation/controls'
import { ContextMenuItem } from '../../foundation/overlays'
import type { IconComponent } from '../../foundation/page-chrome'
import './add-node-menu.css'

/** Whether a menu is a card of its own, or its entries belong to a context menu around them. */
export type MenuPresentation = 'panel' | 'context-menu'

export interface MenuEntryProps {
  presentation: MenuPresentation
  icon?: IconComponent | undefined
  /** The icon's colour. */
  ink?: string | undefined
  shortcut?: readonly string[] | undefined
  disabled?: boolean
  /** Acts already when the pointer is released, which also ends a drag that led here. */
  onRelease?: boolean
  onSelect: () => void
  className?: string | undefined
  children: ReactNode
}

export function MenuEntry({
  presentation,
  icon: Icon,
  ink,
  shortcut,
  disabled = false,
  onRelease = false,
  onSelect,
  className,
  children,
}: MenuEntryProps) {
  const content = (
    <>
      {Icon && (
        <span className="menu-entry-icon" style={ink ? { color: ink } : undefined}>
          <Icon size={16} />
        </span>
      )}
      {children}
      {shortcut && <ShortcutKeys keys={shortcut} className="menu-end" />}
    </>
  )
  if (presentation === 'context-menu') {
    return (
      <ContextMenuItem disabled={disabled} className={className} onSelect={() => onSelect()}>
        {content}
      </ContextMenuItem>
    )
  }
  return (
    <Button
      type="button"
      variant="none"
      disabled={disabled}
      data-disabled={disabled || undefined}
      className={classNames('menu-item menu-entry', className)}
      onPointerUp={(event) => {
        if (!onRelease || event.button !== 0) return
        event.preventDefault()
        event.stopPropagation()
        onSelect()
      }}
      // A click count of 0 is a press of Enter or Space. Any other click follows a release that has acted already.
      onClick={(event) => {
        if (!onRelease || event.detail === 0) onSelect()
      }}
    >
      {content}
    </Button>
  )
}
