/*
 * Renders a focusable scrolling box whose pointer events feed one MarqueeDrag at a time and whose
 * shortcuts come from a keydown listener at the window. A press on empty space creates the drag
 * and captures the pointer, so moves and the release arrive even from outside the box. The caller
 * owns the selection: the drag gets a copy from the time of the press, and its results go back
 * through select. The latest props sit in a ref, because a drag outlives the render that started
 * it. Where several surfaces are mounted, ownsShortcut decides which one a key belongs to.
 */
import {
  type ComponentProps,
  type KeyboardEvent,
  type PointerEvent,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
} from 'react'
import { classNames } from '../controls'
import { mergeRefs } from '../overlays/merge-refs'
import { equalCollectionSelection, type MarqueeItemRect, type MarqueeRect } from './collection-selection'
import { activateCollectionSurface, addCollectionSurface, ownsShortcut } from './collection-surfaces'
import { MarqueeDrag } from './marquee-drag'
import './marquee-selection-surface.css'

const ITEM = '[data-marquee-item-id]'
const NEVER_STARTS = [
  ITEM,
  '[data-marquee-ignore]',
  'button, a, input, textarea, select',
  '[contenteditable]:not([contenteditable="false"])',
  ...['menuitem', 'checkbox', 'switch', 'slider', 'combobox'].map((role) => `[role="${role}"]`),
].join()

export interface MarqueeSelectionSurfaceProps extends ComponentProps<'div'> {
  /** All items in display order; only these can be selected. */
  orderedIds: readonly string[]
  selectedIds: ReadonlySet<string>
  /**
   * Gets a newly made set each time, never the one passed in as selectedIds.
   */
  onSelectionChange: (selectedIds: Set<string>) => void
  /** Delete or Backspace was pressed while something is selected. */
  onDeleteSelection?: (() => void) | undefined
  disabled?: boolean
  /** For views that compute their layout and draw only the items in sight. */
  getItemRects?: (() => readonly MarqueeItemRect[]) | undefined
}

/**
 * The scrolling box of a collection. Dragging over its empty space selects the elements with a `data-marquee-item-id`, and the
 * selection shortcuts work on it. Elements marked `data-marquee-ignore` start no drag. Needs an `aria-label`.
 */
export function MarqueeSelectionSurface({
  orderedIds,
  selectedIds,
  onSelectionChange,
  onDeleteSelection,
  disabled = false,
  getItemRects,
  onPointerDown,
  onPointerDownCapture,
  onPointerMove,
  onPointerUp,
  onPointerCancel,
  onLostPointerCapture,
  onKeyDown,
  onFocus,
  ref,
  className,
  children,
  ...props
}: MarqueeSelectionSurfaceProps) {
  const surfaceRef = useRef<HTMLDivElement>(null)
  const marqueeRef = useRef<HTMLDivElement>(null)
  const dragRef = useRef<MarqueeDrag>(null)
  const latest = useRef({ orderedIds, selectedIds, onSelectionChange, getItemRects })
  // Without a dependency list this follows each render, so a running drag measures and compares
  // with the current props and not with those from the time of the press.
  useLayoutEffect(() => {
    latest.current = { orderedIds, selectedIds, onSelectionChange, getItemRects }
  })

  const select = (next: ReadonlySet<string>) => {
    // A drag selects on each frame; the comparison spares the caller a change while the same items
    // stay touched.
    if (!equalCollectionSelection(next, latest.current.selectedIds)) latest.current.onSelectionChange(new Set(next))
  }

  function endDrag(end: 'finish' | 'cancel' | 'stop') {
    const drag = dragRef.current
    if (!drag) return
    // Cleared before the capture is released, since the lostpointercapture that follows would
    // otherwise find the drag and cancel what was just finished.
    dragRef.current = null
    drag[end]()
    // After Escape the button is still down and the capture has to be given back; after a release
    // the browser may have taken it already.
    if (surfaceRef.current?.hasPointerCapture(drag.pointerId)) surfaceRef.current.releasePointerCapture(drag.pointerId)
  }

  function startDrag(event: PointerEvent<HTMLDivElement>) {
    const surface = event.currentTarget
    // The caller's onPointerDown has run by now and can keep a drag from starting with
    // preventDefault.
    if (event.defaultPrevented || disabled || event.button !== 0 || !event.isPrimary || event.pointerType === 'touch') return
    if (!isEmptySpace(surface, event.target) || isOnScrollBar(surface, event)) return
    // The copy is taken before the selection is cleared below, so cancel can bring it back and a
    // toggling drag can start from it.
    dragRef.current = new MarqueeDrag(event, {
      surface,
      selectedIds: new Set(selectedIds),
      // Rectangles from getItemRects are compared with the drag's own, so they must be in the same
      // content coordinates as those of measureItems.
      measureItems: () => {
        const ordered = new Set(latest.current.orderedIds)
        return (latest.current.getItemRects?.() ?? measureItems(surface)).filter(({ id }) => ordered.has(id))
      },
      show: (rect) => drawMarquee(marqueeRef.current, rect),
      select,
    })
    surface.focus({ preventScroll: true })
    // The browser takes the first focus of a page that a script gives for one of the keyboard.
    surface.removeAttribute('data-keyboard-focus')
    surface.setPointerCapture(event.pointerId)
    // Suppresses the mouse events that would follow, and with them text selection and the
    // browser's own focusing, which is why the focus is set by hand above.
    event.preventDefault()
    // Clearing at the press makes a plain click on empty space clear as well. With Ctrl or Meta
    // such a click leaves the selection alone.
    if (!dragRef.current.toggles) select(new Set())
  }

  const isDragging = (event: PointerEvent) => dragRef.current?.pointerId === event.pointerId

  // Answers undefined where a key has nothing to do here, and takeShortcut then lets the event
  // pass untouched.
  function shortcutAction(event: globalThis.KeyboardEvent): (() => void) | undefined {
    if ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'a') return () => select(new Set(orderedIds))
    // Must stand before the check for an empty selection, because the press has usually cleared it
    // by now.
    if (event.key === 'Escape' && dragRef.current) return () => endDrag('cancel')
    if (selectedIds.size === 0) return undefined
    if (event.key === 'Escape') return () => onSelectionChange(new Set())
    if (event.key === 'Delete' || event.key === 'Backspace') return onDeleteSelection
    return undefined
  }

  // The window listener is registered once, yet through the effect event it sees the props of the
  // latest render.
  const takeShortcut = useEffectEvent((surface: Element, event: globalThis.KeyboardEvent) => {
    if (event.defaultPrevented || disabled || event.isComposing || event.altKey) return
    const act = shortcutAction(event)
    if (!act || !ownsShortcut(surface, event.target)) return
    // Other surfaces listen at the same window and still get this event; defaultPrevented is what
    // turns them away.
    event.preventDefault()
    event.stopPropagation()
    act()
  })

  useEffect(() => {
    const surface = surfaceRef.current
    if (!surface) return
    const remove = addCollectionSurface(surface)
    const listener = (event: globalThis.KeyboardEvent) => takeShortcut(surface, event)
    // At the window, before a dialog around the surface takes Escape for itself.
    window.addEventListener('keydown', listener, { capture: true })
    return () => {
      remove()
      window.removeEventListener('keydown', listener, { capture: true })
      // Stops instead of cancelling, so unmounting reports no selection to the caller.
      dragRef.current?.stop()
      dragRef.current = null
    }
  }, [])

  // Runs after each render and does nothing without a drag. Cancelling brings back the selection
  // from before the press.
  useEffect(() => {
    if (disabled) endDrag('cancel')
  })

  /** The window's listener has had its turn; an Escape that still comes here had nothing to clear and stops at the surface. */
  function stopEscape(event: KeyboardEvent<HTMLDivElement>) {
    if (event.key !== 'Escape' || event.defaultPrevented || disabled || event.nativeEvent.isComposing) return
    if (!ownsShortcut(event.currentTarget, event.target)) return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div
      role="region"
      tabIndex={0}
      {...props}
      ref={useMemo(() => mergeRefs(ref, surfaceRef), [ref])}
      data-collection-surface=""
      className={classNames('marquee-surface', className)}
      onPointerDownCapture={(event) => {
        onPointerDownCapture?.(event)
        // Presses in menus and dialogs opened from here arrive as well.
        if (event.currentTarget.contains(event.target as Node)) activateCollectionSurface(event.currentTarget)
      }}
      onPointerDown={(event) => {
        onPointerDown?.(event)
        startDrag(event)
      }}
      onPointerMove={(event) => {
        onPointerMove?.(event)
        if (isDragging(event)) dragRef.current?.move(event)
      }}
      onPointerUp={(event) => {
        onPointerUp?.(event)
        if (!isDragging(event)) return
        // The button may come up at a point that no move has reported, and finish draws at the
        // last known one.
        dragRef.current?.move(event)
        endDrag('finish')
      }}
      onPointerCancel={(event) => {
        onPointerCancel?.(event)
        if (isDragging(event)) endDrag('cancel')
      }}
      onLostPointerCapture={(event) => {
        onLostPointerCapture?.(event)
        // After a normal end the ref is empty, so this cancels just those drags that lose the
        // capture on the way.
        if (isDragging(event)) endDrag('cancel')
      }}
      onFocus={(event) => {
        onFocus?.(event)
        const surface = event.currentTarget
        // React lets focus events of the children bubble up to here; those leave the attribute as
        // it is.
        if (event.target === surface) surface.toggleAttribute('data-keyboard-focus', surface.matches(':focus-visible'))
      }}
      onKeyDown={(event) => {
        onKeyDown?.(event)
        stopEscape(event)
      }}
    >
      {children}
      <div ref={marqueeRef} hidden aria-hidden className="marquee" />
    </div>
  )
}

function isEmptySpace(surface: Element, target: EventTarget): boolean {
  // React also passes on presses from portals, whose targets lie outside the surface in the page.
  if (!(target instanceof Element) || !surface.contains(target)) return false
  const taken = target.closest(NEVER_STARTS)
  // The search for a match can run past the surface. A match on the surface itself or around it
  // does not count, so a surface inside an ignored element still starts drags.
  return !taken || taken === surface || !surface.contains(taken)
}

function isOnScrollBar(surface: HTMLElement, { clientX, clientY }: PointerEvent): boolean {
  const box = surface.getBoundingClientRect()
  const x = clientX - box.left - surface.clientLeft
  const y = clientY - box.top - surface.clientTop
  // The client size leaves out scroll bars: with a width of 200 px and a bar of 15, clientWidth is
  // 185 and a press at 190 is on the bar.
  return x >= surface.clientWidth || y >= surface.clientHeight
}

function measureItems(surface: HTMLElement): MarqueeItemRect[] {
  const origin = surface.getBoundingClientRect()
  // Shifts viewport positions into content coordinates. With the surface at 100 px, no border and
  // 80 px scrolled, an item seen at 140 gets the top 140 + 80 - 100 = 120, whatever the scroll
  // offset is later.
  const dx = surface.scrollLeft - origin.left - surface.clientLeft
  const dy = surface.scrollTop - origin.top - surface.clientTop
  return [...surface.querySelectorAll<HTMLElement>(ITEM)].map((item) => {
    const box = item.getBoundingClientRect()
    return {
      id: item.dataset.marqueeItemId ?? '',
      left: box.left + dx,
      top: box.top + dy,
      right: box.right + dx,
      bottom: box.bottom + dy,
    }
  })
}

function drawMarquee(marquee: HTMLElement | null, rect: MarqueeRect | null) {
  if (!marquee) return
  marquee.hidden = !rect
  if (!rect) return
  const { left, top, right, bottom } = rect
  Object.assign(marquee.style, { left: `${left}px`, top: `${top}px`, width: `${right - left}px`, height: `${bottom - top}px` })
}
