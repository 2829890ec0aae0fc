/*
 * Joins a popover to the hover logic of useHoverSurface, so that one panel can open by click, by
 * hover or as a preview. FloatingPanel creates the state and shares it through context; the
 * trigger reports presses, clicks and Escape to it, and the content decides about focus and
 * Escape. Trigger, anchor and content also register with the boundary, which tells the hook when
 * the pointer or focus enters and leaves them as a whole.
 */
import { type ComponentProps, createContext, useContext, useRef } from 'react'
import { FloatingSurfaceBoundaryProvider, useFloatingSurfaceBoundaryRef } from './floating-surface-boundary'
import { Popover, PopoverAnchor, PopoverContent, type PopoverContentProps, type PopoverProps, PopoverTrigger } from './popover'
import './surface.css'
import { type HoverSurface, useHoverSurface } from './use-hover-surface'

const FloatingPanelContext = createContext<HoverSurface | null>(null)

function useFloatingPanel(): HoverSurface {
  const panel = useContext(FloatingPanelContext)
  // The context starts as null, so a part used outside a FloatingPanel fails at once with a clear
  // message.
  if (!panel) throw new Error('FloatingPanel compound components must be rendered inside <FloatingPanel>.')
  return panel
}

export interface FloatingPanelProps extends PopoverProps {
  disabled?: boolean
  /** "hover" closes when the pointer leaves; "hover-preview" stays while something inside has the focus, and clicks toggle it. */
  openOn?: 'click' | 'hover' | 'hover-preview'
}

export function FloatingPanel({ open, defaultOpen, onOpenChange, disabled, openOn = 'click', children, ...props }: FloatingPanelProps) {
  // The open props go to the hook and not to the Popover, which gets panel.open and sends its
  // wishes back through requestOpenChange. The hook therefore has the last word, for instance when
  // the panel is disabled.
  const panel = useHoverSurface({ open, defaultOpen, onOpenChange, disabled, openOn })
  return (
    <FloatingPanelContext value={panel}>
      <FloatingSurfaceBoundaryProvider {...panel.boundaryProps}>
        <Popover {...props} open={panel.open} onOpenChange={panel.requestOpenChange}>
          {children}
        </Popover>
      </FloatingSurfaceBoundaryProvider>
    </FloatingPanelContext>
  )
}

export function FloatingPanelTrigger({ onClick, onKeyDown, onPointerDown, ref, ...props }: ComponentProps<typeof PopoverTrigger>) {
  const panel = useFloatingPanel()
  return (
    <PopoverTrigger
      {...props}
      ref={useFloatingSurfaceBoundaryRef(ref, 'trigger')}
      onPointerDown={(event) => {
        onPointerDown?.(event)
        // The caller's handler runs first and can keep the panel out of it with preventDefault;
        // clicks and keys on the trigger follow the same rule.
        if (!event.defaultPrevented) panel.pressTrigger(event)
      }}
      onClick={(event) => {
        onClick?.(event)
        if (!event.defaultPrevented) panel.clickTrigger(event)
      }}
      onKeyDown={(event) => {
        onKeyDown?.(event)
        if (!event.defaultPrevented && event.key === 'Escape' && panel.open) panel.close()
      }}
    />
  )
}

export function FloatingPanelAnchor({ ref, ...props }: ComponentProps<typeof PopoverAnchor>) {
  // The registry treats an anchor like a trigger, so focus resting on it does not hold a panel
  // open once the pointer has left.
  return <PopoverAnchor {...props} ref={useFloatingSurfaceBoundaryRef(ref, 'anchor')} />
}

export function FloatingPanelContent({
  sideOffset = 8,
  onCloseAutoFocus,
  onOpenAutoFocus,
  onEscapeKeyDown,
  onKeyDownCapture,
  ref,
  ...props
}: PopoverContentProps) {
  const panel = useFloatingPanel()
  /** An Escape that the popover has answered already: by closing, or by staying open at the caller's wish. */
  const answeredKey = useRef<Event>(undefined)
  function leaveFocus(event: Event) {
    // Preventing the default stops the popover from moving the focus in on opening and back to the
    // trigger on closing. The ref is read when the event happens, so it tells how the panel was
    // opened this time.
    if (panel.openedFromHoverRef.current) event.preventDefault()
  }
  return (
    <PopoverContent
      {...props}
      ref={useFloatingSurfaceBoundaryRef(ref, 'content')}
      sideOffset={sideOffset}
      onOpenAutoFocus={(event) => {
        onOpenAutoFocus?.(event)
        leaveFocus(event)
      }}
      onCloseAutoFocus={(event) => {
        onCloseAutoFocus?.(event)
        leaveFocus(event)
      }}
      onEscapeKeyDown={(event) => {
        onEscapeKeyDown?.(event)
        // Remembered even when the caller cancelled it, since the key handler below must not close
        // what the caller chose to keep open.
        answeredKey.current = event
      }}
      onKeyDownCapture={(event) => {
        // Read before the caller's handler runs, to tell a cancel made there from an earlier one.
        // False before and true after means the caller keeps the key, so nothing happens; true
        // before leaves the decision to answeredKey.
        const { nativeEvent, defaultPrevented: wasCancelled } = event
        onKeyDownCapture?.(event)
        if (event.defaultPrevented && !wasCancelled) return
        // Surfaces opened from here report their keys through this tree, too, and answer Escape themselves.
        const inside = event.target instanceof Node && event.currentTarget.contains(event.target)
        // An Escape pressed during text composition belongs to the input method. Events are
        // compared by identity, so a later press is never taken for the answered one.
        if (event.key === 'Escape' && inside && !nativeEvent.isComposing && nativeEvent !== answeredKey.current) panel.close()
      }}
    />
  )
}
