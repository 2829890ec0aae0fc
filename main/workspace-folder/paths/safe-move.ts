import type { Stats } from 'node:fs'
import { constants, copyFile, link, lstat, mkdir, open, readdir, rename, rm, rmdir, unlink } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import { assertNotHeld, retryWhileShared } from '../../platform/shared-files'
import { hashFile } from '../../store/blobs/blob-files'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import { temporaryPathFor } from '../formats/atomic-files'
import { errorCode, listEntries, lstatOrNull, pathExists } from './file-status'
import { uniquePath } from './free-paths'
import { isInside } from './path-guards'

const NO_FOLDER_RENAME = ['EPERM', 'EACCES', 'ENOTEMPTY']

/** What the codes of a move's own refusals mean to the user. */
const MEANINGS = {
  EBUSY: 'WORKSPACE_CONTENT_CHANGED',
  EEXIST: undefined,
  EINVAL: 'WORKSPACE_FOLDER_NOT_ALLOWED',
  EIO: 'WORKSPACE_BACKUP_INTEGRITY_FAILED',
} as const

/** Never replaces anything and never follows a link. A taken target fails with the code "EEXIST", and the source stays. */
export async function moveWithoutOverwrite(source: string, target: string): Promise<void> {
  if (isInside(source, target)) throw failure('EINVAL', 'A move destination cannot be the source or inside it.')
  const found = await lstat(source)
  if (found.isSymbolicLink()) throw failure('EINVAL', 'Safe moves do not follow symbolic links.')
  if (found.isFile()) return moveFile(source, target, found)
  if (found.isDirectory()) return moveDirectory(source, target, found)
  throw failure('EINVAL', 'Only regular files and directories can be restored.')
}

async function moveFile(source: string, target: string, before: Stats): Promise<void> {
  await retryWhileShared(() => assertFree(source))
  let isCopy = false
  await link(source, target).catch((error: unknown) => {
    if (errorCode(error) === 'EEXIST') throw error
    // USB sticks, network drives and cloud folders have no hard links, and each system has its own codes for that.
    isCopy = true
    return copyWhole(source, target)
  })
  const created = await lstat(target)
  if (!created.isFile() || (!isCopy && !isSameFile(created, before))) {
    throw failure('EBUSY', 'Move destination changed unexpectedly; original data was retained.')
  }
  try {
    const holds = isCopy ? isUnchangedFile : isSameFile
    if (!holds(await lstat(source), before) || !holds(await lstat(target), created)) {
      throw failure('EBUSY', 'File changed during the move; no original was deleted.')
    }
    await retryWhileShared(() => unlink(source))
  } catch (error) {
    await undo(error, 'Safe move failed; retained files need reconciliation.', async () => {
      // When the source is gone or is another file, the target is the only copy.
      if (isSameFile(await lstatOrNull(source), before) && isSameFile(await lstatOrNull(target), created))
        await retryWhileShared(() => unlink(target))
    })
  }
}

/** The copy gets its name when it is whole: after a kill, half a clip would pass for one that the user has put there. */
async function copyWhole(source: string, target: string): Promise<void> {
  if (await pathExists(target)) throw failure('EEXIST', 'Move destination already exists.')
  const temporary = temporaryPathFor(target)
  try {
    await copyFile(source, temporary, constants.COPYFILE_EXCL)
    await verifyCopy(source, temporary)
    // The empty file holds the name, since a rename replaces whatever is there.
    await open(target, 'wx').then((file) => file.close())
    await retryWhileShared(() => rename(temporary, target)).catch(async (error: unknown) => {
      if ((await lstatOrNull(target))?.size === 0) await unlink(target)
      throw error
    })
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
}

async function verifyCopy(source: string, target: string): Promise<void> {
  if ((await hashFile(source)) !== (await hashFile(target))) {
    throw failure('EIO', 'Copied file failed SHA-256 verification; original data was retained.')
  }
  const file = await open(target, 'r+')
  await file.sync().finally(() => file.close())
}

async function moveDirectory(source: string, target: string, before: Stats): Promise<void> {
  await holdFolderName(target)
  try {
    if (!isSameFile(await lstat(source), before)) throw failure('EBUSY', 'Source directory changed during the move.')
    await retryWhileShared(() => rename(source, target)).catch(async (error: unknown) => {
      await assertFree(source)
      if (!NO_FOLDER_RENAME.includes(errorCode(error))) throw error
      await mkdir(target, { recursive: true })
      if ((await readdir(target)).length > 0) throw failure('EEXIST', 'Restore destination was changed by another process.')
      await moveDirectoryContents(source, target)
    })
  } catch (error) {
    const isTaken = ['ENOTEMPTY', 'EEXIST'].includes(errorCode(error))
    await undo(
      isTaken ? failure('EEXIST', 'Restore destination already exists.') : error,
      'Directory move failed; reservation cleanup also failed.',
      () => removeWhenEmpty(target),
    )
  }
}

/**
 * The empty folder holds the name: a rename replaces it, but nothing that has content. Windows replaces no folder at all. There, a
 * folder that comes and goes would only have the watched place scanned again at once, for as long as a file keeps the source from moving.
 */
async function holdFolderName(target: string): Promise<void> {
  if (process.platform !== 'win32') await mkdir(target)
  else if (await pathExists(target)) throw failure('EEXIST', 'Move destination already exists.')
}

/**
 * On Windows, a file that another program has open can't be moved, and neither can the folder around it. Whoever learns it in the
 * middle of a move has given the file two names, or has to move half a folder back.
 */
export async function assertFree(path: string): Promise<void> {
  if (process.platform !== 'win32') return
  if (!(await lstat(path)).isDirectory()) return assertNotHeld(path)
  for (const { name } of await listEntries(path)) await assertFree(join(path, name))
}

/** For a folder that another program holds open, and for drives that rename onto no folder. */
async function moveDirectoryContents(source: string, target: string): Promise<void> {
  const children = await listEntries(source)
  if (children.some((child) => !child.isFile() && !child.isDirectory())) {
    throw failure('EINVAL', 'Directory recovery does not move symbolic links or special files.')
  }
  const moved = new Map<string, Stats>()
  try {
    for (const { name } of children) {
      await moveWithoutOverwrite(join(source, name), join(target, name))
      moved.set(name, await lstat(join(target, name)))
    }
    if ((await readdir(source)).length > 0) throw failure('EBUSY', 'Files were added to the source during directory recovery.')
    if ((await readdir(target)).length !== moved.size) throw failure('EBUSY', 'Destination contents changed during directory recovery.')
    await rmdir(source)
  } catch (error) {
    const failures: unknown[] = []
    for (const [name, identity] of [...moved].reverse()) {
      const isOurs = isSameFile(await lstatOrNull(join(target, name)), identity)
      if (isOurs) await moveWithoutOverwrite(join(target, name), join(source, name)).catch((refusal: unknown) => failures.push(refusal))
      else failures.push(failure('EBUSY', 'Cannot roll back a recovered child whose identity changed.'))
    }
    if (failures.length === 0) throw error
    throw new AggregateError(
      [error, ...failures],
      'Directory recovery failed; conflicting files were retained in source and destination for reconciliation.',
    )
  }
}

/** Passes the failure on, together with that of the undoing. */
async function undo(error: unknown, message: string, work: () => Promise<void>): Promise<never> {
  await work().catch((undoError: unknown) => {
    throw new AggregateError([error, undoError], message)
  })
  throw error
}

/** What can't be read stays beside the file that takes its place. */
export async function setDamagedFileAside(path: string): Promise<void> {
  if (!(await pathExists(path))) return
  const extension = extname(path)
  await moveWithoutOverwrite(path, await uniquePath(dirname(path), `${basename(path, extension)} (damaged)`, extension))
}

export async function removeWhenEmpty(folder: string): Promise<void> {
  await rmdir(folder).catch((error: unknown) => {
    if (!['ENOENT', 'ENOTEMPTY', 'EEXIST', 'ENOTDIR'].includes(errorCode(error))) throw error
  })
}

/** With those inside it, of which each comes before its own. */
export async function removeEmptyFolders(folder: string, inner: Iterable<[relativePath: string, entry: unknown]>): Promise<void> {
  for (const [relativePath] of [...inner].toReversed()) await removeWhenEmpty(join(folder, relativePath))
  await removeWhenEmpty(folder)
}

function isSameFile(one: Stats | null, other: Stats): boolean {
  return one?.dev === other.dev && one.ino === other.ino
}

function isUnchangedFile(one: Stats, other: Stats): boolean {
  return isSameFile(one, other) && one.size === other.size && one.mtimeMs === other.mtimeMs
}

function failure(code: keyof typeof MEANINGS, message: string): Error {
  const meaning = MEANINGS[code]
  const error = Object.assign(new Error(message), { code })
  return meaning ? workspaceFailure(meaning, error) : error
}
