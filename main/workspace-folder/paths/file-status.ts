import type { Dirent, Stats } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '#schema/record-reading'

export type FolderEntry = Pick<Dirent, 'name' | 'isFile' | 'isDirectory' | 'isSymbolicLink'>

/** Such as "ENOENT"; empty for a failure without a code. */
export function errorCode(error: unknown): string {
  return isRecord(error) && typeof error.code === 'string' ? error.code : ''
}

/** Null when nothing is there. A link is not followed, and any other failure is passed on: it says nothing of what is there. */
export async function lstatOrNull(path: string): Promise<Stats | null> {
  try {
    return await lstat(path)
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes(errorCode(error))) return null
    throw error
  }
}

export async function pathExists(path: string): Promise<boolean> {
  return (await lstatOrNull(path)) !== null
}

/** Fails when the folder can't be read. */
export async function listEntries(folder: string): Promise<FolderEntry[]> {
  const entries: FolderEntry[] = await readdir(folder, { withFileTypes: true })
  if (!entries.some((entry) => entry.isSymbolicLink())) return entries
  // On Windows, whatever OneDrive keeps is listed as a link, and only a look at it tells that it is none.
  const present = entries.map(async (entry) => {
    if (!entry.isSymbolicLink()) return entry
    const found = await lstatOrNull(join(folder, entry.name))
    if (!found) return []
    return {
      name: entry.name,
      isFile: () => found.isFile(),
      isDirectory: () => found.isDirectory(),
      isSymbolicLink: () => found.isSymbolicLink(),
    }
  })
  return (await Promise.all(present)).flat()
}
