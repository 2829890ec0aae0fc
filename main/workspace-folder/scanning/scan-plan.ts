import { dirname } from 'node:path'
import { entityDirectoryKind, type EntityKind, readEntityId, type WorkspaceScope } from '../formats'
import { isNamedAfter, isNamedByStudio } from '../mirror/entity-folders'
import type { LeftFolder } from '../mirror/left-folders'
import { isSharedScope, isToldOf } from '../mirror/shared-histories'
import { pathExists } from '../paths'
import { removeEmptyFolders } from '../paths/safe-move'
import { findLiveEntity } from '../recycle-bin'
import type { FolderContext } from '../service/folder-context'
import { assertMountedRoot } from '../structure/mounted-root'
import {
  captureEntityFolder,
  type EntityFolder,
  entityIdentity,
  followMove,
  type FolderRecord,
  holdsFiles,
  isSameRecord,
  listScopeEntities,
  manifestNames,
  readEntityManifest,
} from './capture'
import { listMappedEntities } from './conflict-review'
import type { ScanRequest } from './pending-changes'

const JUST_NOW = '9999'

/** What a scan has to look at. */
export interface ScanPlan {
  folders: EntityFolder[]
  /** Of the store. Their folders are made when they have none. */
  entities: { kind: EntityKind; id: string }[]
  /** Identities that more than one folder claims. */
  duplicates: Set<string>
  /** What entities have left behind that were renamed elsewhere. */
  left: LeftFolder[]
}

export interface MountedFolder {
  rootPath: string
  workspaceId: string
  scopes: WorkspaceScope[]
}

/** Whether a folder has come, gone or changed its identity, and the service wasn't the one who did that. */
export async function hasLayoutChanged(
  { baseline, watchers }: FolderContext,
  { namedFolders, changedFolders }: ScanRequest,
): Promise<boolean> {
  for (const directory of new Set([...namedFolders, ...changedFolders])) {
    const known = baseline.get(directory)
    if (known?.formerId !== undefined) return true
    if (known ? (await readEntityId(directory, known.kind)) !== known.id : await pathExists(directory)) return true
    if (known) watchers.watchEntity(directory)
  }
  return false
}

export function planIncrementalScan({ scopes }: MountedFolder, { changedFolders, dirty }: ScanRequest): ScanPlan {
  const folders = [...changedFolders].flatMap((directory) => {
    const [scope, kind] = [scopes.find(({ rootPath }) => rootPath === dirname(directory)), entityDirectoryKind(directory)]
    return scope && kind ? { scope, kind, directory } : []
  })
  const entities = (['world', 'project'] as const).flatMap((kind) => [...dirty[kind]].map((id) => ({ kind, id })))
  return { folders, entities, duplicates: new Set(), left: [] }
}

/** Walks the whole folder, archives what has vanished from it, and leaves out every entity that is unchanged on both sides. */
export async function planFullScan(context: FolderContext, mounted: MountedFolder, request: ScanRequest): Promise<ScanPlan> {
  const { store, baseline } = context
  const { rootPath, scopes } = mounted
  const folders = (await Promise.all(scopes.map(listScopeEntities))).flat()
  // Before the walk, so that nothing can happen unseen between the two.
  context.watchers.refresh(
    rootPath,
    scopes,
    folders.map(({ directory }) => directory),
  )
  const observed = new Map<string, FolderRecord>()
  for (const { directory, kind } of folders) observed.set(directory, await captureEntityFolder(directory, kind, baseline.get(directory)))

  const left = await findLeftFolders(context, folders, observed)
  for (const { directory } of left) observed.delete(directory)
  for (const directory of observed.keys()) if (baseline.get(directory)?.formerId !== undefined) baseline.forget(directory)
  const { places, duplicates, unclear } = findPlaces(context, observed)
  for (const { directory, place, id } of followRenamedFolders(context, places, duplicates)) {
    const [folder, found] = [folders.find((other) => other.directory === directory), observed.get(directory)]
    if (!folder || !found) continue
    // A cloud drive takes the files away before their folder, which would pass for a new project or world.
    if (!holdsFiles(found)) await removeEmptyFolders(directory, found.entries)
    else if (await isSharedScope(context, folder.scope)) left.push({ ...folder, id, place })
    else continue
    observed.delete(directory)
  }
  for (const { directory, kind, id } of left) baseline.set(directory, { kind, entries: new Map(), formerId: id })
  await archiveVanishedEntities(context, mounted, places)

  const stored = listMappedEntities(store, rootPath)
  const live = new Set(stored.map(({ kind, id }) => entityIdentity(kind, id)))
  const needsLook = ({ directory }: EntityFolder) => {
    const record = observed.get(directory)
    if (record?.id === undefined) return true
    const identity = entityIdentity(record.kind, record.id)
    const isUntouched = !request.changedFolders.has(directory) && isSameRecord(record, baseline.get(directory))
    if (unclear.has(identity) || (duplicates.has(identity) && places.get(identity) !== directory)) return false
    return !(isUntouched && live.has(identity))
  }
  const entities = stored.filter(({ kind, id, updatedAt }) => {
    const identity = entityIdentity(kind, id)
    return !unclear.has(identity) && (request.dirty[kind].has(id) || !places.has(identity) || baseline.isOlderThan(updatedAt))
  })
  return { folders: folders.filter(({ directory }) => observed.has(directory)).filter(needsLook), entities, duplicates, left }
}

/**
 * The folders of entities that have another one by now, which a studio has named later. Where several computers use the folder, one may rename an
 * entity while another writes in its folder, and a cloud drive keeps both.
 */
async function findLeftFolders(
  context: FolderContext,
  folders: readonly EntityFolder[],
  observed: ReadonlyMap<string, FolderRecord>,
): Promise<LeftFolder[]> {
  const left: LeftFolder[] = []
  const claims = listClaims(observed)
  for (const folder of folders) {
    const id = context.baseline.get(folder.directory)?.formerId
    const found = observed.get(folder.directory)
    const [place] = id === undefined || found?.id !== undefined ? [] : (claims.get(entityIdentity(folder.kind, id)) ?? [])
    if (id === undefined || !found || !place || !(await isSharedScope(context, folder.scope))) continue
    if (!holdsFiles(found) || (await isToldOf(folder.directory, id))) left.push({ ...folder, id, place })
  }
  for (const directories of claims.values()) {
    const claimed = directories.length > 1 ? folders.filter(({ directory }) => directories.includes(directory)) : []
    const id = observed.get(directories[0]!)?.id
    if (id === undefined || !claimed[0] || !(await isSharedScope(context, claimed[0].scope))) continue
    const named = await Promise.all(
      claimed.map(async (folder) => {
        const manifest = await readEntityManifest(folder.directory, folder.kind)
        if (!manifest || !isNamedByStudio(folder, id, manifest.name)) return []
        // The manifest of one that was just renamed may be still to come.
        return [{ folder, namedAt: isNamedAfter(folder, manifest.name) ? (manifest.namedAt ?? '') : JUST_NOW }]
      }),
    )
    const [latest, ...others] = named
      .flat()
      .sort((one, other) => (one.namedAt + one.folder.directory < other.namedAt + other.folder.directory ? 1 : -1))
    if (latest) left.push(...others.map(({ folder }) => ({ ...folder, id, place: latest.folder.directory })))
  }
  return left
}

/**
 * A folder that was copied has the identity of the original. As long as both are there, the copy is left alone, and so are both when it
 * is unclear which is which. The copy is remembered as a folder without an identity, so that it isn't taken for the original when that
 * is gone, unless it has all that the original had.
 */
function findPlaces({ baseline }: FolderContext, observed: ReadonlyMap<string, FolderRecord>) {
  const places = new Map<string, string>()
  const duplicates = new Set<string>()
  const unclear = new Set<string>()
  for (const [identity, directories] of listClaims(observed)) {
    const original = directories.find((directory) => baseline.get(directory)?.id !== undefined)
    if (directories.length > 1) duplicates.add(identity)
    if (directories.length > 1 && !original) unclear.add(identity)
    for (const directory of directories) {
      const { kind } = observed.get(directory) ?? {}
      if (original && directory !== original && kind) baseline.set(directory, { kind, entries: new Map() })
      const isCopy = baseline.get(directory) && baseline.get(directory)?.id === undefined
      if (!isCopy || (directories.length === 1 && isMoved(baseline, observed, directory))) places.set(identity, directory)
    }
  }
  return { places, duplicates, unclear }
}

/** By identity, the folders that have it in their manifests. */
function listClaims(observed: ReadonlyMap<string, FolderRecord>): Map<string, string[]> {
  const claims = new Map<string, string[]>()
  for (const [directory, { kind, id }] of observed) {
    if (id !== undefined) claims.set(entityIdentity(kind, id), [...(claims.get(entityIdentity(kind, id)) ?? []), directory])
  }
  return claims
}

/** Cloud drives, and moves between drives, copy a folder before they delete it. What refers to the entity would lose it. */
function isMoved(baseline: FolderContext['baseline'], observed: ReadonlyMap<string, FolderRecord>, directory: string): boolean {
  const { kind, id, entries } = observed.get(directory)!
  const former = id === undefined ? undefined : baseline.findDirectory(kind, id)
  const known = former === undefined || observed.has(former) ? undefined : baseline.get(former)?.entries
  return known?.size === entries.size && [...entries].every(([path, { sizeBytes }]) => known.get(path)?.sizeBytes === sizeBytes)
}

/** Answers where they were. */
function followRenamedFolders({ baseline }: FolderContext, places: ReadonlyMap<string, string>, duplicates: ReadonlySet<string>) {
  const moves = baseline.list().flatMap(([directory, record]) => {
    const identity = entityIdentity(record.kind, record.id ?? '')
    const place = duplicates.has(identity) ? undefined : places.get(identity)
    return place && place !== directory && record.id !== undefined ? { place, record, directory, id: record.id } : []
  })
  // Without its manifest, so that it stays a changed folder until its entity has taken the name.
  for (const { place, record, directory } of moves) {
    record.entries.delete(manifestNames[record.kind])
    baseline.set(place, followMove(record, directory, place))
  }
  return moves
}

async function archiveVanishedEntities(
  { store, baseline }: FolderContext,
  { rootPath, workspaceId }: MountedFolder,
  places: ReadonlyMap<string, string>,
): Promise<void> {
  for (const [directory, { kind, id, formerId }] of baseline.list()) {
    if (formerId !== undefined) continue
    if (id !== undefined ? places.has(entityIdentity(kind, id)) : await pathExists(directory)) continue
    if (id !== undefined && findLiveEntity(store, kind, id)) {
      // Such as a folder whose manifest is damaged.
      if (await pathExists(directory)) continue
      // A drive that was unplugged must not look like the deletion of all that is on it.
      await assertMountedRoot(store, rootPath, workspaceId)
      if (kind === 'project') store.projects.archiveProjectForRecycleBin(id)
      else store.worldArchive.archiveWorld(id)
    }
    baseline.forget(directory)
  }
}
