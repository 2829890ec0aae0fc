/*
 * Gives tooltips their shared delay, look and layer on top of the Radix primitives. `WithTooltip`
 * joins root, trigger and content for the usual case, and the parts can also be composed by hand.
 * They need a `TooltipProvider` above them.
 */
import { Tooltip as Primitive } from 'radix-ui'
import type { ComponentProps, ReactElement, ReactNode } from 'react'
import { classNames } from '../controls/class-names'
import { usePortalContentLayerStyle } from './portal-layer'
import './surface.css'

export function TooltipProvider({ delayDuration = 400, ...props }: ComponentProps<typeof Primitive.Provider>) {
  return <Primitive.Provider delayDuration={delayDuration} {...props} />
}

export const Tooltip = Primitive.Root

export const TooltipTrigger = Primitive.Trigger

export interface TooltipContentProps extends ComponentProps<typeof Primitive.Content> {
  container?: HTMLElement | null | undefined
}

/**
 * `collisionPadding` stands before the spread, so a caller can change it; the layer's z-index
 * comes after the caller's style and wins.
 */
export function TooltipContent({ container, sideOffset = 6, style, className, ...props }: TooltipContentProps) {
  const layerStyle = usePortalContentLayerStyle()
  return (
    <Primitive.Portal container={container}>
      <Primitive.Content
        data-slot="tooltip-content"
        collisionPadding={8}
        {...props}
        sideOffset={sideOffset}
        className={classNames('tooltip', className)}
        style={{ ...style, ...layerStyle }}
      />
    </Primitive.Portal>
  )
}

export interface WithTooltipProps extends Omit<TooltipContentProps, 'children' | 'content'> {
  /** The text of the tooltip; without one there is none. */
  tooltip: ReactNode
  /**
   * Has to be one element that accepts props and a ref, because `asChild` merges the trigger into
   * it.
   */
  children: ReactElement
}

/** A control that explains itself when the pointer rests on it. The tooltip goes as soon as the pointer leaves. */
export function WithTooltip({ tooltip, children, ...props }: WithTooltipProps) {
  // An empty string or null also means no tooltip. Going from text to none changes the tree around
  // the control, so React mounts it anew and its own state is lost.
  if (!tooltip) return children
  return (
    <Tooltip disableHoverableContent>
      <TooltipTrigger asChild>{children}</TooltipTrigger>
      <TooltipContent {...props}>{tooltip}</TooltipContent>
    </Tooltip>
  )
}
