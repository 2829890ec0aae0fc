import { Maximize2, Minimize2 } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { Button, classNames } from '../controls'
import './expandable-bottom-panel.css'

export interface ExpandableBottomPanelProps extends ComponentProps<'section'> {
  /** The accessible name. */
  'aria-label': string
  /** The collapsed panel's place in the window, in pixels: the middle of its upper edge. */
  collapsedLeft: number
  collapsedTop: number
  collapsedWidth: number
  /** As high as the content without it. */
  collapsedHeight?: number | undefined
  /** Such as "42vh". */
  collapsedMaxHeight?: number | string | undefined
  /** Fills most of the window. */
  expanded: boolean
  onExpandedChange: (expanded: boolean) => void
  expandLabel: string
  collapseLabel: string
  showExpandControl?: boolean
  /** Stands before the control that expands the panel. */
  firstRow?: ReactNode
  /** Lies over the other controls of the canvas also while it is collapsed. */
  elevatedWhenCollapsed?: boolean
  portalContainer?: HTMLElement | null | undefined
}

/** A panel that belongs to a node and can grow to most of the window. Escape brings it back to its size. */
export function ExpandableBottomPanel({
  collapsedLeft,
  collapsedTop,
  collapsedWidth,
  collapsedHeight,
  collapsedMaxHeight,
  expanded,
  onExpandedChange,
  expandLabel,
  collapseLabel,
  showExpandControl = true,
  firstRow,
  elevatedWhenCollapsed = false,
  portalContainer,
  className,
  style,
  onKeyDown,
  onPointerDown,
  children,
  ...props
}: ExpandableBottomPanelProps) {
  const Icon = expanded ? Minimize2 : Maximize2
  const place = {
    left: collapsedLeft,
    top: collapsedTop,
    width: collapsedWidth,
    height: collapsedHeight,
    maxHeight: collapsedMaxHeight,
  }
  const panel = (
    <section
      // A press on its title row keeps Escape with it.
      tabIndex={expanded ? -1 : undefined}
      {...props}
      data-expanded={expanded}
      data-elevated={expanded || elevatedWhenCollapsed}
      className={classNames('expandable-panel', className)}
      style={{ ...style, ...(!expanded && place) }}
      onPointerDown={(event) => {
        onPointerDown?.(event)
        event.stopPropagation()
      }}
      onKeyDown={(event) => {
        onKeyDown?.(event)
        if (event.key !== 'Escape' || !expanded || event.defaultPrevented || event.nativeEvent.isComposing) return
        event.preventDefault()
        event.stopPropagation()
        onExpandedChange(false)
      }}
    >
      <div className="flex flex-none items-center gap-1.5">
        <div className="min-w-0 flex-1">{firstRow}</div>
        {showExpandControl && (
          <Button
            type="button"
            variant="ghostSecondary"
            size="iconSm"
            aria-label={expanded ? collapseLabel : expandLabel}
            className="self-start"
            onClick={() => onExpandedChange(!expanded)}
          >
            <Icon size={14} />
          </Button>
        )}
      </div>
      {children}
    </section>
  )
  return portalContainer ? createPortal(panel, portalContainer) : panel
}
