import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { createUniqueNumberedEntityName } from '#schema/copy-names'
import { type JsonRecord, toText } from '#schema/record-reading'

/** The same for all nodes that show one asset. */
export function getWorldAssetIdentity({ worldId, entityType, entityId, entityUri }: JsonRecord): string | undefined {
  const parts = [worldId, entityType, entityId].map(toText)
  return parts.includes('') ? toText(entityUri) || undefined : parts.join(':')
}

/** What a new node of a world asset is called: like the asset, with a number when another node of the asset has the name. */
export function createWorldAssetInstanceName(data: JsonRecord, windows: readonly CanvasWindow[]): string {
  const name = toText(data.entityName ?? data.instanceName) || 'World Asset'
  const identity = getWorldAssetIdentity(data)
  if (!identity) return name
  const siblings = windows.filter((window) => window.type === 'world-asset' && getWorldAssetIdentity(window.data) === identity)
  return createUniqueNumberedEntityName(
    name,
    siblings.map((window) => ({ id: window.id, name: toText(window.data.instanceName) || window.title })),
  )
}
