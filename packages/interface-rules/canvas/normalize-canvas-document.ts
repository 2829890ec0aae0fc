import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { normalizeWorkbenchGroups } from '#schema/canvas/canvas-group-rules'
import { keepReferencesOfClips } from '#schema/canvas/filmed-shots'
import { type NormalizeCanvasOptions, normalizeWorkbenchWindow } from '#schema/canvas/normalize-canvas-window'
import { settleCanvasDocument } from '#schema/canvas/settle-canvas-document'
import { syncScriptVideoOwnershipConnections } from '#schema/canvas/script-video-connections'
import { adjustWorkflowLayoutForScriptNodeSize } from './script-workflow-layout'

/** Repairs a stored document before it is shown. No node is ever dropped, whatever its type or data. */
export function normalizeWorkbenchDocument(document: CanvasDocument, options: NormalizeCanvasOptions = {}): CanvasDocument {
  const layout = adjustWorkflowLayoutForScriptNodeSize(document)
  const windows = keepReferencesOfClips(layout.windows).map((window) => normalizeWorkbenchWindow(window, options))
  const connections = syncScriptVideoOwnershipConnections({ connections: document.connections ?? [], windows, now: document.updatedAt })
  const synced = settleCanvasDocument({ ...document, windows, connections })
  return { ...synced, groups: normalizeWorkbenchGroups(document.groups ?? [], synced.windows, layout.relaidWindowIds) }
}
