/*
 * Arranges the selected group's nodes, or the items of a loose selection, and saves the result as
 * one change. Items are listed as boxes and sorted in reading order, the layout gives the boxes
 * their positions, and the shift of each box is then applied to all ids that belong to it. A
 * selected group has its frame fitted again at the end.
 */
import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { groupFramePadding } from '#schema/canvas/canvas-group-rules'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { indexWindows } from '#schema/canvas/canvas-index'
import { type ArrangementMode, getArrangedPositions } from '#schema/canvas/layout/arrange-boxes'
import { fitGroupFrame } from '#schema/canvas/layout/group-frames'
import { DEFAULT_GROUP_LAYOUT_GAP } from '#schema/canvas/layout/layout-gaps'
import { sortInReadingOrder } from '#interface-rules/layout/smart-layout/reading-order'
import type { CanvasEditor } from '../editor/canvas-editor'
import { getActiveGroupPanelBounds, getSelectedGroup } from '../editor/editor-selectors'
import type { EditorState } from '../editor/editor-state'
import { placeItems, readSelectedCollection } from './canvas-collection'

export interface GroupArrangement {
  /** The nodes of the selected group, or else the loose selection, in which whole groups are moved as they are. */
  arrangeActiveGroup: (mode: ArrangementMode) => void
}

export function createGroupArrangement({ get, documentRef, saveDocument }: CanvasEditor): GroupArrangement {
  return {
    arrangeActiveGroup(mode) {
      const group = getSelectedGroup(get())
      const frame = getActiveGroupPanelBounds(get())
      const items = sortInReadingOrder(listItems(get()), (item) => item)
      // A whole group counts as one item in a loose selection, so a group and one node beside it
      // are enough.
      if (!frame || items.length < 2) return
      // The boxes start inside the frame, with its padding kept free at the left and the top.
      const origin = { x: frame.x + groupFramePadding, y: frame.y + groupFramePadding }
      const gaps = { columnGap: DEFAULT_GROUP_LAYOUT_GAP, rowGap: DEFAULT_GROUP_LAYOUT_GAP }
      const positions = getArrangedPositions({ items, mode, origin, ...gaps })
      const moved = placeItems(documentRef.current, resolvePlaces(documentRef.current, items, positions))
      // Fitted from the document with the moved nodes, since the old frame may no longer suit
      // them. Groups in a loose selection move with their members and keep their size.
      const next = group ? fitFrame(moved, group.id) : moved
      saveDocument(next, recordedCanvasHistoryCommit('group.arrange'))
    },
  }
}

/** A node, or a group with its members, which keep their places in it. */
interface Item extends CanvasBox {
  ids: readonly string[]
}

function listItems(state: EditorState): Item[] {
  const group = getSelectedGroup(state)
  const byId = indexWindows(state.document.windows)
  // For a selected group its nodes are the items, and ids without a window drop out.
  const { groups, looseWindows } = group
    ? { groups: [], looseWindows: group.windowIds.flatMap((id) => byId.get(id) ?? []) }
    : readSelectedCollection(state)
  return [
    ...groups.map(({ id, windowIds, x, y, width, height }) => ({ x, y, width, height, ids: [id, ...windowIds] })),
    ...looseWindows.map(({ id, x, y, width, height }) => ({ x, y, width, height, ids: [id] })),
  ]
}

/**
 * Turns box positions into places for single ids. If a group's box goes from x 100 to x 300, its
 * member at x 130 goes to 330 and keeps its distance from the frame.
 */
function resolvePlaces({ windows, groups }: CanvasDocument, items: readonly Item[], positions: readonly CanvasPoint[]) {
  const places = new Map([...windows, ...groups].map(({ id, x, y }) => [id, { x, y }]))
  return new Map(
    items.flatMap((item, index) => {
      // Without a position the item stays where it is, as the shift becomes 0.
      const { x, y } = positions[index] ?? item
      return item.ids.flatMap((id): [string, CanvasPoint][] => {
        const place = places.get(id)
        return place ? [[id, { x: place.x + x - item.x, y: place.y + y - item.y }]] : []
      })
    }),
  )
}

function fitFrame(document: CanvasDocument, groupId: string): CanvasDocument {
  const updatedAt = new Date().toISOString()
  // Other groups are passed on as the same objects.
  const groups = document.groups.map((group) =>
    group.id === groupId ? { ...group, ...fitGroupFrame(document.windows, group.windowIds), updatedAt } : group,
  )
  return { ...document, groups }
}
