import type { CanvasDocument } from './canvas-document'
import { normalizeWorkbenchGroups } from './canvas-group-rules'
import { type NormalizeCanvasOptions, normalizeWorkbenchWindow } from './normalize-canvas-window'
import { settleCanvasDocument } from './settle-canvas-document'
import { syncScriptVideoOwnershipConnections } from './script-video-connections'
import { adjustWorkflowLayoutForScriptNodeSize } from './script-workflow-layout'

/** Repairs a stored document before it is shown. No node is ever dropped, whatever its type or data. */
export function normalizeWorkbenchDocument(document: CanvasDocument, options: NormalizeCanvasOptions = {}): CanvasDocument {
  const layout = adjustWorkflowLayoutForScriptNodeSize(document)
  const windows = layout.windows.map((window) => normalizeWorkbenchWindow(window, options))
  const connections = syncScriptVideoOwnershipConnections({ connections: document.connections ?? [], windows, now: document.updatedAt })
  const synced = settleCanvasDocument({ ...document, windows, connections })
  return { ...synced, groups: normalizeWorkbenchGroups(document.groups ?? [], synced.windows, layout.relaidWindowIds) }
}
