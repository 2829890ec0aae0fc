/*
 * Brings the media of a repair back into the workspace in two stages. First each planned blob gets
 * one verified file, either the one the store already knows or a fresh copy of a verified
 * original. The resulting map from blob hash to path is then used to fill missing files in project
 * and world folders. Content is checked against its hash before a path is relied on, and the guard
 * is awaited before files are written, as the situation may have changed during earlier waits.
 */
import { constants, copyFile, rm } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import type { LocalStore } from '../../store'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import {
  accessibleScopes,
  conflictRecoveryRoot,
  listEntityDirectories,
  readProjectManifest,
  readWorldManifest,
  temporaryPathFor,
  trashDirectoryName,
} from '../formats'
import { assertSafeWorkspacePath, ensureSafeWorkspaceDirectory, isInside, pathExists } from '../paths'
import { moveWithoutOverwrite } from '../paths/safe-move'
import { copyIntoMediaStore, holdsBlob, type MediaFile, registerVerifiedFile } from '../recycle-bin'

/**
 * Gives each planned medium a verified file in the workspace, outside its backups, and answers those files by their blobs. After
 * the plan was applied, one that is found nowhere any more has been deleted since.
 */
export async function recoverMedia(
  store: LocalStore,
  rootPath: string,
  { planned, verified, isApplied }: Record<'planned' | 'verified', readonly MediaFile[]> & { isApplied: boolean },
  guard: () => Promise<void>,
): Promise<Map<string, string>> {
  // One original for each hash; of duplicates the last is taken, which makes no difference as
  // equal hashes mean equal content.
  const originals = new Map(verified.map((file) => [file.blobHash, file]))
  const restored = new Map<string, string>()
  // The set keeps a blob that several entries share from being copied more than once.
  for (const blobHash of new Set(planned.map((file) => file.blobHash))) {
    const known = store.blobs.getAssetFile(blobHash)?.filePath
    // A known path is only a claim: the file must lie in a lasting place and still have the right
    // content. The cheap path test runs before the file is read.
    if (known && isLastingPlace(rootPath, known) && (await holdsBlob(known, blobHash))) {
      restored.set(blobHash, known)
      continue
    }
    const original = originals.get(blobHash)
    if (!original && isApplied) continue
    // Before the plan is applied, a missing original is an error, not a deletion. Media handled
    // earlier in the loop stay where they are.
    if (!original) throw new Error('Workspace recovery original is temporarily unavailable. Repair will resume on the next load.')
    await guard()
    const filePath = await copyIntoMediaStore(rootPath, original)
    // Asked again because copying takes time, and the blob mustn't be registered if the condition
    // has ceased to hold meanwhile.
    await guard()
    await registerVerifiedFile(store, { blobHash, filePath })
    restored.set(blobHash, filePath)
  }
  return restored
}

/** Fills the gaps of the folders whose manifests list a restored medium. A file that is there is never replaced. */
export async function placeRestoredMedia(
  store: LocalStore,
  rootPath: string,
  restored: ReadonlyMap<string, string>,
  guard: () => Promise<void>,
) {
  for (const scope of accessibleScopes(store, rootPath)) {
    for (const kind of ['project', 'world'] as const) {
      for (const directory of await listEntityDirectories(scope.rootPath, kind)) {
        await assertSafeWorkspacePath(rootPath, directory)
        const manifest = await (kind === 'project' ? readProjectManifest(directory) : readWorldManifest(directory))
        // A folder without a manifest, or with that of another workspace, is passed over.
        for (const { blobHash, relativePath } of manifest?.workspaceId === scope.workspace.id ? manifest.assets : []) {
          const [source, target] = [restored.get(blobHash), join(directory, relativePath)]
          // Skips assets that weren't restored, and files that exist, whatever their content.
          if (!source || (await pathExists(target))) continue
          await guard()
          await ensureSafeWorkspaceDirectory(directory, dirname(target))
          await copySilentRepairMedia(source, target, blobHash)
          // Registered only once the file is complete in its final place, so a failed copy leaves
          // no path to it in the store.
          store.blobs.registerAssetFilePath(blobHash, target)
        }
      }
    }
  }
}

function isLastingPlace(rootPath: string, path: string): boolean {
  // The parent of the conflict recovery root is taken, so what lies beside that root counts as
  // backup too.
  const isBackup = isInside(dirname(conflictRecoveryRoot(rootPath)), path)
  return isInside(rootPath, path) && !isBackup && !relative(rootPath, path).split(sep).includes(trashDirectoryName)
}

/**
 * The target appears only by a move of a finished, verified copy. A failure midway therefore
 * leaves no partial file under its name.
 */
async function copySilentRepairMedia(sourcePath: string, targetPath: string, blobHash: string): Promise<void> {
  const temporary = temporaryPathFor(targetPath)
  try {
    // Fails if the temporary file already exists, instead of overwriting it.
    await copyFile(sourcePath, temporary, constants.COPYFILE_EXCL)
    // Checks the copy and not the source, which also catches damage done while copying.
    if (!(await holdsBlob(temporary, blobHash)))
      throw workspaceFailure('WORKSPACE_BACKUP_INTEGRITY_FAILED', 'Workspace repair copy failed SHA-256 verification.')
    await moveWithoutOverwrite(temporary, targetPath)
  } finally {
    // After a successful move there is nothing left to remove, which `force` tolerates.
    await rm(temporary, { force: true })
  }
}
