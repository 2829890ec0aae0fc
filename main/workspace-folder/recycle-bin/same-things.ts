import { fingerprint } from '../../db'
import { isCanvasNodeTrashSnapshot, isWorldAssetTrashSnapshot, type TrashEntry } from './trash-item-format'

/**
 * Two computers that share a folder may both delete the same thing, or put the same copy aside. To users that is one, which goes and comes
 * back as one. Of each the first is that with a file of its own.
 */
function groupSameThings(entries: readonly TrashEntry[]): TrashEntry[][] {
  const things = new Map<string, TrashEntry[]>()
  for (const entry of entries) {
    const thing = describeThing(entry)
    things.set(thing, [...(things.get(thing) ?? []), entry])
  }
  const hasFile = ({ manifest: { snapshot } }: TrashEntry) => Number(isWorldAssetTrashSnapshot(snapshot) && snapshot.index !== undefined)
  return [...things.values()].map((same) => same.toSorted((one, other) => hasFile(other) - hasFile(one)))
}

export function withoutRepeatedThings(entries: readonly TrashEntry[]): TrashEntry[] {
  return groupSameThings(entries).flatMap(([first]) => first ?? [])
}

/** The other entries of the same things. */
export function listOthersOf(chosen: readonly TrashEntry[], all: readonly TrashEntry[]): TrashEntry[] {
  const own = new Set(chosen)
  return groupSameThings(all).flatMap((same) => (same.some((entry) => own.has(entry)) ? same.filter((entry) => !own.has(entry)) : []))
}

/** With the state that it was in: each of two states can come back. */
function describeThing({ manifest }: TrashEntry): string {
  const { id, kind, entityId, originalRelativePath, snapshot } = manifest
  if (isWorldAssetTrashSnapshot(snapshot)) {
    const states = snapshot.deletion.assets.map(({ entity }) => [entity?.revision, entity?.updatedAt])
    return fingerprint([kind, entityId, states])
  }
  if (isCanvasNodeTrashSnapshot(snapshot) && !snapshot.replaced) return fingerprint([kind, entityId, snapshot.window])
  return snapshot === undefined && entityId.startsWith(COPY) ? fingerprint([entityId, originalRelativePath]) : id
}

const COPY = 'copy_'

/** For a copy that is nobody's. */
export function copyIdOf(blobHash: string): string {
  return COPY + blobHash.slice('sha256:'.length)
}
