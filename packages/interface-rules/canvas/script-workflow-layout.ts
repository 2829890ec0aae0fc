import { toList, toRecord } from '#schema/record-reading'
import { WORLD_ASSET_KINDS } from '#schema/records/world'
import type { CanvasDocument, CanvasGroup, CanvasWindow } from '#schema/canvas/canvas-document'
import { getScriptAssetGroupId, getScriptBatchGroupId } from '#schema/canvas/canvas-group-rules'
import { WORKBENCH_SCRIPT_NODE_DEFAULT_SIZE } from '#schema/canvas/node-sizes'

export interface AdjustedLayout {
  windows: CanvasWindow[]
  /** The script nodes that will take another size, and the nodes that made room. */
  relaidWindowIds: Set<string>
}

/**
 * Script nodes have one size, and what belongs to a script is laid out around it: assets below, videos to the right. When a
 * stored script node has another size, those nodes move with the edge they stand at.
 */
export function adjustWorkflowLayoutForScriptNodeSize(document: Pick<CanvasDocument, 'windows' | 'groups'>): AdjustedLayout {
  const { windows } = document
  const groups = new Map((document.groups ?? []).map((group) => [group.id, group]))
  const relaidWindowIds = new Set<string>()
  const moves = new Map<string, { x: number; y: number }>()
  const move = (id: string, x: number, y: number) => {
    const { x: movedX, y: movedY } = moves.get(id) ?? { x: 0, y: 0 }
    moves.set(id, { x: movedX + x, y: movedY + y })
  }
  for (const script of windows) {
    const right = WORKBENCH_SCRIPT_NODE_DEFAULT_SIZE.width - script.width
    const down = WORKBENCH_SCRIPT_NODE_DEFAULT_SIZE.height - script.height
    if (script.type !== 'script' || (right === 0 && down === 0)) continue
    relaidWindowIds.add(script.id)
    for (const id of listAssetWindowIds(script.id, groups)) move(id, 0, down)
    for (const id of listVideoSideWindowIds(script.id, groups, windows)) move(id, right, 0)
  }
  const moved = windows.map((window) => {
    const by = moves.get(window.id)
    if (!by || (by.x === 0 && by.y === 0)) return window
    relaidWindowIds.add(window.id)
    return { ...window, x: window.x + by.x, y: window.y + by.y }
  })
  return { windows: moves.size > 0 ? moved : windows, relaidWindowIds }
}

function listAssetWindowIds(scriptWindowId: string, groups: ReadonlyMap<string, CanvasGroup>): string[] {
  const groupIds = [
    getScriptBatchGroupId(scriptWindowId, 'assets'),
    ...WORLD_ASSET_KINDS.map((kind) => getScriptAssetGroupId(scriptWindowId, kind)),
  ]
  return groupIds.flatMap((id) => groups.get(id)?.windowIds ?? [])
}

/** The script's videos, their composition and the script's guide boards. */
function listVideoSideWindowIds(
  scriptWindowId: string,
  groups: ReadonlyMap<string, CanvasGroup>,
  windows: readonly CanvasWindow[],
): string[] {
  const videoGroupId = getScriptBatchGroupId(scriptWindowId, 'videos')
  const besides = windows.filter(({ type, data }) => {
    if (type === 'composition') return toList(data.sourceGroupIds).includes(videoGroupId)
    // Older documents hold guide boards under a type of their own.
    if (type !== 'image-generation' && type !== 'storyboard-guide-board') return false
    return toRecord(data.storyboardGuideBinding ?? data.storyboardGuideSelection).scriptWindowId === scriptWindowId
  })
  return [...(groups.get(videoGroupId)?.windowIds ?? []), ...besides.map(({ id }) => id)]
}
