/*
 * Shows AddNodeMenu as a floating panel at the point where the canvas was opened, and closes it in
 * two steps. requestClose reports onDismiss and marks the opening as closed, which sets data-state
 * and starts the exit; the end of the animation then calls onClose, upon which the owner removes
 * the menu. Creating, uploading, pasting and a press outside all lead through requestClose. The
 * position is worked out again whenever the menu or the window changes size.
 */
import { type SyntheticEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { CanvasPoint } from '#canvas/canvas-point'
import { AddNodeMenu } from './add-node-menu'
import './add-node-menu.css'
import type { NodeMenuModule } from './node-menu-groups'
import { resolveViewportAwareMenuPosition } from './resolve-viewport-aware-menu-position'

/** Where the menu was opened: in the window, in pixels, and on the canvas. */
export interface CanvasContextMenuRecord {
  screenX: number
  screenY: number
  worldX: number
  worldY: number
}

export interface CanvasContextMenuProps<Module> {
  menu: CanvasContextMenuRecord
  modules: readonly Module[]
  /** False when nothing was created: the menu then stays. */
  onCreateModule: (module: Module) => unknown
  onUpload: (point: CanvasPoint) => void
  onPaste: (point: CanvasPoint) => void
  /** The menu begins to close. */
  onDismiss?: (() => void) | undefined
  /** It has closed and can be taken away. */
  onClose: () => void
  title?: string | undefined
  showActions?: boolean
}

/** Adds something at a point of the canvas. A press anywhere else closes it. */
export function CanvasContextMenu<Module extends NodeMenuModule>({
  menu,
  modules,
  onCreateModule,
  onUpload,
  onPaste,
  onDismiss,
  onClose,
  title,
  showActions,
}: CanvasContextMenuProps<Module>) {
  const { screenX, screenY, worldX, worldY } = menu
  // Closing is remembered per opening rather than as a flag. After 30:20:7:8 has closed, a menu at
  // 60:20:7:8 has another key and is open at once, without an effect to reset anything.
  const opening = [screenX, screenY, worldX, worldY].join(':')
  const [closedOpening, setClosedOpening] = useState<string>()
  const isClosing = closedOpening === opening
  const surface = useRef<HTMLDivElement>(null)
  const [position, setPosition] = useState({ left: screenX, top: screenY })

  // Runs before the browser paints, so the menu is not seen at the raw anchor first and then
  // jumping to its fitted place.
  useLayoutEffect(() => {
    const element = surface.current
    if (!element) return
    function place() {
      // The layout size: the entry animation scales what is seen.
      const { offsetWidth: width, offsetHeight: height } = element!
      const next = resolveViewportAwareMenuPosition({ x: screenX, y: screenY }, { width, height }, readWindowSize())
      // Keeping the known object when nothing moved spares a render for each report of the
      // observer.
      setPosition((known) => (known.left === next.left && known.top === next.top ? known : next))
    }
    place()
    const sizes = new ResizeObserver(place)
    sizes.observe(element)
    window.addEventListener('resize', place)
    return () => {
      sizes.disconnect()
      window.removeEventListener('resize', place)
    }
  }, [screenX, screenY])

  function requestClose() {
    // Keeps onDismiss to one call per opening, even if more presses follow during the exit
    // animation.
    if (isClosing) return
    onDismiss?.()
    setClosedOpening(opening)
  }

  // An effect event sees the current opening and callbacks, so the document listener below is
  // attached only once.
  const closeFromOutside = useEffectEvent((event: Event) => {
    if (!surface.current?.contains(event.target as Node)) requestClose()
  })
  useEffect(() => {
    const listener = (event: Event) => closeFromOutside(event)
    // The capture phase hears the press before a handler further down can stop it. The event
    // itself is left alone and still reaches the canvas.
    document.addEventListener('pointerdown', listener, { capture: true })
    return () => document.removeEventListener('pointerdown', listener, { capture: true })
  }, [])

  function closeAndCall(act: (point: CanvasPoint) => void) {
    requestClose()
    act({ x: worldX, y: worldY })
  }

  return (
    <AddNodeMenu
      ref={surface}
      data-canvas-context-menu=""
      data-state={isClosing ? 'closed' : 'open'}
      className="canvas-context-menu"
      style={position}
      modules={modules}
      title={title}
      showActions={showActions ?? true}
      onCreateModule={(module) => {
        // The result is compared with false strictly, so a callback that returns nothing closes
        // the menu.
        if (onCreateModule(module) !== false) requestClose()
      }}
      onUpload={() => closeAndCall(onUpload)}
      onPaste={() => closeAndCall(onPaste)}
      onPointerDown={stop}
      onPointerUp={stop}
      onClick={stop}
      onContextMenu={(event) => {
        // Keeps the browser's own menu from opening over this one, and the canvas from taking it
        // as a request for another.
        event.preventDefault()
        event.stopPropagation()
      }}
      onAnimationEnd={(event) => {
        // Animation ends bubble up from children, and the entry animation ends here too. Only the
        // surface's own animation while closing may report onClose.
        if (isClosing && event.target === event.currentTarget) onClose()
      }}
    />
  )
}

const readWindowSize = () => ({ width: window.innerWidth, height: window.innerHeight })

/**
 * React events bubble along the component tree, so without this a press in the menu would also
 * count as one on the canvas.
 */
const stop = (event: SyntheticEvent) => event.stopPropagation()
