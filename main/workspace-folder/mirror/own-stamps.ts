import { isEqual } from '#schema/is-equal'
import { toRecord } from '#schema/record-reading'
import type { FolderContext } from '../service/folder-context'
import { findFolderUsers } from './folder-users'
import type { ListedFile } from './indexed-files'

export interface IndexedFile extends ListedFile {
  blobHash: string
}

interface IndexedFolder {
  /** Of the project or World. */
  id: string
  directory: string
}

/**
 * On each computer a cloud drive gives a file another time. The manifest that they share keeps the time of whoever has indexed the file, or
 * each would write its own there in turns. Here an entry has the time of the file that was found to hold its content.
 */
export function withOwnStamps<Entry extends IndexedFile>(
  { ownEntries, store }: FolderContext,
  { id, directory }: IndexedFolder,
  entries: readonly Entry[],
): Entry[] {
  const known = ownEntries.get(directory)
  const stored = known ? {} : store.workspaces.getOwnStamps(id)
  return entries.map((entry) => {
    const { blobHash, sizeBytes, modifiedAtMs } = known?.get(entry.relativePath) ?? toRecord(stored[entry.relativePath])
    const isStamp = typeof sizeBytes === 'number' && typeof modifiedAtMs === 'number'
    return isStamp && blobHash === entry.blobHash ? { ...entry, sizeBytes, modifiedAtMs } : entry
  })
}

/** For writing them: `present` is what the manifest on disk lists. Nobody but a computer that works alone gives it times of its own. */
export async function withSharedStamps<Entry extends IndexedFile>(
  context: FolderContext,
  { id, directory }: IndexedFolder,
  present: readonly Entry[] = [],
  entries: readonly Entry[],
): Promise<Entry[]> {
  rememberEntries(context, directory, entries)
  const users = await findFolderUsers(context, directory)
  const isAlone = users.present.length === 0 && !users.isAwaited
  const shared = new Map(isAlone ? [] : present.map((entry) => [entry.relativePath, entry]))
  const written = entries.map((entry) => {
    const former = shared.get(entry.relativePath)
    return former?.blobHash === entry.blobHash && former.sizeBytes === entry.sizeBytes
      ? { ...entry, modifiedAtMs: former.modifiedAtMs }
      : entry
  })
  const { workspaces } = context.store
  const own = entries.filter(({ modifiedAtMs }, at) => modifiedAtMs !== written[at]?.modifiedAtMs)
  const stamps = Object.fromEntries(
    own.map(({ relativePath, blobHash, sizeBytes, modifiedAtMs }) => [relativePath, { blobHash, sizeBytes, modifiedAtMs }]),
  )
  if (!isEqual(stamps, workspaces.getOwnStamps(id))) workspaces.setOwnStamps(id, stamps)
  return written
}

export function rememberEntries({ ownEntries }: FolderContext, directory: string, entries: readonly IndexedFile[]): void {
  ownEntries.set(directory, new Map(entries.map((entry) => [entry.relativePath, entry])))
}
