/*
 * Turns the drawing of a connection into editor state first and a saved document last. A start
 * method puts an anchor into the draft, and completing reads that draft, connects what it can and
 * clears it. Creating a connected node takes its anchor from the caller instead and clears the
 * draft only when it succeeds. The document is read anew through documentRef in each call, and
 * whether two nodes may be connected is left to resolveCanvasConnectionCandidate.
 */
import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasGroup, CanvasWindow } from '#schema/canvas/canvas-document'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { type ConnectionDirection, resolveCanvasConnectionCandidate } from '#interface-rules/canvas/connection-rules'
import { normalizeWorkbenchWindow } from '#schema/canvas/normalize-canvas-window'
import { toTexts } from '#schema/record-reading'
import { createDefaultNodeTitle, createNode } from '../node-actions/new-node'
import type { ModuleDefinition } from '../node-types/module-definition'
import type { CanvasEditor } from '../editor/canvas-editor'
import { type ConnectionDraft, NO_CONNECTION_DRAFT, selectOnlyWindow } from '../editor/editor-state'
import { connectVideosInOrder, listGroupVideos } from '../groups/group-videos'
import { includeVideos, patchWindow, withConnection } from './connection-repairs'

export interface ConnectionGestures {
  /** Where the connection was begun, this gives it up. */
  startConnection: (windowId: string, direction?: ConnectionDirection) => void
  /** Takes the group's videos along. */
  startGroupConnection: (groupId: string) => void
  /**
   * Clears the draft and leaves the document as it is.
   */
  cancelConnectionGesture: () => void
  /** The connection that is being drawn ends at this node. */
  completeConnection: (windowId: string) => void
  /** Answers the new node, or nothing when it can't be connected. */
  createConnectedWindowFromGesture: (
    definition: ModuleDefinition,
    position: CanvasPoint,
    gesture: { anchorWindowId: string; direction: ConnectionDirection },
  ) => string | undefined
}

export function createConnectionGestures(editor: CanvasEditor): ConnectionGestures {
  const { get, set, documentRef } = editor
  const cancelConnectionGesture = () => set(NO_CONNECTION_DRAFT)

  function connectWindows(anchorWindowId: string, candidateWindowId: string, direction: ConnectionDirection) {
    const document = documentRef.current
    const candidate = resolveCanvasConnectionCandidate({ document, anchorWindowId, candidateWindowId, direction })
    if (candidate.status !== 'allowed') {
      // So it can be deleted without a pointer.
      const existing = document.connections.find(
        ({ fromWindowId, toWindowId }) => fromWindowId === candidate.fromWindowId && toWindowId === candidate.toWindowId,
      )
      // A refused pair that is already connected this way gets its connection selected, and
      // nothing is saved.
      if (existing) editor.selectConnection(existing.id)
      return
    }
    editor.saveDocument(withConnection(document, candidate), recordedCanvasHistoryCommit('connection.add'))
  }

  /** The composition follows the group from now on, also where it had left some of its videos out. */
  function connectGroup(groupId: string, compositionId: string) {
    const document = documentRef.current
    const group = document.groups.find(({ id }) => id === groupId)
    const composition = document.windows.find(({ id, type }) => id === compositionId && type === 'composition')
    // A group can only end at a composition. At any other node nothing is saved, though
    // completeConnection still clears the draft.
    if (!group || !composition) return
    const videos = listGroupVideos(group, document.windows)
    const connected = new Set(document.connections.filter((line) => line.toWindowId === compositionId).map((line) => line.fromWindowId))
    // With videos a, b and c in the group and b already connected, only a and c get new
    // connections, so b isn't connected twice.
    const missing = videos.filter(({ id }) => !connected.has(id))
    const sourceGroupIds = toTexts(composition.data.sourceGroupIds)
    const included = includeVideos(composition, videos)
    // All three must hold before the save is skipped: no video lacks its connection, the group is
    // already followed, and includeVideos has nothing to change. Drawing the same connection again
    // then adds no step to the history.
    if (missing.length === 0 && sourceGroupIds.includes(groupId) && !included) return

    const patch = { ...included, sourceGroupIds: toTexts([...sourceGroupIds, groupId]) }
    const windows = patchWindow(document.windows, composition, patch)
    const next = { ...document, windows, connections: [...document.connections, ...connectVideosInOrder(missing, compositionId)] }
    // The changed composition and the new connections go into one save, so a single commit covers
    // the whole group.
    editor.saveDocument(next, recordedCanvasHistoryCommit('connection.add-group'))
  }

  return {
    cancelConnectionGesture,
    startConnection(windowId, direction = 'outgoing') {
      // The direction picks which field of the draft holds the node: an incoming connection ends
      // at it, an outgoing one begins there.
      const anchor = direction === 'incoming' ? 'connectingToWindowId' : 'connectingFromWindowId'
      const window = documentRef.current.windows.find(({ id }) => id === windowId)
      // Only the same node in the same direction counts as begun. Outgoing twice from one node
      // gives the draft up, while outgoing and then incoming replaces it with a new one.
      const isBegun = get()[anchor] === windowId
      set(isBegun || !window ? NO_CONNECTION_DRAFT : draftFrom({ [anchor]: windowId }, portOf(window, direction)))
    },
    startGroupConnection(groupId) {
      const { groups, windows } = documentRef.current
      const group = groups.find(({ id }) => id === groupId)
      if (!group || listGroupVideos(group, windows).length === 0) return
      // Only the draft point is set for a group; the start point stays as the empty draft has it.
      const draft = { connectingFromGroupId: groupId, connectionDraftPoint: portOf(group, 'outgoing') }
      // For a group that was already begun the spread value is false, which adds nothing, so the
      // empty draft remains.
      set({ ...NO_CONNECTION_DRAFT, ...(get().connectingFromGroupId !== groupId && draft) })
    },
    completeConnection(windowId) {
      const { connectingFromGroupId, connectingFromWindowId, connectingToWindowId } = get()
      // The start methods all build on the empty draft, so they leave just one anchor set, and one
      // branch runs.
      if (connectingFromGroupId) connectGroup(connectingFromGroupId, windowId)
      else if (connectingFromWindowId) connectWindows(connectingFromWindowId, windowId, 'outgoing')
      else if (connectingToWindowId) connectWindows(connectingToWindowId, windowId, 'incoming')
      else return
      // Runs after a refused connection too, so the gesture ends at the node either way.
      cancelConnectionGesture()
    },

    createConnectedWindowFromGesture(definition, position, { anchorWindowId, direction }) {
      // World assets are chosen in a dialog of their own.
      if (definition.type === 'world-asset') return undefined
      const current = documentRef.current
      const title = createDefaultNodeTitle(definition, current.windows)
      const node = normalizeWorkbenchWindow(createNode(definition, position, current.windows, { title }))
      // The rule finds nodes by id in the document it is given, so the new node is put into a copy
      // first. When the connection is refused the copy is dropped, and no loose node stays behind.
      const document = { ...current, windows: [...current.windows, node] }
      const candidate = resolveCanvasConnectionCandidate({ document, anchorWindowId, candidateWindowId: node.id, direction })
      if (candidate.status !== 'allowed') return undefined
      const commit = recordedCanvasHistoryCommit('node.add-connected')
      // Node and connection are saved together. If the save doesn't go through, selection and
      // draft stay as they were.
      if (!editor.saveDocument(withConnection(document, candidate), commit)) return undefined
      set({ ...selectOnlyWindow(node.id), ...NO_CONNECTION_DRAFT, editingTextWindowId: node.type === 'text-editor' ? node.id : null })
      return node.id
    },
  }
}

/**
 * Both points begin at the port, so the line has no length until the draft point moves.
 */
function draftFrom(anchor: Partial<ConnectionDraft>, point: CanvasPoint): ConnectionDraft {
  return { ...NO_CONNECTION_DRAFT, ...anchor, connectionStartPoint: point, connectionDraftPoint: point }
}

/** In the middle of the right edge, or of the left one for connections that come in. */
function portOf({ x, y, width, height }: CanvasWindow | CanvasGroup, direction: ConnectionDirection): CanvasPoint {
  // A node at x 100, y 50 that is 200 wide and 80 high has its outgoing port at 300, 90 and its
  // incoming one at 100, 90.
  return { x: direction === 'incoming' ? x : x + width, y: y + height / 2 }
}
