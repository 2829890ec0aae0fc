import type { Stats } from 'node:fs'
import { lstat, unlink } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { readOptionalDirectoryEntries, isIgnoredName } from '../formats'
import { lstatOrNull } from '../paths'

export interface FileStamp {
  sizeBytes: number
  modifiedAtMs: number
}

export interface ListedFile extends FileStamp {
  relativePath: string
}

export function stampOf({ size, mtimeMs }: Stats): FileStamp {
  return { sizeBytes: size, modifiedAtMs: mtimeMs }
}

export async function readStamp(path: string): Promise<FileStamp> {
  return stampOf(await lstat(path))
}

export function hasStamp(file: FileStamp, stamp: FileStamp | undefined): boolean {
  return file.sizeBytes === stamp?.sizeBytes && file.modifiedAtMs === stamp.modifiedAtMs
}

/** Whether somebody has touched the file since its entry was made. */
export async function compareWithEntry(directory: string, entry: ListedFile): Promise<'same' | 'changed' | 'missing'> {
  const found = await lstatOrNull(join(directory, entry.relativePath))
  if (!found) return 'missing'
  return found.isFile() && hasStamp(stampOf(found), entry) ? 'same' : 'changed'
}

/**
 * The paths that the manifest on disk gives to other files than this one. They stay taken until it is written anew: after a
 * kill, a file in such a place would pass for an edit of the former one.
 */
export function reservedByOthers<Entry extends ListedFile>(directory: string, entries: readonly Entry[], isOwn: (entry: Entry) => boolean) {
  return (path: string): boolean => {
    const wanted = relative(directory, path).toLowerCase()
    return entries.some((entry) => entry.relativePath.toLowerCase() === wanted && !isOwn(entry))
  }
}

/** A file that is moved has both names for a moment. After a kill in that moment, the new name is taken away again. */
export async function undoHalfMoves<File extends ListedFile>(
  directory: string,
  files: readonly File[],
  entries: readonly ListedFile[],
): Promise<File[]> {
  const indexed = new Set(entries.map(({ relativePath }) => relativePath))
  const identify = ({ relativePath }: ListedFile) => lstat(join(directory, relativePath), { bigint: true })
  const undone = new Set<File>()
  for (const file of files.filter(({ relativePath }) => !indexed.has(relativePath))) {
    for (const twin of files.filter((other) => indexed.has(other.relativePath) && hasStamp(other, file))) {
      const [one, other] = await Promise.all([identify(file), identify(twin)])
      if (one.nlink > 1n && one.dev === other.dev && one.ino === other.ino) undone.add(file)
    }
  }
  for (const { relativePath } of undone) await unlink(join(directory, relativePath))
  return files.filter((file) => !undone.has(file))
}

/** The plain files of a folder, or of one inside it, that are wanted. */
export async function listFiles(directory: string, inner: string, isWanted: (relativePath: string) => boolean): Promise<ListedFile[]> {
  const paths = (await readOptionalDirectoryEntries(join(directory, inner)))
    .filter((entry) => entry.isFile() && !isIgnoredName(entry.name))
    .map(({ name }) => join(inner, name))
    .filter(isWanted)
  const found = await Promise.all(
    paths.map(async (relativePath) => ({ relativePath, stats: await lstatOrNull(join(directory, relativePath)) })),
  )
  return found
    .flatMap(({ relativePath, stats }) => (stats ? { relativePath, ...stampOf(stats) } : []))
    .sort((one, other) => one.relativePath.localeCompare(other.relativePath))
}
