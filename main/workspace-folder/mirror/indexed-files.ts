import type { Stats } from 'node:fs'
import { lstat, unlink } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { readOptionalDirectoryEntries, isIgnoredName } from '../formats'
import { lstatOrNull, manifestPath, pathExists } from '../paths'
import { type EntityFolder, manifestNames } from '../scanning/capture'
import type { FolderContext } from '../service/folder-context'
import { damagedFolderError } from './entity-folders'
import { unlessHeld } from './held-files'

const TURN_MS = 1000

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

/** Tells when to leave further new files to another turn, so that others can have theirs. The first always belongs to this one. */
export function createTurnLimit(): () => boolean {
  let end: number | undefined
  return () => performance.now() > (end ??= performance.now() + TURN_MS)
}

/** Whether the file lies there as it did when store and folder last agreed. When it is nobody's now, its node has been deleted elsewhere. */
export function hasStayed({ baseline }: FolderContext, directory: string, file: ListedFile): boolean {
  return hasStamp(file, baseline.get(directory)?.entries.get(file.relativePath))
}

/** Whether somebody has touched the file since its entry was made. */
export async function compareWithEntry(directory: string, entry: ListedFile): Promise<'same' | 'changed' | 'missing'> {
  const found = await lstatOrNull(join(directory, entry.relativePath))
  if (!found) return 'missing'
  return found.isFile() && hasStamp(stampOf(found), entry) ? 'same' : 'changed'
}

/**
 * The paths that the manifest on disk gives to other files than one's own. They stay taken until it is written anew: after a
 * kill, a file in such a place would pass for an edit of the former one.
 */
export function createReservations<Entry extends ListedFile>(directory: string, entries: readonly Entry[]) {
  const byPath = new Map<string, Entry[]>()
  for (const entry of entries) {
    const path = entry.relativePath.toLowerCase()
    byPath.set(path, [...(byPath.get(path) ?? []), entry])
  }
  return (isOwn: (entry: Entry) => boolean) =>
    (path: string): boolean =>
      byPath.get(manifestPath(directory, path).toLowerCase())?.some((entry) => !isOwn(entry)) === true
}

/**
 * Most drives of Windows and macOS find "hero.png" as "Hero.png" too, and list it as it was spelled last. With other content it
 * takes over the entry of that name. One that was only renamed is found by its content, as any other.
 */
export function followSpelling<Entry extends ListedFile>(entries: readonly Entry[], files: readonly ListedFile[]): Entry[] {
  const respelled = findRespelled(entries, files)
  return entries.map((entry) => {
    const file = respelled.get(entry)
    return file && !hasStamp(file, entry) ? { ...entry, relativePath: file.relativePath } : entry
  })
}

/** The entries whose files are gone. Fails when the whole folder is, as on a drive that was unplugged a moment ago. */
export async function listMissing<Entry extends ListedFile>(
  folder: EntityFolder,
  entries: readonly Entry[],
  files: readonly ListedFile[],
): Promise<Entry[]> {
  const { directory, kind } = folder
  const [respelled, listed] = [findRespelled(entries, files), listPaths(files)]
  const missing: Entry[] = []
  for (const entry of entries) {
    if (listed.has(entry.relativePath)) continue
    if (respelled.has(entry) || (await isGone(join(directory, entry.relativePath)))) missing.push(entry)
  }
  if (missing.length > 0 && !(await pathExists(join(directory, manifestNames[kind])))) throw damagedFolderError(folder)
  return missing
}

/** Up to macOS 13, iCloud Drive leaves a stand-in for a file that it keeps on its server alone to save space. */
async function isGone(path: string): Promise<boolean> {
  return !(await pathExists(path)) && !(await pathExists(join(dirname(path), `.${basename(path)}.icloud`)))
}

function findRespelled<Entry extends ListedFile>(entries: readonly Entry[], files: readonly ListedFile[]): Map<Entry, ListedFile> {
  const [named, listed] = [listPaths(entries), listPaths(files)]
  const fold = ({ relativePath }: ListedFile) => relativePath.normalize('NFC').toLowerCase()
  const unnamed = new Map(files.filter(({ relativePath }) => !named.has(relativePath)).map((file) => [fold(file), file]))
  return new Map(
    entries.flatMap((entry) => {
      const file = listed.has(entry.relativePath) ? undefined : unnamed.get(fold(entry))
      return file ? [[entry, file]] : []
    }),
  )
}

function listPaths(files: readonly ListedFile[]): Set<string> {
  return new Set(files.map(({ relativePath }) => relativePath))
}

/** A file that is moved has both names for a moment. After a kill in that moment, the new name is taken away again, once nobody holds it. */
export async function undoHalfMoves<File extends ListedFile>(
  context: FolderContext,
  directory: string,
  files: readonly File[],
  entries: readonly ListedFile[],
): Promise<File[]> {
  const indexed = listPaths(entries)
  const stampKey = ({ sizeBytes, modifiedAtMs }: FileStamp) => `${sizeBytes}:${modifiedAtMs}`
  const twins = new Map<string, File[]>()
  for (const file of files.filter(({ relativePath }) => indexed.has(relativePath))) {
    twins.set(stampKey(file), [...(twins.get(stampKey(file)) ?? []), file])
  }
  const identify = ({ relativePath }: ListedFile) => lstat(join(directory, relativePath), { bigint: true })
  const undone = new Set<File>()
  for (const file of files.filter(({ relativePath }) => !indexed.has(relativePath))) {
    const alike = twins.get(stampKey(file))
    const one = alike && (await identify(file))
    for (const twin of one && one.nlink > 1n ? alike : []) {
      const other = await identify(twin)
      if (one?.dev === other.dev && one.ino === other.ino) undone.add(file)
    }
  }
  for (const { relativePath } of undone) {
    const path = join(directory, relativePath)
    await unlessHeld(context, () => unlink(path), undefined, path)
  }
  return files.filter((file) => !undone.has(file))
}

/** The plain files of a folder, or of one inside it, that are wanted. */
export async function listFiles(directory: string, inner: string, isWanted: (relativePath: string) => boolean): Promise<ListedFile[]> {
  const paths = (await readOptionalDirectoryEntries(join(directory, inner)))
    .filter((entry) => entry.isFile() && !isIgnoredName(entry.name))
    .map(({ name }) => (inner ? `${inner}/${name}` : name))
    .filter(isWanted)
  const found = await Promise.all(
    paths.map(async (relativePath) => ({ relativePath, stats: await lstatOrNull(join(directory, relativePath)) })),
  )
  return found
    .flatMap(({ relativePath, stats }) => (stats ? { relativePath, ...stampOf(stats) } : []))
    .sort((one, other) => one.relativePath.localeCompare(other.relativePath))
}
