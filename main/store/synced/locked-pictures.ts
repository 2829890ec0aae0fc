/*
 * Reconciles the revisions of an arriving world with the locks that this device's shot policies
 * and canvases hold on its assets. For each asset it looks for revisions that both sides count but
 * fill with different pictures, copies the locked pictures to fresh numbers in the arriving
 * bundle, and rewrites the local locks to match. The locks are written at once while the bundle is
 * only returned, so the caller has to store the result, or the locks name revisions that have no
 * pictures.
 */
import { findLockedSnapshot } from '#schema/production/locked-snapshots'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import type { ArrivingWorldBundle, WorldAssetKind, WorldAssetRevisionSnapshot } from '#schema/records/world'
import { listReferencePoliciesNaming } from '../../db'
import type { StoreCore } from '../store-core'

/**
 * A lock names only the revision of an asset, and two devices count on from the same one. Where a lock of this device would show
 * another picture in the world that arrives, its picture gets a revision of its own there, and the lock follows.
 */
export function keepLockedPictures(core: StoreCore, arriving: ArrivingWorldBundle): ArrivingWorldBundle {
  const stored = core.repositories.worlds.getTravellingWorld(arriving.world.id)
  const { revisionSnapshots } = arriving
  // With no stored world or no arriving snapshots there is nothing to compare.
  if (!stored || !revisionSnapshots) return arriving
  // A copy that `add` extends for all three kinds; the arriving list stays as it came, since it is
  // still being filtered for later assets.
  const snapshots = [...revisionSnapshots]
  const settle = <Asset extends { id: string; revision: number }>(kind: WorldAssetKind, assets: Asset[], known: Asset[]) =>
    assets.map((asset) => {
      // An asset that is new here counts as 0, so its arriving revisions from 1 up are not taken
      // for rewritten ones.
      const revision = known.find(({ id }) => id === asset.id)?.revision ?? 0
      const isOfAsset = ({ entityId }: WorldAssetRevisionSnapshot) => entityId === asset.id
      const own = stored.revisionSnapshots.filter(isOfAsset)
      const others = revisionSnapshots.filter(isOfAsset)
      // Canvases are long, and nearly always the other device has only gone on from what this one knows.
      const isRewritten = others.some((other) => other.entityRevision <= revision && !own.some((each) => isSame(each, other)))
      // Leaves before the costly search for locks.
      if (!isRewritten) return asset
      // Starts above both sides. Say revision 5 is stored, 6 arrives, and a lock on 4 would show
      // another picture: the locked pictures become 7, the arriving current ones 8, and the asset
      // ends at 8.
      let newest = Math.max(revision, asset.revision, ...others.map(({ entityRevision }) => entityRevision))
      const add = (shown: WorldAssetRevisionSnapshot[]) => {
        newest += 1
        snapshots.push(...shown.map((snapshot) => ({ ...snapshot, entityRevision: newest })))
      }
      const moved = new Map<number, number>()
      for (const locked of listLockedRevisions(core, asset.id)) {
        const [before, after] = [own, others].map((list) => findLockedSnapshot(list, kind, asset.id, locked))
        // Compared by role and hash without the revision number. Pictures that only the arriving
        // side has don't matter.
        if (before!.every(({ assetRole, blobHash }) => after!.some((each) => each.assetRole === assetRole && each.blobHash === blobHash)))
          continue
        add(before!)
        moved.set(locked, newest)
      }
      if (moved.size === 0) return asset
      // The arriving pictures have to be added last. Otherwise the highest revision would be an
      // old locked picture, and the asset would show that as its current one.
      add(findLockedSnapshot(others, kind, asset.id, Number.POSITIVE_INFINITY))
      moveLocks(core, asset.id, moved)
      // The bundle now differs from what arrived, so the world has to go out again.
      core.enqueueWorldSync(arriving.world.id)
      return { ...asset, revision: newest }
    })
  return {
    ...arriving,
    characters: settle('character', arriving.characters as typeof stored.characters, stored.characters),
    scenes: settle('scene', arriving.scenes, stored.scenes),
    props: settle('prop', arriving.props, stored.props),
    revisionSnapshots: snapshots,
  }
}

const isSame = (one: WorldAssetRevisionSnapshot, other: WorldAssetRevisionSnapshot) =>
  one.entityRevision === other.entityRevision && one.assetRole === other.assetRole && one.blobHash === other.blobHash

function listLockedRevisions(core: StoreCore, entityId: string): Set<number> {
  const found = new Set<number>()
  // Hands each revision back unchanged: `mapLocks` serves here only to visit the locks, and its
  // result is dropped.
  const read = (revision: number) => {
    found.add(revision)
    return revision
  }
  for (const { policy } of listReferencePoliciesNaming(core.db, entityId)) mapLocks(JSON.parse(policy), entityId, read)
  for (const { document } of listCanvasesNaming(core, entityId)) mapLocks(document, entityId, read)
  return found
}

function moveLocks(core: StoreCore, entityId: string, moved: ReadonlyMap<number, number>): void {
  const { shots, canvasDocuments } = core.repositories
  // Revisions that aren't in the map stay as they are.
  const move = (revision: number) => moved.get(revision) ?? revision
  for (const { shotId, projectId, policy } of listReferencePoliciesNaming(core.db, entityId)) {
    shots.updateShot(shotId, { referencePolicy: mapLocks(JSON.parse(policy), entityId, move) as JsonRecord })
    core.enqueueProjectSync(projectId)
    core.emitChange('shots', { projectId })
  }
  for (const { projectId, document } of listCanvasesNaming(core, entityId)) {
    canvasDocuments.save(projectId, mapLocks(document, entityId, move) as JsonRecord)
    core.enqueueProjectSync(projectId)
    core.emitChange('canvas', { projectId })
  }
}

/** Without a damaged canvas nobody can tell what it names. */
function listCanvasesNaming({ repositories }: StoreCore, entityId: string) {
  const { projects, canvasDocuments } = repositories
  try {
    return canvasDocuments.listNaming(
      projects.list().map(({ id }) => id),
      [entityId],
    )
  } catch {
    return []
  }
}

/**
 * Rebuilds the value without changing the input. An object with this id and a numeric revision
 * counts as a lock: with 4 moved to 7, `{ id, revision: 4 }` becomes `{ id, revision: 7 }`, its
 * other fields kept and not searched further. Anything else is walked through to its leaves.
 */
function mapLocks(value: unknown, entityId: string, change: (revision: number) => number): unknown {
  if (Array.isArray(value)) return value.map((item) => mapLocks(item, entityId, change))
  if (!isRecord(value)) return value
  if (value.id === entityId && typeof value.revision === 'number') return { ...value, revision: change(value.revision) }
  return Object.fromEntries(Object.entries(value).map(([field, item]) => [field, mapLocks(item, entityId, change)]))
}
