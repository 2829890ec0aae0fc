import { Ellipsis } from 'lucide-react'
import { Fragment, type MouseEvent, memo, type ReactNode, type RefObject, type SyntheticEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { Button, type ButtonProps } from '../controls'
import {
  ActionMenu,
  ActionMenuContent,
  ActionMenuTrigger,
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuSeparator,
  ContextMenuTrigger,
  DropdownMenuItem,
  DropdownMenuSeparator,
} from '../overlays'
import type { IconComponent } from './icon-component'

/** One item of an entity's menu. Its text is translated already. */
export interface EntityAction {
  id: string
  label: string
  icon?: IconComponent | undefined
  disabled?: boolean | undefined
  /** Red, and listed last. */
  destructive?: boolean | undefined
  separatorBefore?: boolean | undefined
  onSelect: () => void
}

export interface EntityMenuItemsProps {
  actions: readonly EntityAction[]
  /** For a context menu instead of a drop-down menu. */
  contextMenu?: boolean
  /** Gets the focus before an action is run, so that a dialog which the action opens can give it back. */
  origin?: RefObject<HTMLElement | null>
}

export function EntityMenuItems({ actions, contextMenu = false, origin }: EntityMenuItemsProps) {
  const Item = contextMenu ? ContextMenuItem : DropdownMenuItem
  const Separator = contextMenu ? ContextMenuSeparator : DropdownMenuSeparator
  function run(action: EntityAction) {
    origin?.current?.focus({ preventScroll: true })
    action.onSelect()
  }
  const ordered = [...actions.filter((action) => !action.destructive), ...actions.filter((action) => action.destructive)]
  return ordered.map((action, index) => {
    const { id, label, icon: Icon, disabled = false, destructive = false, separatorBefore } = action
    const before = ordered[index - 1]
    return (
      <Fragment key={id}>
        {before && (separatorBefore || (destructive && !before.destructive)) && <Separator />}
        <Item disabled={disabled} destructive={destructive} onSelect={() => run(action)}>
          {Icon && <Icon size={16} />}
          {label}
        </Item>
      </Fragment>
    )
  })
}

export interface EntityMoreMenuProps {
  actions: readonly EntityAction[]
  /** Names the button. */
  label: string
  triggerClassName?: string | undefined
  triggerSize?: ButtonProps['size']
  triggerVariant?: ButtonProps['variant']
}

/** The button with three dots. Its menu opens when the pointer rests on it. */
export function EntityMoreMenu({ actions, ...props }: EntityMoreMenuProps) {
  const [used, setUsed] = useState(false)
  return <MoreMenu {...props} actions={used ? actions : NO_ACTIONS} onUse={setUsed} />
}

const NO_ACTIONS: readonly EntityAction[] = []

/** Hundreds of these stand in a library; those that were never opened take no part in its updates. */
const MoreMenu = memo(function MoreMenu({
  actions,
  label,
  triggerClassName,
  triggerSize = 'icon',
  triggerVariant = 'plain',
  onUse,
}: EntityMoreMenuProps & { onUse: (used: true) => void }) {
  const triggerRef = useRef<HTMLButtonElement>(null)
  return (
    <span className="library-entity-control inline-flex" onClick={stop} onDoubleClick={stop}>
      <ActionMenu openOn="hover" onOpenChange={(open) => open && onUse(true)}>
        <ActionMenuTrigger asChild ref={triggerRef}>
          <Button type="button" variant={triggerVariant} size={triggerSize} aria-label={label} className={triggerClassName}>
            <Ellipsis />
          </Button>
        </ActionMenuTrigger>
        <ActionMenuContent align="end" sideOffset={6} className={MENU_LOOK}>
          <EntityMenuItems actions={actions} origin={triggerRef} />
        </ActionMenuContent>
      </ActionMenu>
    </span>
  )
})

export interface EntityContextMenuProps {
  actions: readonly EntityAction[]
  /** Called before the menu opens. */
  onContextSelect?: (() => void) | undefined
  /** The card or row that the menu belongs to. */
  children: ReactNode
}

export function EntityContextMenu({ actions, onContextSelect, children }: EntityContextMenuProps) {
  const [used, setUsed] = useState(false)
  const triggerRef = useRef<HTMLSpanElement>(null)
  const originRef = useRef<HTMLElement>(null)

  function open(event: MouseEvent) {
    event.preventDefault()
    event.stopPropagation()
    onContextSelect?.()
    originRef.current = document.activeElement as HTMLElement | null
    const { clientX, clientY } = event
    // The menu is made with its first use, because a library holds hundreds. Its trigger then hears of the gesture.
    flushSync(() => setUsed(true))
    triggerRef.current?.dispatchEvent(new window.MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX, clientY }))
  }

  return (
    <>
      <div className="min-w-0" onContextMenu={open}>
        {children}
      </div>
      {used && (
        <ContextMenu modal={false}>
          <ContextMenuTrigger ref={triggerRef} hidden onContextMenu={stop} />
          <ContextMenuContent className={MENU_LOOK} onClick={stop}>
            <EntityMenuItems actions={actions} contextMenu origin={originRef} />
          </ContextMenuContent>
        </ContextMenu>
      )}
    </>
  )
}

// While a menu fades out, the pointer still on it would take the focus from what its item has just opened.
const MENU_LOOK = 'min-w-44 data-[state=closed]:pointer-events-none'

const stop = (event: SyntheticEvent) => event.stopPropagation()
