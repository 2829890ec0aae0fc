/*
 * Moves the project and world folders into a recovery folder and can bring them back. Both
 * directions use paths relative to the root, so a folder keeps the same relative place on either
 * side. A record written before the first move lists these paths together with the recovery path,
 * by which the way back finds its folder. Each move also updates the file paths registered in the
 * store.
 */
import { randomUUID } from 'node:crypto'
import { dirname, join, relative } from 'node:path'
import { toList } from '#schema/record-reading'
import type { LocalStore } from '../../store'
import { accessibleScopes, atomicWriteJson, conflictRecoveryRoot, listEntityDirectories } from '../formats'
import { ensureSafeWorkspaceDirectory, isManifestRelativePath, pathExists } from '../paths'
import { moveWithoutOverwrite } from '../paths/safe-move'
import { relocateRegisteredFiles } from '../recycle-bin'
import { CONFLICT_RECORD_FORMAT, listManagedRecoveries, managedRecordName } from './managed-recoveries'

export const localVersionName = 'local-version'

/** Moves every project and world folder aside, so that the store's version can be written. Answers the folder that holds them. */
export async function backUpFilesystemVersion(store: LocalStore, rootPath: string, recoveryPath: string): Promise<string> {
  const createdAt = new Date().toISOString()
  // Colons aren't allowed in Windows file names, so 07:08:09.123Z becomes 07-08-09-123Z. The
  // random part keeps two backups of the same millisecond apart.
  const folder = join(conflictRecoveryRoot(rootPath), `${createdAt.replace(/[:.]/g, '-')}-${randomUUID().slice(0, 8)}`)
  await ensureSafeWorkspaceDirectory(rootPath, join(folder, localVersionName))
  const entityDirectories = await listRelativeEntityDirectories(store, rootPath)
  // Must precede the moves: if they are broken off halfway, the record still names every folder
  // that may have to go back.
  await atomicWriteJson(join(folder, managedRecordName), {
    format: CONFLICT_RECORD_FORMAT,
    version: 1,
    ownerId: store.getAccessContext().userId,
    rootPath,
    resolution: 'restore_client',
    recoveryPath,
    createdAt,
    completedAt: null,
    entityDirectories,
  })
  for (const path of entityDirectories) await moveFolder(store, rootPath, join(rootPath, path), join(folder, localVersionName, path))
  return folder
}

/**
 * After a resolution that did not finish. Otherwise the user's other choice would see an emptied folder, and archive everything.
 * What the resolution has written meanwhile is kept aside in turn. It can be broken off and called again.
 */
export async function putFilesystemVersionBack(store: LocalStore, rootPath: string, recoveryPath: string): Promise<void> {
  const recoveries = await listManagedRecoveries(conflictRecoveryRoot(rootPath), CONFLICT_RECORD_FORMAT)
  const recovery = recoveries.find(({ record }) => record.recoveryPath === recoveryPath)
  if (!recovery) return
  // The list comes from a file on disk, so entries that are no relative manifest paths are dropped
  // before they are joined to the root.
  const originals = toList(recovery.record.entityDirectories).map(String).filter(isManifestRelativePath)
  const aside: string[] = []
  for (const path of originals) if (await pathExists(join(recovery.path, localVersionName, path))) aside.push(path)
  if (aside.length === 0) return
  // Say the originals are A, B and C, and only A and B were moved. If the root now holds a new A,
  // the old C and a new D, then A and D go to client-version, C stays, and the old A and B return.
  // On a second call, an A that is already back is no longer aside and stays too.
  for (const path of await listRelativeEntityDirectories(store, rootPath)) {
    const isOriginal = originals.includes(path) && !aside.includes(path)
    if (!isOriginal) await moveFolder(store, rootPath, join(rootPath, path), join(recovery.path, 'client-version', path))
  }
  for (const path of aside) await moveFolder(store, rootPath, join(recovery.path, localVersionName, path), join(rootPath, path))
}

async function listRelativeEntityDirectories(store: LocalStore, rootPath: string): Promise<string[]> {
  const paths: string[] = []
  for (const scope of accessibleScopes(store, rootPath)) {
    paths.push(...(await listEntityDirectories(scope.rootPath, 'project')), ...(await listEntityDirectories(scope.rootPath, 'world')))
  }
  return paths.map((path) => relative(rootPath, path))
}

async function moveFolder(store: LocalStore, rootPath: string, source: string, target: string): Promise<void> {
  await ensureSafeWorkspaceDirectory(rootPath, dirname(target))
  await moveWithoutOverwrite(source, target)
  // Only after the move has succeeded, so that a failed one leaves the registered paths on the
  // source.
  relocateRegisteredFiles(store, source, target)
}
