import type { CanvasConnection, CanvasDocument, CanvasGroup, CanvasWindow } from './canvas-document'
import { isLaterTime } from './canvas-snapshot'
import { isEqual } from '../is-equal'
import { type Entity, mergeEntityCollection, mergeJsonRecord, mergeValue } from './merge-json-value'
import { findReplacedWork, withTextOfBoth } from './replaced-work/index'
import { type JsonRecord, toTexts } from '../record-reading'
import { settleMergedShots } from './settle-merged-shots'
import { agreeOnNames } from './storyboard-names'

/**
 * Unites what two writers made of the same document. `base` is the version that both started from, `local` the change
 * being applied, `remote` what the other side has by now. A deletion wins over a change; where both sides changed the same
 * thing, the remote side wins. Never fails, and returns one of the given documents when there is nothing to unite.
 */
export function mergeCanvasDocuments(
  base: CanvasDocument | null | undefined,
  local: CanvasDocument,
  remote: CanvasDocument | null | undefined,
): CanvasDocument {
  if (!remote) return local
  if (!base) return mergeDocumentsWithoutBase(local, remote)
  if (isEqual(local, base)) return remote
  if (isEqual(remote, base)) return local
  return mergeAgreed(...agreeOnNames(base, local, remote))
}

function mergeAgreed(base: CanvasDocument, local: CanvasDocument, remote: CanvasDocument): CanvasDocument {
  return {
    ...mergeFields(['id', 'title', 'mode', 'viewport'], base, local, remote),
    windows: mergeEntityCollection(base.windows, local.windows, remote.windows, mergeWindow),
    connections: mergeEntityCollection(base.connections ?? [], local.connections ?? [], remote.connections ?? [], mergeConnection),
    groups: mergeEntityCollection(base.groups ?? [], local.groups ?? [], remote.groups ?? [], mergeGroup),
    updatedAt: laterTime(local, remote),
  }
}

/**
 * The base and the local document without the entities on which they agree. Merged into a remote document they give the same,
 * and a message with them is short.
 */
export function omitUnchangedEntities(base: CanvasDocument, local: CanvasDocument): [base: CanvasDocument, local: CanvasDocument] {
  return [omitShared(base, local), omitShared(local, base)]
}

function omitShared(document: CanvasDocument, other: CanvasDocument): CanvasDocument {
  return {
    ...document,
    windows: findChanged(document.windows, other.windows),
    connections: findChanged(document.connections, other.connections),
    groups: findChanged(document.groups, other.groups),
  }
}

/** The entities that aren't the same among the others. */
export function findChanged<T extends Entity>(entities: readonly T[], others: readonly T[]): T[] {
  if (entities === others) return []
  const otherById = new Map(others.map((entity) => [entity.id, entity]))
  return entities.filter((entity) => !isEqual(entity, otherById.get(entity.id)))
}

function mergeWindow(base: CanvasWindow, local: CanvasWindow, remote: CanvasWindow): CanvasWindow {
  return {
    id: base.id,
    ...mergeFields(['type', 'title', 'x', 'y', 'width', 'height', 'zIndex', 'createdBy'], base, local, remote),
    data: mergeNodeData(base.type, base.data, local.data, remote.data),
    updatedAt: laterTime(local, remote),
  }
}

function mergeNodeData(type: string, base: JsonRecord, local: JsonRecord, remote: JsonRecord): JsonRecord {
  const merged = mergeJsonRecord(base, local, remote)
  if (type === 'composition') return { ...merged, ...mergeExclusions(base, local, remote) }
  if (type !== 'text-editor') return settleMergedShots(merged, [remote, local], base)
  // Who has replaced a text on purpose has kept for undo what was there.
  const isReplaced = [local, remote].some((side) => findReplacedWork(type, side) !== findReplacedWork(type, base))
  return isReplaced ? merged : withTextOfBoth(base, local, remote, merged)
}

/** What either side has taken out of a film is out. */
function mergeExclusions(...sides: [base: JsonRecord, local: JsonRecord, remote: JsonRecord]): JsonRecord {
  const fields = ['excludedSourceWindowIds', 'excludedShotIds'].filter((field) =>
    sides.slice(1).every((side) => Array.isArray(side[field])),
  )
  const merge = (field: string) => {
    const [base, local, remote] = sides.map((side) => toTexts(side[field]).map((id) => ({ id }))) as [Entity[], Entity[], Entity[]]
    return mergeEntityCollection(base, local, remote, (excluded) => excluded).map(({ id }) => id)
  }
  return Object.fromEntries(fields.map((field) => [field, merge(field)]))
}

function mergeConnection(base: CanvasConnection, local: CanvasConnection, remote: CanvasConnection): CanvasConnection {
  const fields = ['fromWindowId', 'toWindowId', 'createdAt', 'relation', 'owner', 'disconnectPolicy'] as const
  return { id: base.id, ...mergeFields(fields, base, local, remote) }
}

/** The list of members is one value: uniting it member by member could put a node into two groups. */
function mergeGroup(base: CanvasGroup, local: CanvasGroup, remote: CanvasGroup): CanvasGroup {
  const fields = ['title', 'windowIds', 'backgroundColor', 'x', 'y', 'width', 'height', 'createdAt'] as const
  return { id: base.id, ...mergeFields(fields, base, local, remote), updatedAt: laterTime(local, remote) }
}

/** Without a common version nobody can tell a deletion from an addition: everything stays. */
function mergeDocumentsWithoutBase(local: CanvasDocument, remote: CanvasDocument): CanvasDocument {
  return {
    ...remote,
    windows: uniteEntities(local.windows, remote.windows, (localWindow, remoteWindow) => ({
      ...localWindow,
      ...remoteWindow,
      data: mergeNodeData(remoteWindow.type, {}, localWindow.data, remoteWindow.data),
      updatedAt: laterTime(localWindow, remoteWindow),
    })),
    connections: uniteEntities(local.connections ?? [], remote.connections ?? [], (_, remoteConnection) => remoteConnection),
    groups: uniteEntities(local.groups ?? [], remote.groups ?? [], (localGroup, remoteGroup) => ({
      ...remoteGroup,
      windowIds: [...new Set([...remoteGroup.windowIds, ...localGroup.windowIds])],
      updatedAt: laterTime(localGroup, remoteGroup),
    })),
    updatedAt: laterTime(local, remote),
  }
}

function uniteEntities<T extends Entity>(local: readonly T[], remote: readonly T[], unite: (local: T, remote: T) => T): T[] {
  const united = new Map(remote.map((entity) => [entity.id, entity]))
  for (const entity of local) {
    const other = united.get(entity.id)
    united.set(entity.id, other ? unite(entity, other) : entity)
  }
  return [...united.values()]
}

function mergeFields<T extends object, K extends keyof T>(keys: readonly K[], base: T, local: T, remote: T): Pick<T, K> {
  const fields = keys.map((key) => [key, mergeValue(base[key], local[key], remote[key])] as const)
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined)) as Pick<T, K>
}

function laterTime(local: { updatedAt: string }, remote: { updatedAt: string }): string {
  return isLaterTime(local.updatedAt, remote.updatedAt) ? local.updatedAt : remote.updatedAt
}
