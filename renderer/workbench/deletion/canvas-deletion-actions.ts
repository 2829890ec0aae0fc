import type { CanvasDeletionPlan } from './canvas-deletion-plan'

/** Deletes at once, or asks first where more than one node or a production is concerned. */
export interface CanvasDeletionActions {
  requestDeleteWindow: (windowId: string) => Promise<void>
  requestDeleteWindows: (windowIds: readonly string[]) => void
  /** The selected group, or else the loose selection. */
  requestDeleteActiveCollection: () => void
  confirmCanvasDeletion: () => Promise<void>
  /** True when the nodes are gone and stored as gone. */
  deleteWindows: (plan: CanvasDeletionPlan, kind: 'node.delete' | 'selection.delete' | 'group.delete') => Promise<boolean>
}
