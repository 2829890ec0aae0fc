import { isRecord, type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { getScriptAssetGroupId, getScriptBatchGroupId } from '#schema/canvas/canvas-group-rules'
import { indexWindows } from '#schema/canvas/canvas-index'
import { SCRIPT_ASSET_GROUP_KINDS } from '#schema/canvas/layout/script-batches'

/** What belongs to the production of one script. */
export interface CanvasProductionScope {
  /** The script node. */
  productionWindowId: string
  /** The script node and everything else. */
  windowIds: Set<string>
  groupIds: Set<string>
  /** Between two nodes of the production. */
  connectionIds: Set<string>
  assetWindowIds: Set<string>
  videoWindowIds: Set<string>
  compositionWindowIds: Set<string>
  /** Assets that other scripts use, too. */
  sharedAssetWindowIds: Set<string>
}

/** Nothing when the node is no script. */
export function resolveProductionScope(document: CanvasDocument, productionWindowId: string): CanvasProductionScope | undefined {
  const { windows, groups, connections } = document
  const production = indexWindows(windows).get(productionWindowId)
  if (production?.type !== 'script') return undefined
  const videoGroupId = getScriptBatchGroupId(productionWindowId, 'videos')
  const automaticGroupIds = [videoGroupId, ...SCRIPT_ASSET_GROUP_KINDS.map((kind) => getScriptAssetGroupId(productionWindowId, kind))]
  const scriptAssets = listScriptAssetWindowIds(production.data)
  const inputs = new Set(connections.filter(({ toWindowId }) => toWindowId === productionWindowId).map(({ fromWindowId }) => fromWindowId))

  const idsOf = (members: readonly CanvasWindow[]) => new Set(members.map(({ id }) => id))
  const texts = windows.filter(({ id, type }) => type === 'text-editor' && inputs.has(id))
  const assets = idsOf(windows.filter((window) => isProductionAssetWindow(window, productionWindowId, scriptAssets, inputs)))
  const guides = windows.filter((window) => isProductionGuideWindow(window, productionWindowId))
  const videos = idsOf(windows.filter(({ type, data }) => type === 'video-generation' && data.sourceScriptWindowId === productionWindowId))
  const compositions = windows.filter(
    ({ type, data }) =>
      type === 'composition' &&
      (toList(data.sourceGroupIds).includes(videoGroupId) ||
        toList(data.clips).some((clip) => videos.has(toText(toRecord(clip).sourceWindowId)))),
  )
  const windowIds = new Set([productionWindowId, ...idsOf(texts), ...assets, ...idsOf(guides), ...videos, ...idsOf(compositions)])
  const isWithin = (id: string) => windowIds.has(id)
  return {
    productionWindowId,
    windowIds,
    groupIds: new Set(groups.filter((group) => automaticGroupIds.includes(group.id) || group.windowIds.some(isWithin)).map(({ id }) => id)),
    connectionIds: new Set(connections.filter((line) => isWithin(line.fromWindowId) && isWithin(line.toWindowId)).map(({ id }) => id)),
    assetWindowIds: assets,
    videoWindowIds: videos,
    compositionWindowIds: idsOf(compositions),
    sharedAssetWindowIds: findSharedAssets(document, assets),
  }
}

/** Whether the production is made from that world asset, picture or sound. */
function isProductionAssetWindow(
  { id, type, data }: CanvasWindow,
  productionWindowId: string,
  scriptAssetWindowIds: ReadonlySet<string>,
  directInputWindowIds: ReadonlySet<string>,
): boolean {
  if (type === 'audio') return directInputWindowIds.has(id)
  if (type !== 'world-asset' && type !== 'image-generation') return false
  if (scriptAssetWindowIds.has(id) || directInputWindowIds.has(id)) return true
  const { scriptAssetBinding } = type === 'world-asset' ? toRecord(data.imageGeneration) : data
  return (
    names(scriptAssetBinding, productionWindowId) || (type === 'world-asset' && data.autoCreatedByScriptWindowId === productionWindowId)
  )
}

/** Whether the node is a storyboard guide board of the production. */
function isProductionGuideWindow({ type, data }: CanvasWindow, productionWindowId: string): boolean {
  if (type !== 'image-generation' && type !== 'storyboard-guide-board') return false
  return names(data.storyboardGuideBinding, productionWindowId) || names(data.storyboardGuideSelection, productionWindowId)
}

export function hasActiveScriptVideoGeneration(windows: readonly CanvasWindow[], scriptWindowId: string | undefined): boolean {
  if (!scriptWindowId) return false
  return windows.some(
    ({ type, data }) =>
      type === 'video-generation' &&
      data.sourceScriptWindowId === scriptWindowId &&
      (data.status === 'queued' || data.status === 'generating'),
  )
}

function names(binding: unknown, scriptWindowId: string): boolean {
  return isRecord(binding) && binding.scriptWindowId === scriptWindowId
}

function listScriptAssetWindowIds(data: JsonRecord): Set<string> {
  const { characters, scenes, props } = toRecord(data.script)
  const assets = [characters, scenes, props].flatMap(toList).map(toRecord)
  return new Set(assets.flatMap((asset) => [toText(asset.worldAssetWindowId), toText(asset.imageWindowId)]).filter((id) => id !== ''))
}

function findSharedAssets({ windows, connections }: CanvasDocument, assets: ReadonlySet<string>): Set<string> {
  const byId = indexWindows(windows)
  const users = new Map<string, Set<string>>()
  for (const { fromWindowId, toWindowId } of connections) {
    if (!assets.has(fromWindowId) || byId.get(toWindowId)?.type !== 'script') continue
    users.set(fromWindowId, (users.get(fromWindowId) ?? new Set()).add(toWindowId))
  }
  return new Set([...users].filter(([, scripts]) => scripts.size > 1).map(([id]) => id))
}
