/*
 * Settles which node represents a script's asset, then rewrites the document around that choice.
 * The node is picked first, because its id goes into the script, and the script's new state
 * decides which older nodes lose their connection. The changes to windows, connections and groups
 * are returned together as a new document, and the one passed in stays as it was.
 */
import { centerSize } from '#schema/canvas/canvas-bounds'
import type { CanvasConnection, CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { createId } from '#schema/canvas/create-id'
import { getImageGenerationTaskData } from '#schema/canvas/generation-state/index'
import type { ScriptData, WorldAssetData } from '#schema/canvas/node-data'
import { worldAssetNodeSize } from '#schema/canvas/node-sizes'
import { createWorldAssetInstanceName, getWorldAssetIdentity } from '../canvas/world-asset-names'
import type { GeneratedScriptAsset } from '#schema/production/generated-script'
import { readString } from '#schema/record-reading'
import { getAllScriptAssets } from '../script-state/script-assets'
import { type FoundScriptAsset, getScriptAssetPreparationStatus, replaceScriptAsset } from './script-asset-links'

export interface ScriptAssetCommit {
  document: CanvasDocument
  /** The node that shows the asset now. */
  reference: CanvasWindow
  /** The image node that it has replaced. */
  removedWindowId: string | undefined
}

interface Placement {
  /** The asset as it is to be stored, with the script as it is now. */
  found: FoundScriptAsset
  /**
   * Replaces the asset with the same id in the script; its worldAssetWindowId is overwritten with
   * the id of the chosen node.
   */
  asset: GeneratedScriptAsset
  data: WorldAssetData
  /** The node that the image belongs to. It serves when no other does, also one that isn't in the document yet. */
  source: CanvasWindow
}

/** Shows a script's asset on exactly one world asset node that is connected into the script. */
export function placeScriptAssetNode(document: CanvasDocument, { found, asset, data, source }: Placement): ScriptAssetCommit {
  const now = new Date().toISOString()
  const scriptId = found.scriptNode.id
  const identity = getWorldAssetIdentity(data)
  // Compares the entity that a node stands for, not the id of the node.
  const showsAsset = (window: CanvasWindow) => window.type === 'world-asset' && getWorldAssetIdentity(window.data) === identity
  const previousId = found.asset.worldAssetWindowId
  // Checks for the same object, so a source that is already in the document must be passed as
  // found there, not as a copy.
  const isPlaced = document.windows.includes(source)

  // A source that is a world asset node is itself preferred; otherwise the node that the asset had
  // before is.
  const target = findReferenceNode(document, scriptId, source.type === 'world-asset' ? source.id : previousId, showsAsset)
  const base = target ?? source
  // True for a node of another type that turns into a world asset, and for a source that is not in
  // the document yet. Only these are resized and marked as created for this script.
  const isNew = base.type !== 'world-asset' || (!target && !isPlaced)
  // An existing node keeps its name while it shows the same entity. One that is reused for another
  // entity gets a new name.
  const keepsName = !isNew && (!target || showsAsset(target))
  // Leaves out the node itself, so that its present name does not count as taken.
  const others = document.windows.filter(({ id }) => id !== base.id)
  const instanceName = keepsName ? (readString(base.data, 'instanceName') ?? base.title) : createWorldAssetInstanceName(data, others)
  const autoCreatedByScriptWindowId = isNew ? scriptId : readString(base.data, 'autoCreatedByScriptWindowId')
  const reference: CanvasWindow = {
    ...base,
    ...(isNew && centerSize(base, worldAssetNodeSize)),
    type: 'world-asset',
    title: instanceName,
    data: { ...data, instanceName, autoCreatedByScriptWindowId } satisfies WorldAssetData,
    updatedAt: now,
  }
  // The image node goes only when another node takes over its image. Without a target it becomes
  // the asset node and keeps its id.
  const removedWindowId = target && source.type === 'image-generation' ? source.id : undefined
  const script = replaceScriptAsset(found.script, { ...asset, worldAssetWindowId: reference.id })
  // Must be worked out from the script that already contains the new asset, or the status would
  // lag behind.
  const scriptPatch: ScriptData = { script, assetPreparationStatus: getScriptAssetPreparationStatus(script) }

  const windows = document.windows.flatMap((window) => {
    if (window.id === reference.id) return reference
    if (window.id === removedWindowId) return []
    if (window.id === scriptId) return { ...window, data: { ...window.data, ...scriptPatch }, updatedAt: now }
    // A source that stays beside the reference gives up a run that was bound to this script,
    // because the reference carries the generation now.
    const ranForScript =
      window === source && data.imageGeneration && getImageGenerationTaskData(window)?.scriptAssetBinding?.scriptWindowId === scriptId
    return ranForScript ? { ...window, data: { ...window.data, imageGeneration: undefined }, updatedAt: now } : window
  })
  // The loop above replaces by id, so a source that was not in the document has yet to be added.
  if (!windows.includes(reference)) windows.push(reference)

  // Other nodes of the same entity stay on the canvas and lose only their connection into this
  // script.
  const supersededIds = new Set(windows.filter((window) => window !== reference && showsAsset(window)).map(({ id }) => id))
  // The former node is disconnected too, unless some asset of the updated script still points to
  // it.
  if (previousId && !getAllScriptAssets(script).some(({ worldAssetWindowId }) => worldAssetWindowId === previousId))
    supersededIds.add(previousId)
  // The filter makes a new array, so the push below does not reach the document that was passed
  // in.
  const connections = document.connections.filter(
    ({ fromWindowId: from, toWindowId: to }) =>
      from !== removedWindowId && to !== removedWindowId && !(to === scriptId && supersededIds.has(from)),
  )
  if (!leadsInto(connections, reference.id, scriptId)) {
    connections.push({ id: createId('connection'), fromWindowId: reference.id, toWindowId: scriptId, createdAt: now })
  }
  const groups = removedWindowId
    ? document.groups.map((group) => ({ ...group, windowIds: group.windowIds.filter((id) => id !== removedWindowId) }))
    : document.groups
  return { document: { ...document, windows, connections, groups }, reference, removedWindowId }
}

/** A node that feeds another script is never taken. */
export function findReferenceNode(
  { windows, connections }: CanvasDocument,
  scriptId: string,
  preferredId: string | undefined,
  showsAsset: (window: CanvasWindow) => boolean,
): CanvasWindow | undefined {
  // One connection into another script is enough to rule a node out, even if it also leads into
  // this one.
  const otherScriptIds = new Set(windows.filter(({ id, type }) => type === 'script' && id !== scriptId).map(({ id }) => id))
  const takenIds = new Set(connections.filter(({ toWindowId }) => otherScriptIds.has(toWindowId)).map(({ fromWindowId }) => fromWindowId))
  const available = windows.filter(({ id, type }) => type === 'world-asset' && !takenIds.has(id))
  const preferred = available.find(({ id }) => id === preferredId)
  if (preferred && showsAsset(preferred)) return preferred
  // Next comes a node that shows the entity and already leads into the script. The preferred node
  // is the last resort, although it shows something else and will be rewritten.
  return available.find((window) => showsAsset(window) && leadsInto(connections, window.id, scriptId)) ?? preferred
}

export function leadsInto(connections: readonly CanvasConnection[], fromId: string, toId: string): boolean {
  return connections.some(({ fromWindowId, toWindowId }) => fromWindowId === fromId && toWindowId === toId)
}
