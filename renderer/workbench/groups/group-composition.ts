/*
 * Creates a composition node beside a group's nodes and connects the group's videos to it. The
 * node and its connections are saved in one step, and only after a successful save is the new node
 * selected and revealed together with the group's nodes.
 */
import { getBoundsForItems } from '#schema/canvas/canvas-bounds'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { indexWindows } from '#schema/canvas/canvas-index'
import { derivedModuleGap } from '#schema/canvas/layout/layout-gaps'
import { moveRightPastWindows } from '#schema/canvas/layout/script-composition'
import { normalizeWorkbenchWindow } from '#schema/canvas/normalize-canvas-window'
import { findDuplicateName } from '#schema/entity-names'
import { createDefaultNodeTitle, createNode } from '../node-actions/new-node'
import type { CanvasEditor } from '../editor/canvas-editor'
import { selectOnlyWindow } from '../editor/editor-state'
import { connectVideosInOrder, listGroupVideos } from './group-videos'

export interface GroupComposition {
  /** Answers the new composition, which follows the group's videos. */
  createCompositionFromGroup: (groupId: string) => string | undefined
}

export function createGroupComposition(editor: CanvasEditor): GroupComposition {
  return {
    createCompositionFromGroup(groupId) {
      const document = editor.documentRef.current
      const { windows } = document
      const group = document.groups.find(({ id }) => id === groupId)
      const definition = editor.get().moduleDefinitionMap.get('composition')
      const videos = group ? listGroupVideos(group, windows) : []
      const windowsById = indexWindows(windows)
      // Measured around the nodes themselves, not taken from the group's frame.
      const bounds = getBoundsForItems(group?.windowIds.flatMap((id) => windowsById.get(id) ?? []) ?? [])
      // An unknown group ends here too, as its list of videos is empty.
      if (!definition || !bounds || videos.length === 0) return undefined

      // With nodes that begin at x 100 and span 600, the left edge is 700 plus the gap, level with
      // the top of the bounds.
      const beside = { x: bounds.x + bounds.width + derivedModuleGap, y: bounds.y, ...definition.defaultSize }
      const position = moveRightPastWindows(beside, windows)
      const compositions = windows.filter(({ type }) => type === definition.type).map(({ id, title }) => ({ id, name: title }))
      // Only the titles of other compositions count. The plain title is used while none of them
      // has it, and a generated one otherwise.
      const isTaken = findDuplicateName(compositions, definition.title) !== undefined
      const title = isTaken ? createDefaultNodeTitle(definition, windows) : definition.title
      // The source fields come after the initial data and so win over it.
      const data = { ...definition.createInitialData(), sourceGroupIds: [groupId], excludedSourceWindowIds: [], excludedShotIds: [] }
      const composition = normalizeWorkbenchWindow(createNode(definition, position, windows, { title, data }))
      const next = {
        ...document,
        windows: [...windows, composition],
        connections: [...document.connections, ...connectVideosInOrder(videos, composition.id)],
      }
      // Leaves before the selection changes, so that it cannot name a node that was not saved.
      if (!editor.saveDocument(next, recordedCanvasHistoryCommit('composition.from-group'))) return undefined
      editor.set(selectOnlyWindow(composition.id))
      editor.revealWindows([...(group?.windowIds ?? []), composition.id])
      return composition.id
    },
  }
}
