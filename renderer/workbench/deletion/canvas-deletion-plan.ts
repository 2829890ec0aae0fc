import type { CanvasConnection, CanvasDocument, CanvasGroup, CanvasWindow } from '#schema/canvas/canvas-document'
import { getMinimumCanvasGroupWindowCount } from '#schema/canvas/canvas-group-rules'
import { applyCanvasHistoryPatch, createCanvasHistoryPatch } from '#interface-rules/canvas/canvas-history-patch'
import { isEqual } from '#schema/is-equal'
import { resolveProductionScope } from '#interface-rules/canvas/production-scope'
import { toList, toRecord } from '#schema/record-reading'
import { getWorkbenchNodeDefinition } from '../node-types/node-definitions'

/** What a deletion takes away, so that it can be told, done and put back. */
export interface CanvasDeletionPlan {
  windowIds: string[]
  deletedWindows: CanvasWindow[]
  deletedConnections: CanvasConnection[]
  /** As they were. */
  affectedGroups: CanvasGroup[]
  /** The scripts among the nodes. */
  productionCount: number
  /** Only when a single script is deleted. */
  productionImpact?: ProductionImpact
}

/** What else belongs to the production of a script. It stays. */
export interface ProductionImpact {
  storyboardCount: number
  assetCount: number
  videoCount: number
  compositionCount: number
  /** Assets that other scripts use, too. */
  sharedAssetCount: number
}

/** Null when there is nothing to delete. */
export function createCanvasDeletionPlan(document: CanvasDocument, windowIds: readonly string[]): CanvasDeletionPlan | null {
  const wanted = new Set(windowIds)
  const deletedWindows = document.windows.filter((window) => wanted.has(window.id) && canDeleteCanvasWindow(window))
  const [first] = deletedWindows
  if (!first) return null
  const deleted = new Set(deletedWindows.map(({ id }) => id))
  const productionImpact = deletedWindows.length === 1 ? readProductionImpact(document, first) : undefined
  return {
    windowIds: [...deleted],
    deletedWindows,
    deletedConnections: document.connections.filter((connection) => touches(connection, deleted)),
    affectedGroups: document.groups.filter((group) => group.windowIds.some((id) => deleted.has(id))),
    productionCount: deletedWindows.filter(({ type }) => type === 'script').length,
    ...(productionImpact && { productionImpact }),
  }
}

/** Nodes of types that this version doesn't know aren't shown, so nobody can mean to delete them. */
function canDeleteCanvasWindow({ type }: CanvasWindow): boolean {
  return getWorkbenchNodeDefinition(type) !== undefined
}

/** The same document when none of the nodes is in it. */
function applyCanvasDeletionPlan(document: CanvasDocument, { windowIds }: CanvasDeletionPlan): CanvasDocument {
  const deleted = new Set(windowIds)
  const windows = document.windows.filter(({ id }) => !deleted.has(id))
  if (windows.length === document.windows.length) return document
  return {
    ...document,
    windows,
    connections: document.connections.filter((connection) => !touches(connection, deleted)),
    groups: document.groups.flatMap((group) => {
      const members = group.windowIds.filter((id) => !deleted.has(id))
      if (members.length === group.windowIds.length) return group
      return members.length < getMinimumCanvasGroupWindowCount(group.id) ? [] : { ...group, windowIds: members }
    }),
  }
}

/** Brings back what is missing, and leaves alone whatever has happened to the document since. */
function restoreCanvasDeletionPlan(document: CanvasDocument, plan: CanvasDeletionPlan): CanvasDocument {
  const windows = addMissing(document.windows, plan.deletedWindows)
  const present = new Set(windows.map(({ id }) => id))
  const deletedConnections = plan.deletedConnections.filter((line) => present.has(line.fromWindowId) && present.has(line.toWindowId))
  const restored = new Map(plan.affectedGroups.flatMap((former) => restoreGroup(document.groups, former, plan, present)))
  return {
    ...document,
    windows,
    connections: addMissing(document.connections, deletedConnections),
    groups: addMissing(
      document.groups.map((group) => restored.get(group.id) ?? group),
      [...restored.values()],
    ),
  }
}

function restoreGroup(
  groups: readonly CanvasGroup[],
  former: CanvasGroup,
  plan: CanvasDeletionPlan,
  present: ReadonlySet<string>,
): [string, CanvasGroup][] {
  const group = groups.find(({ id }) => id === former.id)
  const left = former.windowIds.filter((id) => !plan.windowIds.includes(id))
  const deleted = former.windowIds.filter((id) => plan.windowIds.includes(id))
  // Compositions play the videos of a group in its order, which only a group that was changed meanwhile can lose.
  const isUnchanged = !group || isEqual(group.windowIds, left)
  const members = isUnchanged ? former.windowIds : [...new Set([...group.windowIds, ...deleted])]
  const taken = new Set(groups.flatMap((other) => (other === group ? [] : other.windowIds)))
  const windowIds = members.filter((id) => present.has(id) && !taken.has(id))
  if (windowIds.length < getMinimumCanvasGroupWindowCount(former.id)) return []
  return [[former.id, { ...(group ?? former), windowIds }]]
}

interface PersistOptions {
  plan: CanvasDeletionPlan
  /** The latest one. */
  getDocument: () => CanvasDocument
  /** False when the change is refused. */
  save: (next: CanvasDocument) => boolean
  /** Rejects when the change can't be stored. */
  flush: () => Promise<void>
  rollback: (restored: CanvasDocument) => void
}

/**
 * Deletes the nodes as they are now, and stores that at once. Answers the way back, and nothing when there is nothing to delete
 * or the change is refused. What can't be stored is put back before the promise rejects.
 */
export async function persistCanvasDeletionPlan({
  plan,
  getDocument,
  save,
  flush,
  rollback,
}: PersistOptions): Promise<DeletionUndo | undefined> {
  const document = getDocument()
  const current = createCanvasDeletionPlan(document, plan.windowIds)
  if (!current || !save(applyCanvasDeletionPlan(document, current))) return undefined
  const takeBack = createDeletionUndo(document, getDocument(), current)
  try {
    await flush()
  } catch (error) {
    const latest = getDocument()
    if (latest.id === document.id) rollback(takeBack(latest))
    throw error
  }
  return takeBack
}

/** Brings the nodes back into the document as it is by then. */
export type DeletionUndo = (latest: CanvasDocument) => CanvasDocument

/** Other nodes change with a deletion: a film loses the clips of a deleted video, and with them their places and cuts. */
export function createDeletionUndo(before: CanvasDocument, after: CanvasDocument, plan: CanvasDeletionPlan): DeletionUndo {
  const { connections, groups } = before
  const nodes = createCanvasHistoryPatch(before, { ...after, connections, groups })
  return (latest) => restoreCanvasDeletionPlan(applyCanvasHistoryPatch(latest, nodes, 'undo'), plan)
}

function readProductionImpact(document: CanvasDocument, { id, data }: CanvasWindow): ProductionImpact | undefined {
  const scope = resolveProductionScope(document, id)
  if (!scope) return undefined
  const { editorialShots, shots } = toRecord(data.script)
  return {
    storyboardCount: toList(editorialShots ?? shots).length,
    assetCount: scope.assetWindowIds.size,
    videoCount: scope.videoWindowIds.size,
    compositionCount: scope.compositionWindowIds.size,
    sharedAssetCount: scope.sharedAssetWindowIds.size,
  }
}

function touches({ fromWindowId, toWindowId }: CanvasConnection, windowIds: ReadonlySet<string>): boolean {
  return windowIds.has(fromWindowId) || windowIds.has(toWindowId)
}

function addMissing<Item extends { id: string }>(items: Item[], added: readonly Item[]): Item[] {
  const known = new Set(items.map(({ id }) => id))
  return [...items, ...added.filter(({ id }) => !known.has(id))]
}
