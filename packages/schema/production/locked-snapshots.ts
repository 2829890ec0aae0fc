import { countedImageRole } from '../records/canonical-image-role'
import type { WorldAssetKind, WorldAssetRevisionSnapshot } from '../records/world'

/** What an entity held at that revision: for each role the newest snapshot up to it, the newest of all first. */
export function findLockedSnapshot(
  snapshots: readonly WorldAssetRevisionSnapshot[],
  entityKind: WorldAssetKind,
  entityId: string,
  revision: number,
  assetRoles?: readonly string[],
): WorldAssetRevisionSnapshot[] {
  const newest = new Map<string, WorldAssetRevisionSnapshot>()
  for (const snapshot of snapshots) {
    const { assetRole, entityRevision } = snapshot
    if (snapshot.entityKind !== entityKind || snapshot.entityId !== entityId || entityRevision > revision) continue
    if (assetRoles && !assetRoles.includes(assetRole)) continue
    const role = countedImageRole(entityKind, assetRole)
    if (entityRevision > (newest.get(role)?.entityRevision ?? Number.NEGATIVE_INFINITY)) newest.set(role, snapshot)
  }
  return [...newest.values()].sort((left, right) => right.entityRevision - left.entityRevision)
}
