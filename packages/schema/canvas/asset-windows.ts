/*
 * Matches canvas nodes with the assets of a generated script, in both directions. Nodes are first
 * reduced to a subject of kind, name and entity id, so that world asset nodes and image nodes can
 * be compared with an asset by the same rules. Explicit links such as window, draft and entity ids
 * are tried along with a fallback on kind and normalized name. The lookups take the first match,
 * so the order of the lists passed in decides between several candidates.
 */
import type { CanvasDocument, CanvasWindow } from './canvas-document'
import { indexInputs, indexWindows } from './canvas-index'
import { getImageGenerationTaskData } from './generation-state/index'
import { asNode } from './node-data'
import { type GeneratedScriptAsset, getLinkedEntityId } from '../production/generated-script'
import { readEnum } from '../record-reading'
import { worldAssetKindToGeneratedImageTargetKind } from '../records/canonical-image-role'
import { WORLD_ASSET_KINDS, type WorldAssetKind } from '../records/world'
import { normalizeMentionText } from '../prompts/mentions/asset-name-search'

// Which nodes of a canvas stand for which assets of a script.

/** What a world asset node shows, or what an image node was made for. */
export interface NodeSubject {
  kind: WorldAssetKind | undefined
  name: string
  entityId: string | undefined
}

/**
 * For an image node, the asset it was made for goes before the one it was saved as, both for the
 * name and for the entity id. Only a missing name falls back to the window's title; an empty one
 * is kept.
 */
export function readNodeSubject(window: CanvasWindow): NodeSubject {
  const asset = asNode(window, 'world-asset')?.data
  if (asset)
    return { kind: readEnum(asset, WORLD_ASSET_KINDS, 'entityType'), name: asset.entityName ?? window.title, entityId: asset.entityId }
  const { targetAsset, savedWorldAsset } = asNode(window, 'image-generation')?.data ?? {}
  return {
    kind: WORLD_ASSET_KINDS.find((kind) => worldAssetKindToGeneratedImageTargetKind(kind) === targetAsset?.kind),
    name: targetAsset?.name ?? window.title,
    entityId: targetAsset?.entityId ?? (typeof savedWorldAsset?.entityId === 'string' ? savedWorldAsset.entityId : undefined),
  }
}

/**
 * The draft id must be present on the asset, or an asset and an image that both lack one would
 * count as a pair.
 */
export function isScriptAssetSourceImageWindow(window: CanvasWindow, asset: GeneratedScriptAsset): boolean {
  const data = asNode(window, 'image-generation')?.data
  return (
    data !== undefined && (window.id === asset.imageWindowId || (Boolean(asset.draftAssetId) && data.draftAssetId === asset.draftAssetId))
  )
}

/** The node whose image run was started for the asset. */
export function findScriptAssetGenerationWindow(
  windows: readonly CanvasWindow[],
  scriptWindowId: string,
  asset: GeneratedScriptAsset,
): CanvasWindow | undefined {
  const bound = windows.filter((window) => {
    const binding = getImageGenerationTaskData(window)?.scriptAssetBinding
    return binding?.scriptWindowId === scriptWindowId && binding.assetId === asset.id
  })
  // Several nodes can be bound to one asset. The one that the asset itself points to wins, and
  // otherwise the first on the canvas.
  return bound.find(({ id }) => id === asset.worldAssetWindowId || id === asset.imageWindowId) ?? bound[0]
}

export function findScriptAssetForImageWindow(
  assets: readonly GeneratedScriptAsset[],
  window: CanvasWindow,
): GeneratedScriptAsset | undefined {
  const subject = readNodeSubject(window)
  // Read apart from the subject, whose entity id may be that of the target asset; here only the
  // entity that the image was saved as counts.
  const savedEntityId = asNode(window, 'image-generation')?.data.savedWorldAsset?.entityId
  return assets.find(
    (asset) =>
      isScriptAssetSourceImageWindow(window, asset) ||
      (savedEntityId && savedEntityId === asset.promotedEntityId) ||
      isNamedAs(asset, subject),
  )
}

/** An asset that has a node is matched to no other. */
export function findScriptAssetForWorldAssetWindow(
  assets: readonly GeneratedScriptAsset[],
  window: CanvasWindow,
): GeneratedScriptAsset | undefined {
  const subject = readNodeSubject(window)
  // An asset with a node id is compared by that id alone. If it points to node A, a node B of the
  // same name doesn't match it, and the search goes on to the next asset.
  return assets.find((asset) => (asset.worldAssetWindowId ? asset.worldAssetWindowId === window.id : standsFor(asset, subject)))
}

export function findScriptAssetForWorldEntity(
  assets: readonly GeneratedScriptAsset[],
  entity: NodeSubject,
): GeneratedScriptAsset | undefined {
  return assets.find((asset) => standsFor(asset, entity))
}

export function getScriptConnectedReferenceWindows(
  { windows, connections }: Pick<CanvasDocument, 'windows' | 'connections'>,
  scriptWindowId: string,
): CanvasWindow[] {
  // Connections whose source node no longer exists contribute an empty list and so drop out.
  return (indexInputs(connections).get(scriptWindowId) ?? [])
    .flatMap(({ fromWindowId }) => indexWindows(windows).get(fromWindowId) ?? [])
    .filter(({ type }) => type === 'world-asset' || type === 'image-generation')
}

/** One node for each asset, in the assets' order: its world asset node, or else an image made for it. */
export function getReferenceWindowsForScriptAssets(
  assets: readonly GeneratedScriptAsset[],
  referenceWindows: readonly CanvasWindow[],
): CanvasWindow[] {
  const nodes = referenceWindows.map((window) => ({ window, ...readNodeSubject(window) }))
  const worldNodes = nodes.filter(({ window }) => window.type === 'world-asset')
  const imageNodes = nodes.filter(({ window }) => window.type === 'image-generation')
  // World nodes are searched completely before images, so a world node that matches only by name
  // still goes before the asset's own image. Assets without a node are left out.
  const taken = assets.flatMap((asset) => {
    const node =
      worldNodes.find((one) => (one.entityId && one.entityId === getLinkedEntityId(asset)) || isNamedAs(asset, one)) ??
      imageNodes.find((one) => one.window.id === asset.imageWindowId || isNamedAs(asset, one))
    return node?.window ?? []
  })
  // Two assets can find the same node, which is then listed once: if the first two of three assets
  // share W and the third has none, the result is just W. Don't pair it with the assets by index.
  return [...new Set(taken)]
}

/**
 * The entity id must be present, since two missing ids would otherwise be equal.
 */
function standsFor(asset: GeneratedScriptAsset, subject: NodeSubject): boolean {
  const { entityId } = subject
  return (
    (Boolean(entityId) && (entityId === asset.promotedEntityId || entityId === asset.worldMatch?.entityId)) || isNamedAs(asset, subject)
  )
}

/**
 * The kind has to agree too, so that equal names of different kinds stay apart.
 */
function isNamedAs(asset: GeneratedScriptAsset, { kind, name }: NodeSubject): boolean {
  return kind === asset.kind && normalizeMentionText(name) === normalizeMentionText(asset.name)
}
