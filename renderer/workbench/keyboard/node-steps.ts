/*
 * Turns arrow keys into two kinds of step on the canvas: moving the selected items by a fixed
 * distance, or going to the nearest node in a direction. Both read the selection from the editor's
 * state and the boxes from its current document. A move is saved as a document change with a
 * history commit, while a jump changes the selection or the connection draft and then takes the
 * focus and the view along. The next jump starts from the focused node if there is one, so focus
 * and selection have to travel together.
 */
import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import type { CanvasGroup, CanvasWindow } from '#schema/canvas/canvas-document'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { clampWindowPositionToGroup } from '#schema/canvas/layout/group-frames'
import type { CanvasEditor } from '../editor/canvas-editor'
import { getSelectedGroup, getSelectedWindow } from '../editor/editor-selectors'
import { isConnecting } from '../editor/editor-state'
import { placeItems, readSelectedCollection } from '../groups/canvas-collection'
import { productionFocusActions } from '../production-focus/production-focus'

/**
 * A unit step along one axis, with y growing downwards. The distance in findNeighbour relies on
 * one of the two being zero.
 */
interface Direction {
  x: number
  y: number
}

export const ARROWS: Readonly<Record<string, Direction>> = {
  arrowleft: { x: -1, y: 0 },
  arrowright: { x: 1, y: 0 },
  arrowup: { x: 0, y: -1 },
  arrowdown: { x: 0, y: 1 },
}

/** World units. */
const STEP = 10
const LARGE_STEP = 100

/** Moves what is selected. A run of steps is one for undo. False when nothing is. */
export function stepSelection(editor: CanvasEditor, { x, y }: Direction, isLarge: boolean): boolean {
  const state = editor.get()
  const { groups, windows } = editor.documentRef.current
  const distance = isLarge ? LARGE_STEP : STEP
  // Arrow left with the large step takes x from 250 to 250 + -1 * 100 = 150 and leaves y alone.
  const next = (item: CanvasBox) => ({ x: item.x + x * distance, y: item.y + y * distance })

  function move(kind: 'node.move' | 'group.move' | 'selection.move', items: readonly (CanvasWindow | CanvasGroup)[], clamp = next) {
    const places = new Map(items.map((item) => [item.id, clamp(item)]))
    // The key lists the moved ids, so steps of the same items share it and a step of other items
    // gets another one.
    const commit = recordedCanvasHistoryCommit(kind, { mergeKey: `step:${[...places.keys()].join()}` })
    editor.saveDocument(placeItems(editor.documentRef.current, places), commit)
    return true
  }

  const group = getSelectedGroup(state)
  // The member windows have places of their own in the document, so they must move by the same
  // offset as their group.
  if (group) return move('group.move', [group, ...windows.filter(({ id }) => group.windowIds.includes(id))])
  const collection = readSelectedCollection(state)
  if (collection.windows.length > 0) return move('selection.move', [...collection.groups, ...collection.windows])
  const window = getSelectedWindow(state)
  if (!window) return false
  const owner = groups.find(({ windowIds }) => windowIds.includes(window.id))
  // A window moved alone is clamped to the group that owns it, if any; the branches above use the
  // plain offset.
  return move('node.move', [window], (item) => (owner ? clampWindowPositionToGroup(item, next(item), owner) : next(item)))
}

/**
 * Goes to the next node in that direction and selects it, or adds it to what is selected. While a connection is being drawn, only
 * its end goes there.
 */
export function goToNeighbour(editor: CanvasEditor, direction: Direction, isAdding: boolean): boolean {
  const state = editor.get()
  const { windows } = editor.documentRef.current
  // A missing selectedWindowId becomes an empty list that flat() drops. It stands last so that
  // at(-1) prefers it.
  const selected = [...(getSelectedGroup(state)?.windowIds ?? state.selectedWindowIds), state.selectedWindowId ?? []].flat()
  const hereId = readFocusedWindowId() ?? selected.at(-1)
  const here = windows.find(({ id }) => id === hereId)
  const neighbour = here ? findNeighbour(here, windows, direction) : windows[0]
  // With nothing further in that direction the key still counts as answered; on an empty canvas it
  // is left to others.
  if (!neighbour) return windows.length > 0
  const { id, x, y, width, height } = neighbour

  if (isConnecting(state)) {
    // The draft ends at the middle of the side facing the connection: for x 100 and width 200 that
    // is 300 when connectingToWindowId is set, otherwise 100.
    const isIncoming = state.connectingToWindowId !== null
    editor.set({ connectionDraftPoint: { x: isIncoming ? x + width : x, y: y + height / 2 } })
  } else if (isAdding) editor.selectWindowsByIds([...new Set([...selected, ...(here ? [here.id] : []), id])])
  else productionFocusActions(editor).selectWindowWithProductionScope(id)
  focusNode(editor, id)
  editor.revealWindows([id])
  return true
}

/** Gives its frame the keyboard. */
export function focusNode({ containerRef }: CanvasEditor, windowId: string) {
  // Ids are escaped because a quote in one would break the selector. Without a matching frame
  // nothing happens.
  const frame = containerRef.current?.querySelector<HTMLElement>(`[data-canvas-window][data-node-id="${CSS.escape(windowId)}"]`)
  frame?.focus({ preventScroll: true })
}

function readFocusedWindowId(): string | undefined {
  return document.activeElement?.closest<HTMLElement>('[data-canvas-window]')?.dataset.nodeId
}

/** Whatever lies straight ahead comes before what lies aside. */
function findNeighbour<T extends CanvasBox>(here: CanvasBox, items: readonly T[], { x, y }: Direction): T | undefined {
  const from = centreOf(here)
  let nearest: { item: T; distance: number } | undefined
  for (const item of items) {
    const to = centreOf(item)
    // Going right from (0, 0), a centre at (100, 60) counts 100 + 2 * 60 = 220 and loses to one at
    // (200, 0), which counts 200.
    const ahead = (to.x - from.x) * x + (to.y - from.y) * y
    const aside = Math.abs((to.x - from.x) * y) + Math.abs((to.y - from.y) * x)
    const distance = ahead + 2 * aside
    // Requiring a positive way ahead rules out the starting node itself and whatever lies behind
    // it or level with it. On a tie the earlier item stays.
    if (ahead > 0 && (!nearest || distance < nearest.distance)) nearest = { item, distance }
  }
  return nearest?.item
}

const centreOf = ({ x, y, width, height }: CanvasBox) => ({ x: x + width / 2, y: y + height / 2 })
