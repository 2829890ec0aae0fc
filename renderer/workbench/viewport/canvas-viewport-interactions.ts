import { maxCanvasZoom, minCanvasZoom } from '#interface-rules/canvas/canvas-viewport'
import { isEqual } from '#schema/is-equal'
import { clamp } from '#schema/record-reading'
import { zoomViewportAt } from '#canvas/canvas-zoom'
import type { CanvasEditor } from '../editor/canvas-editor'
import { getSelectedWindow } from '../editor/editor-selectors'
import { readAssistantPanel, readCanvasCovers } from './canvas-covers'
import { type CanvasDrops, createCanvasDrops } from './canvas-drops'
import { getDisplayedViewport } from './displayed-viewport'
import {
  fitCanvasViewport,
  fitCanvasViewportAbovePanel,
  focusCanvasViewport,
  NODE_BOTTOM_PANEL_HEIGHT,
  revealCanvasViewport,
} from './focus-viewport'
import { shouldShowNodeBottomPanel } from './should-show-node-bottom-panel'
import { ViewportTravel } from './viewport-travel'

/** Moves the viewport, and takes what is dropped on the canvas. */
export interface CanvasViewportInteractions extends CanvasDrops {
  /** About the middle of the canvas. */
  setZoom: (zoom: number) => void
  fitCanvasToContent: () => void
  /** Once the node and its panel are laid out. No closer than the zoom, if one is given. */
  focusWindow: (windowId: string, mostZoom?: number) => void
  /** Brings the nodes into view, unless they are all there. It never zooms in. */
  revealWindows: (windowIds: readonly string[]) => void
  /** Leaves the viewport where it is on its way. */
  stopViewportTravel: () => void
}

/** An empty canvas begins here, beside the rail and below the header. */
const EMPTY_VIEWPORT = { x: 320, y: 160, zoom: 1 }
/** A panel that is so many pixels higher than expected hides nothing of its node. */
const PANEL_TOLERANCE = 12
/** So many nodes are drawn before the view sets out to show them all. More would hold it up, and follow when it arrives. */
const QUICKLY_DRAWN_WINDOW_COUNT = 100

export function createCanvasViewportInteractions(editor: CanvasEditor): CanvasViewportInteractions {
  const { documentRef, containerRef, canvasNavigationRef, nodeBottomPanelRef } = editor
  const travel = new ViewportTravel(editor)
  let pendingFocus = 0

  function readView() {
    const container = containerRef.current
    return container && { width: container.clientWidth, height: container.clientHeight }
  }

  const readCovers = () => (containerRef.current ? readCanvasCovers(containerRef.current) : [])
  const readPanel = () => (containerRef.current ? readAssistantPanel(containerRef.current) : undefined)

  function focusWindowNow(windowId: string, mostZoom?: number) {
    const window = documentRef.current.windows.find(({ id }) => id === windowId)
    const view = readView()
    if (!window || !view) return
    // It lies in the place of the node's own panel.
    const assistant = readPanel()
    if (assistant) return travel.travelTo(focusCanvasViewport(window, { ...view, height: assistant.y }, 0, mostZoom))
    if (!shouldShowNodeBottomPanel(window)) return travel.travelTo(focusCanvasViewport(window, view, 0, mostZoom))

    const expectedHeight = nodeBottomPanelRef.current?.offsetHeight ?? NODE_BOTTOM_PANEL_HEIGHT
    const target = focusCanvasViewport(window, view, expectedHeight, mostZoom)
    travel.travelTo(target)
    // The panel appears when the view has arrived. Only then is it known how high it is.
    travel.onArrival(() => {
      const height = nodeBottomPanelRef.current?.offsetHeight ?? expectedHeight
      const isStillThere = editor.get().selectedWindowId === windowId && isEqual(getDisplayedViewport(editor), target)
      if (isStillThere && Math.abs(height - expectedHeight) > PANEL_TOLERANCE)
        travel.travelTo(focusCanvasViewport(window, view, height, mostZoom))
    })
  }

  return {
    ...createCanvasDrops(editor),
    setZoom(zoom) {
      const viewport = canvasNavigationRef.current?.getViewport() ?? documentRef.current.viewport
      const next = clamp(zoom, minCanvasZoom, maxCanvasZoom)
      const view = readView()
      travel.navigate(view ? zoomViewportAt(viewport, next, { x: view.width / 2, y: view.height / 2 }) : { ...viewport, zoom: next })
    },
    fitCanvasToContent() {
      cancelAnimationFrame(pendingFocus)
      const { windows, viewport } = documentRef.current
      const view = readView()
      if (windows.length === 0) travel.jumpTo(EMPTY_VIEWPORT)
      else if (view) {
        const node = getSelectedWindow(editor.get())
        const panelHeight = nodeBottomPanelRef.current?.offsetHeight
        const selected = node && panelHeight ? { node, panelHeight } : undefined
        const assistant = readPanel()
        const next = assistant
          ? fitCanvasViewportAbovePanel(windows, view, viewport, assistant)
          : fitCanvasViewport(windows, view, viewport, readCovers(), selected)
        travel.travelTo(next, windows.length <= QUICKLY_DRAWN_WINDOW_COUNT ? next : undefined)
      }
    },
    focusWindow(windowId, mostZoom) {
      cancelAnimationFrame(pendingFocus)
      pendingFocus = requestAnimationFrame(() => focusWindowNow(windowId, mostZoom))
    },
    revealWindows(windowIds) {
      const { windows, viewport } = documentRef.current
      const wanted = windows.filter(({ id }) => windowIds.includes(id))
      const view = readView()
      const next = view && editor.get().projectView !== 'folder' && revealCanvasViewport(wanted, view, viewport, readCovers(), readPanel())
      if (!next) return
      cancelAnimationFrame(pendingFocus)
      travel.travelTo(next, wanted.length <= QUICKLY_DRAWN_WINDOW_COUNT ? next : undefined)
    },
    stopViewportTravel() {
      cancelAnimationFrame(pendingFocus)
      travel.stop()
    },
  }
}
