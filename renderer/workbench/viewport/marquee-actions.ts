/*
 * Draws a rectangle from a press on empty canvas to the release, and selects what it touches. The
 * rectangle lives in the editor's state as marqueeSelection, both in screen pixels and in canvas
 * coordinates: the first tell a click from a drag, the second are compared with the nodes. A press
 * creates it, moves update it, and the release clears it before the ids go to the editor's
 * selection.
 */
import type { PointerEvent } from 'react'
import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import { getMarqueeSelectionWindowIds } from '#interface-rules/layout/canvas-selection'
import type { CanvasEditor } from '../editor/canvas-editor'
import { isConnecting, NOTHING_SELECTED } from '../editor/editor-state'
import { getDisplayedViewport, toDisplayedWorld } from './displayed-viewport'

/** Selects what a rectangle touches. Points are the window's pixels. */
export interface MarqueeActions {
  /** Begins a marquee. */
  handleBlankPointerDown: (event: PointerEvent<HTMLDivElement>) => void
  dragMarquee: (pointer: CanvasPoint) => void
  /** A press that hardly moved is a click on empty canvas. */
  finishMarquee: (pointer: CanvasPoint) => void
}

/** In screen pixels. */
const marqueeMinDistance = 4

export function createMarqueeActions(editor: CanvasEditor): MarqueeActions {
  const { get, set, documentRef } = editor

  return {
    handleBlankPointerDown(event) {
      // While a connection is being drawn, the press must leave it and the selection alone.
      if (isConnecting(get())) return
      event.preventDefault()
      const screen = editor.screenToCanvasPoint(event.clientX, event.clientY)
      const world = toDisplayedWorld(editor, event.clientX, event.clientY)
      set({
        ...NOTHING_SELECTED,
        editingTextWindowId: null,
        contextMenu: null,
        marqueeSelection: { startScreen: screen, currentScreen: screen, startWorld: world, currentWorld: world },
      })
    },
    dragMarquee({ x, y }) {
      const { marqueeSelection } = get()
      if (!marqueeSelection) return
      const { startWorld } = marqueeSelection
      const viewport = getDisplayedViewport(editor)
      // The wheel may have moved the canvas since.
      const startScreen = { x: viewport.x + startWorld.x * viewport.zoom, y: viewport.y + startWorld.y * viewport.zoom }
      const current = { currentScreen: editor.screenToCanvasPoint(x, y), currentWorld: toDisplayedWorld(editor, x, y) }
      set({ marqueeSelection: { startScreen, startWorld, ...current } })
    },
    finishMarquee(pointer) {
      // The release may lie further on than the last move, so it counts as one.
      editor.dragMarquee(pointer)
      const { marqueeSelection } = get()
      if (!marqueeSelection) return
      set({ marqueeSelection: null })
      const { startScreen, currentScreen, startWorld, currentWorld } = marqueeSelection
      // From (300, 200) to (302, 202) is about 2.8 pixels, so a click. The start was just placed
      // anew, so a canvas moved by the wheel counts as movement too.
      if (Math.hypot(currentScreen.x - startScreen.x, currentScreen.y - startScreen.y) < marqueeMinDistance) {
        editor.deselectCanvas()
        return
      }
      const { groups, windows } = documentRef.current
      // With nothing touched the list is empty, which deselects.
      editor.selectWindowsByIds(getMarqueeSelectionWindowIds(groups, windows, normalizeRectFromPoints(startWorld, currentWorld)))
    },
  }
}

/** The rectangle between two of its corners. */
export function normalizeRectFromPoints(first: CanvasPoint, second: CanvasPoint): CanvasBox {
  // Works in any direction: (700, 200) to (10, 10) gives x 10, y 10, width 690, height 190.
  return {
    x: Math.min(first.x, second.x),
    y: Math.min(first.y, second.y),
    width: Math.abs(first.x - second.x),
    height: Math.abs(first.y - second.y),
  }
}
