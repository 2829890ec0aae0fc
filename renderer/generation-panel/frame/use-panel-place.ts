import { type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { toScreen } from '#interface-rules/canvas/canvas-viewport'
import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasBox, CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import { clamp } from '#schema/record-reading'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { detachedBarPlace } from '../../workbench/chrome/detached-bar-place'
import { createFeatureState } from '../../workbench/features/feature-state'
import { perEditor } from '../../workbench/features/per-editor'
import { readCanvasCovers } from '../../workbench/viewport/canvas-covers'
import { FAR_ZOOM, LEAST_PANEL_HEIGHT, NODE_BOTTOM_PANEL_HEIGHT, TOOLBAR_HEIGHT } from '../../workbench/viewport/focus-viewport'
import { useDisplayedViewport } from '../../workbench/viewport/use-displayed-viewport'
import { fitPanelRoom } from './find-panel-room'
import { HEADER_HEIGHT, placePanel } from './place-panel'

interface PanelPlace {
  /** The middle of its upper edge, in the window's pixels. */
  left: number
  top: number
  width: number
  translate?: string
  maxHeight: string
}

/** As wide as its text is good to read. Controls that need more take a second row. */
const WIDTH = 680
/** The rail at the left, and a little air at the right. */
const WINDOW_MARGIN = { left: 76, right: 12 }
/** So far away it shows a few lines of the prompt, and the rest when it is scrolled or enlarged. */
const FAR_MAX_HEIGHT = 260
/** The minimap, which the panel would cover, ends before this. */
const MINIMAP_END = 288
/** Of the node's bar and the gap between the two. */
const BAR_HEIGHT = 50

const lastRoom = perEditor((): { place?: CanvasPoint } => ({}))
/** Seen from far away, the panel has found room only for its least height. */
const lowPanel = createFeatureState(false)

/**
 * Beside its node, or where it covers none of the others while the canvas is seen from far away. A node may have controls at its foot:
 * those of a player, or the way to stop a run.
 */
export function usePanelPlace(panelRef: RefObject<HTMLElement | null>, node: CanvasBox, hasControls: boolean): PanelPlace {
  const editor = useCanvasEditor()
  const viewport = useDisplayedViewport()
  const settled = useEditorState((state) => state.document.viewport)
  const { width: viewWidth, height: viewHeight } = useEditorState((state) => state.viewportSize)
  const width = Math.min(WIDTH, viewWidth - WINDOW_MARGIN.left - WINDOW_MARGIN.right)
  const height = usePanelHeight(panelRef)
  const isFar = settled.zoom < FAR_ZOOM
  const room = detachedBarPlace.useValue()
  const isLow = lowPanel.useValue()
  /** A low panel doesn't tell it. */
  const wantedHeight = useRef(FAR_MAX_HEIGHT)

  // It stays where it is as long as that is near the selected node, and makes way for what comes to rest there.
  const { x, y } = node
  useLayoutEffect(() => {
    if (!isFar) return detachedBarPlace.set(editor, undefined)
    const last = lastRoom(editor)
    if (!isLow) wantedHeight.current = Math.min(height, FAR_MAX_HEIGHT)
    const panel = { width, height: wantedHeight.current }
    const found = findRoom(editor, { x, y, width: node.width, height: node.height }, settled, panel, last.place)
    last.place = found.place
    lowPanel.set(editor, found.height < panel.height)
    detachedBarPlace.set(editor, last.place)
  }, [editor, isFar, isLow, settled, x, y, node.width, node.height, width, height, viewWidth, viewHeight])
  useLayoutEffect(() => () => detachedBarPlace.set(editor, undefined), [editor])

  if (!isFar || !room) return placeBesideNode(node, viewport, { width, height }, hasControls)
  return { left: room.x, top: room.y + BAR_HEIGHT, width, maxHeight: `${isLow ? LEAST_PANEL_HEIGHT : FAR_MAX_HEIGHT}px` }
}

function findRoom(editor: CanvasEditor, node: CanvasBox, viewport: CanvasViewport, panel: CanvasSize, now: CanvasPoint | undefined) {
  const own = toScreen(node, viewport)
  const { windows } = editor.documentRef.current
  const room = {
    x: WINDOW_MARGIN.left,
    y: HEADER_HEIGHT,
    width: window.innerWidth - WINDOW_MARGIN.left - WINDOW_MARGIN.right,
    height: window.innerHeight - HEADER_HEIGHT - TOOLBAR_HEIGHT,
  }
  const others = windows.filter((other) => other.x !== node.x || other.y !== node.y).map((other) => toScreen(other, viewport))
  const covers = editor.containerRef.current ? readCanvasCovers(editor.containerRef.current) : []
  const bar = document.querySelector<HTMLElement>('[data-canvas-node-panel="top"]')
  const size = { width: Math.max(panel.width, bar?.offsetWidth ?? 0), height: panel.height + BAR_HEIGHT }
  const half = size.width / 2
  const surroundings = { room, node: own, others, covers }
  const box = fitPanelRoom(size, LEAST_PANEL_HEIGHT + BAR_HEIGHT, surroundings, now && { x: now.x - half, y: now.y })
  return { place: { x: box.x + half, y: box.y }, height: box.height - BAR_HEIGHT }
}

function placeBesideNode(node: CanvasBox, viewport: CanvasViewport, { width, height }: CanvasSize, hasControls: boolean): PanelPlace {
  const middle = viewport.x + (node.x + node.width / 2) * viewport.zoom
  const { top, isAbove, mostLift } = placePanel(node, viewport, height, window.innerHeight)
  // It keeps inside the window for as long as it can do so without leaving its node.
  const rightmost = window.innerWidth - WINDOW_MARGIN.right - width / 2
  const inWindow = clamp(middle, Math.max(WINDOW_MARGIN.left + width / 2, Math.min(MINIMAP_END + width / 2, rightmost)), rightmost)
  const room = `100vh - ${top + TOOLBAR_HEIGHT}px`
  // Over a foot with controls it moves only when it can't get any lower.
  const least = hasControls ? `min(100%, ${LEAST_PANEL_HEIGHT}px)` : '100%'
  const lift = `clamp(${-mostLift}px, ${room} - ${least}, 0px)`
  return {
    left: Math.round(clamp(inWindow, middle - width / 2, middle + width / 2)),
    top: Math.round(top),
    width,
    translate: `-50% ${isAbove ? '-100%' : lift}`,
    maxHeight: hasControls && !isAbove ? `clamp(${LEAST_PANEL_HEIGHT}px, ${room}, 42vh)` : '42vh',
  }
}

function usePanelHeight(panelRef: RefObject<HTMLElement | null>): number {
  const [height, setHeight] = useState(NODE_BOTTOM_PANEL_HEIGHT)
  useLayoutEffect(() => {
    const panel = panelRef.current
    if (!panel) return undefined
    const measure = () => setHeight(panel.offsetHeight)
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(panel)
    return () => observer.disconnect()
  }, [panelRef])
  return height
}
