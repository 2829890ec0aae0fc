import type { Stats } from 'node:fs'
import { constants, copyFile, link, lstat, mkdir, open, rename, rmdir, unlink } from 'node:fs/promises'
import { hashFile } from '../../store/blob-files'
import { errorCode, lstatOrNull } from './file-status'
import { isInside } from './path-guards'

const NO_HARD_LINK = ['EXDEV', 'EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS']

/** Never replaces anything and never follows a link. A taken target fails with the code "EEXIST", and the source stays. */
export async function moveWithoutOverwrite(source: string, target: string): Promise<void> {
  if (isInside(source, target)) throw failure('EINVAL', 'A move destination cannot be the source or inside it.')
  const found = await lstat(source)
  if (found.isSymbolicLink()) throw failure('EINVAL', 'Safe moves do not follow symbolic links.')
  if (found.isFile()) return moveFile(source, target, found)
  if (found.isDirectory()) return moveDirectory(source, target)
  throw failure('EINVAL', 'Only regular files and directories can be restored.')
}

async function moveFile(source: string, target: string, before: Stats): Promise<void> {
  let isCopy = false
  await link(source, target).catch((error: unknown) => {
    if (!NO_HARD_LINK.includes(errorCode(error))) throw error
    isCopy = true
    return copyFile(source, target, constants.COPYFILE_EXCL)
  })
  try {
    if (isCopy) await verifyCopy(source, target)
    const now = await lstat(source)
    const hasChanged = isCopy && (now.size !== before.size || now.mtimeMs !== before.mtimeMs)
    if (now.dev !== before.dev || now.ino !== before.ino || hasChanged) {
      throw failure('EBUSY', 'File changed during the move; no original was deleted.')
    }
    await unlink(source)
  } catch (error) {
    // When the source is gone, the target is the only copy.
    if (await lstatOrNull(source)) await unlink(target)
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

/** The empty folder holds the name: a rename replaces it, but nothing that has content. */
async function moveDirectory(source: string, target: string): Promise<void> {
  await mkdir(target)
  try {
    // Windows replaces no folder at all, so there the name needs no holding.
    if (process.platform === 'win32') await rmdir(target)
    await rename(source, target)
  } catch (error) {
    await rmdir(target).catch(() => {})
    throw ['ENOTEMPTY', 'EEXIST'].includes(errorCode(error)) ? failure('EEXIST', 'Restore destination already exists.') : error
  }
}

function failure(code: string, message: string): Error {
  return Object.assign(new Error(message), { code })
}
