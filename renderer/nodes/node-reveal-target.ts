import type { WorkspaceRevealTarget } from '#bridge/local-store/workspace-folder'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { toText } from '#schema/record-reading'

/** Where the workspace folder keeps what a node shows: a world's asset lies with its world. */
export function localFileRevealTargetForNode({ id, type, data }: CanvasWindow, projectId: string): WorkspaceRevealTarget {
  const worldId = toText(data.worldId)
  const entityId = toText(data.entityId)
  if (type === 'world-asset' && worldId && entityId) return { kind: 'asset', entityId, parentId: worldId }
  return { kind: 'node', entityId: id, parentId: projectId }
}
