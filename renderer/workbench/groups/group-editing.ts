/*
 * Creates, dissolves and recolours canvas groups for one editor. Each change reads the current
 * document from documentRef, builds a new one beside it and hands that to editor.saveDocument
 * under a history label. Where the selection or a connection draft depends on the change, it is
 * updated only after the save was accepted, so a refusal leaves the editor state as it was. A
 * group that disappears also ends the connection being drawn from it.
 */
import type { CanvasGroup, CanvasGroupColor, CanvasWindow } from '#schema/canvas/canvas-document'
import { getBoundsForWindows, groupFramePadding, isScriptVideoGroupId } from '#schema/canvas/canvas-group-rules'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { createId } from '#schema/canvas/create-id'
import { withoutMembers } from '#schema/canvas/layout/automatic-groups'
import { toTexts } from '#schema/record-reading'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import type { CanvasEditor } from '../editor/canvas-editor'
import { getSelectedGroup } from '../editor/editor-selectors'
import { type EditorState, NO_CONNECTION_DRAFT, NOTHING_SELECTED } from '../editor/editor-state'
import { hasSeveralItems, readSelectedCollection } from './canvas-collection'

export interface GroupEditing {
  selectGroup: (groupId: string) => void
  /** Groups of which nothing remains go into the new one. */
  createGroupFromSelection: () => void
  ungroupSelectedGroup: () => void
  updateSelectedGroupBackgroundColor: (color: CanvasGroupColor) => void
}

export function createGroupEditing(editor: CanvasEditor): GroupEditing {
  const { get, set, documentRef } = editor

  function selectGroup(selectedGroupId: string) {
    // NOTHING_SELECTED is spread first, so that it cannot override the id that follows.
    set({ ...NOTHING_SELECTED, selectedGroupId, editingTextWindowId: null })
  }

  return {
    selectGroup,
    createGroupFromSelection() {
      const document = documentRef.current
      const collection = readSelectedCollection(get())
      const frame = getBoundsForWindows(collection.windows, groupFramePadding)
      // A whole group counts as one item, so choosing just the members of one existing group
      // creates nothing.
      if (!frame || !hasSeveralItems(collection)) return
      const now = new Date().toISOString()
      const windowIds = collection.windows.map(({ id }) => id)
      const group: CanvasGroup = {
        id: createId('group'),
        title: interpolateMessage(get().t('canvas.groups.defaultTitle'), { count: windowIds.length }),
        ...{ windowIds, backgroundColor: 'gray', ...frame, createdAt: now, updatedAt: now },
      }
      // No node is in two groups: each would carry it along.
      const members = new Set(windowIds)
      // Each former group gives up the chosen nodes. If a group holds a, b and x, and a and c are
      // chosen, it stays with b and x under its old id. If all three are chosen, it yields nothing
      // and drops out.
      const remaining = document.groups.flatMap((former) => withoutMembers(former, members, document.windows, now))
      const remainingIds = new Set(remaining.map(({ id }) => id))
      const dissolvedIds = document.groups.map(({ id }) => id).filter((id) => !remainingIds.has(id))
      // The group of a script's videos comes back, and its compositions then go on following it.
      const windows = detachCompositionGroupSubscriptions(
        document.windows,
        new Set(dissolvedIds.filter((id) => !isScriptVideoGroupId(id))),
        now,
      )
      const next = { ...document, windows, groups: [...remaining, group] }
      // A refused save must end here: the new id would otherwise be selected without a group in
      // the document to go with it.
      if (!editor.saveDocument(next, recordedCanvasHistoryCommit('group.create'))) return
      selectGroup(group.id)
      // Only dissolved groups count. One that merely lost some nodes keeps its id, and a
      // connection drawn from it goes on.
      set(endGroupConnection(get(), dissolvedIds))
    },

    ungroupSelectedGroup() {
      const document = documentRef.current
      const group = getSelectedGroup(get())
      if (!group) return
      const groups = document.groups.filter(({ id }) => id !== group.id)
      if (!editor.saveDocument({ ...document, groups }, recordedCanvasHistoryCommit('group.ungroup'))) return
      const present = new Set(document.windows.map(({ id }) => id))
      // A group may list ids that have no window, and these must not get into the selection.
      const windowIds = group.windowIds.filter((id) => present.has(id))
      editor.selectWindowsByIds(windowIds, { selectMatchingGroup: false })
      set(endGroupConnection(get(), [group.id]))
    },

    updateSelectedGroupBackgroundColor(backgroundColor) {
      const document = documentRef.current
      const group = getSelectedGroup(get())
      // A group without a colour counts as gray. Choosing the colour it already has saves nothing,
      // so no history entry arises.
      if (!group || (group.backgroundColor ?? 'gray') === backgroundColor) return
      const updated = { ...group, backgroundColor, updatedAt: new Date().toISOString() }
      // The group is found by identity, so it has to be the very object that documentRef.current
      // holds, not a copy.
      const groups = document.groups.map((other) => (other === group ? updated : other))
      editor.saveDocument({ ...document, groups }, recordedCanvasHistoryCommit('group.background-color'))
    },
  }
}

function endGroupConnection({ connectingFromGroupId }: EditorState, goneGroupIds: readonly string[]): Partial<EditorState> {
  // The empty patch changes no field, which lets callers pass the result to set without a check.
  return connectingFromGroupId !== null && goneGroupIds.includes(connectingFromGroupId) ? NO_CONNECTION_DRAFT : {}
}

/** Compositions stop following the groups. */
function detachCompositionGroupSubscriptions(windows: CanvasWindow[], groupIds: ReadonlySet<string>, updatedAt: string): CanvasWindow[] {
  if (groupIds.size === 0) return windows
  return windows.map((window) => {
    if (window.type !== 'composition') return window
    const followed = toTexts(window.data.sourceGroupIds)
    const sourceGroupIds = followed.filter((id) => !groupIds.has(id))
    // Equal lengths mean that nothing was removed. The window then stays the same object and keeps
    // its updatedAt.
    return sourceGroupIds.length === followed.length ? window : { ...window, data: { ...window.data, sourceGroupIds }, updatedAt }
  })
}
