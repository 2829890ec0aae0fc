import type { CanvasDocument, CanvasGroup, CanvasWindow } from '#schema/canvas/canvas-document'
import { getScriptAssetGroupId, getScriptBatchGroupId } from '#schema/canvas/canvas-group-rules'
import { indexWindows, once } from '#schema/canvas/canvas-index'
import { isScriptNodeGenerationActive } from '../canvas/is-canvas-node-workflow-active'
import { upsertAutomaticScriptAssetGroups } from '#schema/canvas/layout/automatic-groups'
import {
  arrangeNewScriptAssetWindowsByKind,
  getScriptAssetWindowIdsByKind,
  type WindowIdsByAssetKind,
} from '#schema/canvas/layout/script-batches'
import { asNode, type ScriptData } from '#schema/canvas/node-data'
import { followNamesOfWorld } from '#schema/canvas/renamed-assets'
import { mapGeneratedScripts, unlessScriptIsDamaged } from '#schema/canvas/script-shots'
import type { GeneratedScript } from '#schema/production/generated-script'
import { WORLD_ASSET_KINDS, type WorldAssetKind, type WorldBundle } from '#schema/records/world'
import { getScriptAssetPreparationStatus } from '../materialization/script-asset-links'
import { type GenerationsByIdentity, syncScriptAssetStateFromImageWindows } from './asset-state-sync'
import { replaceDeletedEntities } from './entity-nodes'

export type FormatAssetGroupTitle = (kind: WorldAssetKind, count: number) => string

export interface ScriptAssetSurroundings {
  /** Null without one, and undefined while it is being read. */
  world: WorldBundle | null | undefined
  generations: GenerationsByIdentity
  isPreparing: (scriptWindowId: string) => boolean
  formatGroupTitle: FormatAssetGroupTitle
}

/** Keeps the assets of every script, its status and its groups in step with nodes and world. The very document when they are. */
export function syncScriptAssetsOnCanvas(document: CanvasDocument, surroundings: ScriptAssetSurroundings): CanvasDocument {
  let synced = surroundings.world ? followNamesOfWorld(document, surroundings.world) : document
  for (const [id, script] of mapGeneratedScripts(synced.windows)) {
    synced = unlessScriptIsDamaged(synced, () => syncGroups(syncAssets(synced, id, script, surroundings), id, script, surroundings))
  }
  return synced
}

function syncAssets(document: CanvasDocument, id: string, stored: GeneratedScript, surroundings: ScriptAssetSurroundings): CanvasDocument {
  const windowsById = indexWindows(document.windows)
  const { world, generations } = surroundings
  const scriptNode = asNode(windowsById.get(id), 'script')
  const script = syncScriptAssetStateFromImageWindows(stored, windowsById, world, generations)
  const windows = world && scriptNode ? replaceDeletedEntities(document.windows, scriptNode, script, world) : document.windows
  const before = scriptNode?.data.assetPreparationStatus
  const derived = getScriptAssetPreparationStatus(script)
  const holds = before === undefined || before === 'failed' || (before === 'processing' && surroundings.isPreparing(id))
  const status = derived === 'idle' && holds ? before : derived
  if (script === stored && status === before) return windows === document.windows ? document : { ...document, windows }
  return { ...document, windows: patchScriptNode(windows, id, { script, ...(status && { assetPreparationStatus: status }) }) }
}

export function patchScriptNode(windows: readonly CanvasWindow[], id: string, patch: ScriptData): CanvasWindow[] {
  const updatedAt = new Date().toISOString()
  return windows.map((window) => (window.id === id ? { ...window, data: { ...window.data, ...patch }, updatedAt } : window))
}

/** Only groups that exist are looked after. The one group that older versions kept for all kinds gives way to three. */
function syncGroups(document: CanvasDocument, id: string, script: GeneratedScript, { formatGroupTitle }: ScriptAssetSurroundings) {
  const { windows, groups } = document
  const windowsById = indexWindows(windows)
  // Until its end, a script that is written anew has no nodes for its assets. Undo couldn't bring back what was lost meanwhile.
  if (isScriptNodeGenerationActive(asNode(windowsById.get(id), 'script')?.data ?? {})) return document
  const findGroup = (groupId: string) => groups.find((group) => group.id === groupId)
  const olderGroup = findGroup(getScriptBatchGroupId(id, 'assets'))
  const groupOf = (kind: WorldAssetKind) => findGroup(getScriptAssetGroupId(id, kind))
  const ownGroups = [olderGroup, ...WORLD_ASSET_KINDS.map(groupOf)]
  const isGroupedElsewhere = (windowId: string) =>
    indexMemberships(groups)
      .get(windowId)
      ?.some((group) => !ownGroups.includes(group))
  const idsByKind = getScriptAssetWindowIdsByKind(script)
  const managed: WindowIdsByAssetKind = { character: [], scene: [], prop: [] }
  let isOutdated = olderGroup !== undefined
  for (const kind of WORLD_ASSET_KINDS) {
    const group = groupOf(kind)
    const ids = idsByKind[kind].filter((windowId) => windowsById.has(windowId))
    if (!group && (!olderGroup || ids.some(isGroupedElsewhere))) continue
    // With those in other groups, this one would look incomplete, and be written again, for ever.
    managed[kind] = ids.filter((member) => !isGroupedElsewhere(member))
    isOutdated ||= !holdsExactly(group, managed[kind]) || group?.title !== formatGroupTitle(kind, managed[kind].length)
  }
  if (!isOutdated) return document
  const unplaced = new Set(
    WORLD_ASSET_KINDS.flatMap((kind) => managed[kind].filter((member) => !groupOf(kind)?.windowIds.includes(member))),
  )
  return groupScriptAssetNodes(document, { scriptWindowId: id, windowIdsByKind: managed, unplaced, formatGroupTitle })
}

/** The groups of each node. */
const indexMemberships = once((groups: readonly CanvasGroup[]) => {
  const memberships = new Map<string, CanvasGroup[]>()
  for (const group of groups) for (const id of group.windowIds) memberships.set(id, [...(memberships.get(id) ?? []), group])
  return memberships
})

const holdsExactly = (group: CanvasGroup | undefined, ids: readonly string[]) =>
  group?.windowIds.length === ids.length && ids.every((id) => group.windowIds.includes(id))

interface Grouping {
  scriptWindowId: string
  windowIdsByKind: WindowIdsByAssetKind
  /** The nodes that may move. */
  unplaced: ReadonlySet<string>
  formatGroupTitle: FormatAssetGroupTitle
}

/** Lays the unplaced nodes out beside their script and puts each kind into its group. */
export function groupScriptAssetNodes(document: CanvasDocument, { scriptWindowId, windowIdsByKind, unplaced, formatGroupTitle }: Grouping) {
  const scriptWindow = indexWindows(document.windows).get(scriptWindowId)
  if (!scriptWindow) return document
  const existingWindowIds = document.windows.map(({ id }) => id).filter((id) => !unplaced.has(id))
  const own = new Set([scriptWindowId, ...Object.values(windowIdsByKind).flat()])
  const otherGroups = document.groups.filter(({ windowIds }) => !windowIds.some((id) => own.has(id)))
  const standing = { existingWindowIds, scriptWindow, otherGroups }
  const windows = [...arrangeNewScriptAssetWindowsByKind({ windows: document.windows, windowIdsByKind, ...standing })]
  const content = { windows, groups: document.groups, now: new Date().toISOString() }
  const groups = upsertAutomaticScriptAssetGroups({ ...content, scriptWindowId, windowIdsByKind, formatTitle: formatGroupTitle })
  return { ...document, windows, groups }
}
