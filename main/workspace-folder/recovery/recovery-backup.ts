import { randomUUID } from 'node:crypto'
import { cp, mkdir } from 'node:fs/promises'
import { join, relative } from 'node:path'
import type { WorkspaceConflictResolution } from '#bridge/local-store/workspace-folder'
import type { LocalStore } from '../../store'
import { hashFile } from '../../store/blobs/blob-files'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import { accessibleScopes, atomicWriteJson, readWorkspaceMarker, type WorkspaceScope } from '../formats'
import { assertSafeWorkspacePath, isInside, pathExists } from '../paths'
import { writeRecoveryRecord } from './recovery-record'

export const databaseCopyName = 'client.sqlite3'
export const recoveryRecordName = 'client-records.json'
export const filesystemCopyName = 'filesystem'
const completionMarkerName = 'complete.json'

/** Before the first folder is mounted, all that the store holds is backed up once. */
export async function ensureUpgradeBackup(store: LocalStore): Promise<void> {
  const recorded = store.workspaces.getWorkspaceUpgradeBackup()
  if (recorded && (await pathExists(join(recorded, completionMarkerName)))) return
  store.workspaces.setWorkspaceUpgradeBackup(await backUpRecoveryRecord(store, null, 'upgrade'))
}

/** Copies the database, its projects and worlds as records and, with a root, the scope folders. Answers the new folder. */
export async function backUpRecoveryRecord(
  store: LocalStore,
  rootPath: string | null,
  resolution: WorkspaceConflictResolution | 'upgrade',
): Promise<string> {
  const path = join(store.workspaces.getWorkspaceRecoveryDirectory(), `${Date.now()}-${randomUUID()}`)
  await mkdir(path, { recursive: true })
  await store.workspaces.backupWorkspaceDatabase(join(path, databaseCopyName))
  const marker = rootPath === null ? undefined : await readWorkspaceMarker(rootPath)
  const accessible = new Set(store.blobs.listAccessibleAssetBlobHashes())
  await writeRecoveryRecord(join(path, recoveryRecordName), {
    format: 'tovan-workspace-recovery',
    version: 1,
    ownerId: store.getAccessContext().userId,
    rootWorkspaceId: marker?.workspaceId ?? null,
    rootPath,
    resolution,
    createdAt: new Date().toISOString(),
    ...readMappedEntities(store),
    legacyMediaRoot: store.workspaces.getLegacyAssetStorageRoot(),
    media: store.blobs.listAssetFileLocations().filter(({ blobHash }) => accessible.has(blobHash)),
  })
  if (rootPath !== null) {
    for (const scope of accessibleScopes(store, rootPath))
      await copyScope(store, rootPath, scope, join(path, filesystemCopyName, scope.relativeRoot))
  }
  await atomicWriteJson(join(path, completionMarkerName), { completedAt: new Date().toISOString() })
  return path
}

/** The workspaces that have a folder. What belongs to a team is no part of a folder's conflict. */
export function mappedWorkspaceIds(store: LocalStore): Set<string> {
  return new Set(store.listWorkspaces().flatMap(({ id, kind }) => (kind === 'team' ? [] : id)))
}

/** One after the other, as they are written. */
function readMappedEntities(store: LocalStore) {
  const mapped = mappedWorkspaceIds(store)
  const isMapped = ({ workspaceId }: { workspaceId: string }) => mapped.has(workspaceId)
  function* projects() {
    for (const project of store.projects.listProjects().filter(isMapped)) yield { project, document: readDocument(store, project.id) }
  }
  function* worlds() {
    for (const { id } of store.worlds.listWorlds().filter(isMapped)) {
      const bundle = store.worlds.getWorld(id)
      if (bundle) yield { bundle, bindings: store.worldArchive.getWorldProjectBindings(id) }
    }
  }
  return { projects: projects(), worlds: worlds() }
}

/** A canvas that can't be read is in the copy of the database as it is, and must not keep every folder from being mounted. */
function readDocument(store: LocalStore, projectId: string) {
  try {
    // The last one stays known to the store, and is the first that the folder asks for.
    return store.canvas.peekCanvasDocument(projectId)
  } catch {
    return null
  }
}

async function copyScope(store: LocalStore, rootPath: string, scope: WorkspaceScope, target: string): Promise<void> {
  if (!(await pathExists(scope.rootPath))) return
  await assertSafeWorkspacePath(rootPath, scope.rootPath)
  await cp(scope.rootPath, target, { recursive: true, verbatimSymlinks: true, force: false, errorOnExist: true, preserveTimestamps: true })
  for (const { blobHash, filePath } of store.blobs.listAssetFilesBeginningWith(scope.rootPath)) {
    const copy = join(target, relative(scope.rootPath, filePath))
    if (!isInside(scope.rootPath, filePath) || !(await pathExists(copy))) continue
    await assertSafeWorkspacePath(target, copy)
    const digits = await hashFile(copy)
    if (`sha256:${digits}` === blobHash) store.blobs.registerAssetFilePath(blobHash, copy)
    // The true copy of a file that the user has edited is no fault: such edits are what conflicts are made of.
    else if (digits !== (await hashFile(filePath)))
      throw workspaceFailure(
        'WORKSPACE_BACKUP_INTEGRITY_FAILED',
        'Recovery media copy failed SHA-256 verification. Original data was retained.',
      )
  }
}
