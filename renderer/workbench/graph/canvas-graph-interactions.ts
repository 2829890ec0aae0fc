import type { CanvasPoint } from '#canvas/canvas-point'
import type { ConnectionDirection } from '#schema/canvas/connection-rules'
import type { ModuleDefinition } from '../../nodes/module-definition'

/** Copies, names and connects nodes. */
export interface CanvasGraphInteractions {
  /** False when there is no such node. */
  copyWindow: (windowId: string) => boolean
  copySelectedWindow: () => boolean
  /** False when nothing was pasted, as the clipboard holds something else by now. */
  pasteCopiedWindow: (position: CanvasPoint | undefined, clipboardToken: string | undefined) => boolean

  validateWindowName: (windowId: string, name: string) => boolean
  warnDuplicateWindowName: () => void
  renameWindow: (windowId: string, name: string) => void

  startConnection: (windowId: string, direction?: ConnectionDirection) => void
  /** Takes the group's videos along. */
  startGroupConnection: (groupId: string) => void
  cancelConnectionGesture: () => void
  /** The connection that is being drawn ends at this node. */
  completeConnection: (windowId: string) => void
  /** Answers the new node, or nothing when it can't be connected. */
  createConnectedWindowFromGesture: (
    definition: ModuleDefinition,
    position: CanvasPoint,
    gesture: { anchorWindowId: string; direction: ConnectionDirection },
  ) => string | undefined

  selectConnection: (connectionId: string) => void
  deleteConnection: (connectionId: string) => void
  deleteSelectedConnection: () => void
}
