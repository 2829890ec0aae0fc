import { lstat, readdir, rmdir, unlink } from 'node:fs/promises'
import { join } from 'node:path'
import { isEqual } from '#schema/is-equal'
import { hashFile } from '../../store/blobs/blob-files'
import { isIgnoredName } from '../formats'
import { listEntries, lstatOrNull, pathExists } from '../paths'

export type InventoryEntry = { path: string; kind: 'directory' } | { path: string; kind: 'file'; size: number; hash: string }

export function relocationError(reason: string): Error {
  return new Error(`WORKSPACE_RELOCATION_${reason}`)
}

/** Every folder and file beneath the root, each file with its SHA-256. What a file manager leaves behind at any time doesn't count. */
export async function takeInventory(root: string): Promise<InventoryEntry[]> {
  if (!(await lstat(root)).isDirectory()) throw relocationError('UNSAFE_DIRECTORY')
  const entries: InventoryEntry[] = []
  const walk = async (folder: string) => {
    for (const found of await listEntries(join(root, folder))) {
      if (found.isFile() && isIgnoredName(found.name)) continue
      const entry = await describe(root, join(folder, found.name))
      entries.push(entry)
      if (entry.kind === 'directory') await walk(entry.path)
    }
  }
  await walk('')
  return entries.sort((one, other) => one.path.localeCompare(other.path))
}

export async function verifyExactly(root: string, entries: readonly InventoryEntry[]): Promise<void> {
  const found = await takeInventory(root)
  if (found.length !== entries.length || !includesAll(found, entries)) throw relocationError('CONTENT_CHANGED')
}

export async function verifyContains(root: string, entries: readonly InventoryEntry[]): Promise<void> {
  if (!includesAll(await takeInventory(root), entries)) throw relocationError('CONTENT_MISSING')
}

/** What a file manager leaves in every folder that it has shown doesn't count. */
export async function isEmptyFolder(path: string): Promise<boolean> {
  if (!(await lstatOrNull(path))?.isDirectory()) return false
  return (await listEntries(path)).every((entry) => entry.isFile() && isIgnoredName(entry.name))
}

export async function removeEmptyFolder(path: string): Promise<void> {
  if (!(await isEmptyFolder(path))) throw relocationError('TARGET_NOT_EMPTY')
  for (const name of (await readdir(path)).filter(isIgnoredName)) await unlink(join(path, name))
  await rmdir(path)
}

/** Removes a tree only when it holds nothing but what the entries describe. Some of it may be gone already. */
export async function removeVerifiedCopy(root: string, entries: readonly InventoryEntry[]): Promise<void> {
  if (!(await pathExists(root))) return
  const found = await takeInventory(root)
  if (!includesAll(entries, found)) throw relocationError('CLEANUP_CONTENT_CHANGED')
  for (const entry of found.filter(({ kind }) => kind === 'file')) {
    if (!isEqual(await describe(root, entry.path), entry)) throw relocationError('CLEANUP_CONTENT_CHANGED')
    await unlink(join(root, entry.path))
  }
  for (const path of listFolders(found).reverse()) await removeEmptyFolder(join(root, path))
  await removeEmptyFolder(root)
}

/** Each before those inside it. */
export function listFolders(entries: readonly InventoryEntry[]): string[] {
  return entries.flatMap(({ kind, path }) => (kind === 'directory' ? path : [])).sort((one, other) => one.length - other.length)
}

async function describe(root: string, path: string): Promise<InventoryEntry> {
  const found = await lstat(join(root, path))
  if (found.isDirectory()) return { path, kind: 'directory' }
  if (!found.isFile()) throw relocationError(found.isSymbolicLink() ? 'SYMLINK_UNSUPPORTED' : 'SPECIAL_FILE_UNSUPPORTED')
  return { path, kind: 'file', size: found.size, hash: await hashFile(join(root, path)) }
}

function includesAll(all: readonly InventoryEntry[], some: readonly InventoryEntry[]): boolean {
  const byPath = new Map(all.map((entry) => [entry.path, entry]))
  return some.every((entry) => isEqual(byPath.get(entry.path), entry))
}
