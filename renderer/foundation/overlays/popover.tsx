/*
 * Wraps the Radix popover so that popovers of one group replace each other and stack by the order
 * in which they open. The root takes its open state and two element references from
 * `useSwitchableOverlay` and shares them through a context. Trigger and content fill those
 * references, which lets the group tell a nested popover from a rival. On closing, the content
 * reads a shared flag to decide whether the focus may return to the trigger.
 */
import { Popover as Primitive } from 'radix-ui'
import { type ComponentProps, createContext, type Ref, type RefObject, useContext, useMemo } from 'react'
import { classNames } from '../controls/class-names'
import { useFloatingSurfaceBoundary, useFloatingSurfaceBoundaryRef } from './floating-surface-boundary'
import { leaveMovedFocus } from './leave-moved-focus'
import { mergeRefs } from './merge-refs'
import { usePortalContentLayerStyle } from './portal-layer'
import './surface.css'
import { useSwitchableOverlay } from './use-switchable-overlay'

interface PopoverContextValue {
  triggerRef: RefObject<HTMLElement | null>
  contentRef: RefObject<HTMLElement | null>
  preventCloseAutoFocusRef: RefObject<boolean>
  stopTriggerPointerDown: boolean
}

const PopoverContext = createContext<PopoverContextValue | null>(null)

/**
 * Trigger and content can't work without the shared references, so a missing root fails at once
 * and not later at a press.
 */
function usePopover(): PopoverContextValue {
  const popover = useContext(PopoverContext)
  if (!popover) throw new Error('Popover compound components must be rendered inside <Popover>.')
  return popover
}

export interface PopoverProps extends ComponentProps<typeof Primitive.Root> {
  /** Popovers and selects of one group close each other; "select" is the group of all selects. */
  switchGroup?: string | undefined
}

/**
 * The primitive is controlled even when the caller passes no `open`, because the hook then keeps
 * the state. Each change has to pass through the hook, or the group would not hear of it.
 */
export function Popover({ open, defaultOpen = false, onOpenChange, switchGroup, ...props }: PopoverProps) {
  const overlay = useSwitchableOverlay({ group: switchGroup, open, defaultOpen, onOpenChange })
  const { triggerRef, contentRef, preventCloseAutoFocusRef } = overlay
  const stopTriggerPointerDown = switchGroup !== undefined
  const popover = useMemo(
    () => ({ triggerRef, contentRef, preventCloseAutoFocusRef, stopTriggerPointerDown }),
    [triggerRef, contentRef, preventCloseAutoFocusRef, stopTriggerPointerDown],
  )
  return (
    <PopoverContext value={popover}>
      <Primitive.Root {...props} open={overlay.open} onOpenChange={overlay.onOpenChange} />
    </PopoverContext>
  )
}

export function PopoverTrigger({ onPointerDown, ref, style, ...props }: ComponentProps<typeof Primitive.Trigger>) {
  const { triggerRef, stopTriggerPointerDown } = usePopover()
  // React detaches and attaches again whenever a ref callback changes its identity, so the merged
  // one is kept until one of its parts changes.
  const mergedRef = useMemo(() => mergeRefs<HTMLButtonElement>(ref, triggerRef as Ref<HTMLButtonElement>), [ref, triggerRef])
  return (
    <Primitive.Trigger
      data-slot="popover-trigger"
      {...props}
      ref={mergedRef}
      style={{ ...style, pointerEvents: 'auto' }}
      onPointerDown={(event) => {
        onPointerDown?.(event)
        // In a group the press stops here and doesn't bubble to handlers further up. The caller's
        // handler runs first and can keep the event bubbling by preventing its default.
        if (stopTriggerPointerDown && !event.defaultPrevented) event.stopPropagation()
      }}
    />
  )
}

const CONTENT_VARIANTS = {
  default: 'popover-surface',
  /** Without frame, fill, padding and shadow: the caller draws the surface. */
  bare: 'popover-bare',
}

export interface PopoverContentLook {
  variant?: keyof typeof CONTENT_VARIANTS | undefined
  className?: string | undefined
}

export const popoverContentVariants = ({ variant = 'default', className }: PopoverContentLook = {}) =>
  classNames(CONTENT_VARIANTS[variant], className)

export interface PopoverContentProps extends ComponentProps<typeof Primitive.Content>, Omit<PopoverContentLook, 'className'> {
  container?: HTMLElement | null | undefined
}

/**
 * The layer's z-index is spread after the caller's style and wins over it. `pointerEvents: 'auto'`
 * keeps the surface usable while a modal Radix layer has switched pointer events off on the body.
 */
export function PopoverContent({
  align = 'center',
  sideOffset = 10,
  variant,
  container,
  onCloseAutoFocus,
  onInteractOutside,
  style,
  className,
  ref,
  ...props
}: PopoverContentProps) {
  const { contentRef, preventCloseAutoFocusRef } = usePopover()
  const layerStyle = usePortalContentLayerStyle()
  const boundary = useFloatingSurfaceBoundary()
  const boundaryRef = useFloatingSurfaceBoundaryRef(ref, 'portal')
  const mergedRef = useMemo(() => mergeRefs<HTMLDivElement>(boundaryRef, contentRef as Ref<HTMLDivElement>), [boundaryRef, contentRef])
  return (
    <Primitive.Portal container={container}>
      <Primitive.Content
        data-slot="popover-content"
        {...props}
        ref={mergedRef}
        align={align}
        sideOffset={sideOffset}
        className={popoverContentVariants({ variant, className })}
        style={{ ...style, ...layerStyle, pointerEvents: 'auto' }}
        onInteractOutside={(event) => {
          onInteractOutside?.(event)
          // A press in a surface that belongs to this boundary counts as inside, though it may lie
          // elsewhere in the page. Preventing the default keeps the popover open.
          if (!event.defaultPrevented && boundary?.contains(event.detail.originalEvent.target)) event.preventDefault()
        }}
        onCloseAutoFocus={(event) => {
          onCloseAutoFocus?.(event)
          // The flag is set when another overlay of the group takes over; returning the focus to
          // this trigger would then take it from the new one. `leaveMovedFocus` covers the
          // closings where the focus has moved for another reason.
          if (preventCloseAutoFocusRef.current) event.preventDefault()
          leaveMovedFocus(event)
        }}
      />
    </Primitive.Portal>
  )
}

export function PopoverAnchor(props: ComponentProps<typeof Primitive.Anchor>) {
  return <Primitive.Anchor data-slot="popover-anchor" {...props} />
}

export function PopoverClose(props: ComponentProps<typeof Primitive.Close>) {
  return <Primitive.Close data-slot="popover-close" {...props} />
}
