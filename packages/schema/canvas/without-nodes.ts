import type { CanvasDocument } from './canvas-document'

/** The document without the nodes, their connections, and the groups that they leave empty. */
export function withoutNodes(document: CanvasDocument, nodeIds: ReadonlySet<string>): CanvasDocument {
  if (nodeIds.size === 0) return document
  const stays = (id: string) => !nodeIds.has(id)
  const groups = document.groups.flatMap((group) => {
    const windowIds = group.windowIds.filter(stays)
    if (windowIds.length === group.windowIds.length) return group
    return windowIds.length > 0 ? { ...group, windowIds } : []
  })
  const connections = document.connections.filter(({ fromWindowId, toWindowId }) => stays(fromWindowId) && stays(toWindowId))
  return { ...document, windows: document.windows.filter(({ id }) => stays(id)), connections, groups }
}
