import type { FolderContext } from '../service/folder-context'
import type { ListedFile } from './indexed-files'

export interface IndexedFile extends ListedFile {
  blobHash: string
}

/**
 * On each computer a cloud drive gives a file another time. The manifest that they share keeps the time of whoever has indexed the file, or
 * each would write its own there in turns. Here an entry has the time of the file that was found to hold its content.
 */
export function withOwnStamps<Entry extends IndexedFile>(
  { ownEntries }: FolderContext,
  directory: string,
  entries: readonly Entry[],
): Entry[] {
  return entries.map((entry) => {
    const own = ownEntries.get(directory)?.get(entry.relativePath)
    return own?.blobHash === entry.blobHash ? { ...entry, sizeBytes: own.sizeBytes, modifiedAtMs: own.modifiedAtMs } : entry
  })
}

/** For writing them: `present` is what the manifest on disk lists. */
export function withSharedStamps<Entry extends IndexedFile>(
  context: FolderContext,
  directory: string,
  present: readonly Entry[] = [],
  entries: readonly Entry[],
): Entry[] {
  rememberEntries(context, directory, entries)
  const shared = new Map(present.map((entry) => [entry.relativePath, entry]))
  return entries.map((entry) => {
    const former = shared.get(entry.relativePath)
    return former?.blobHash === entry.blobHash && former.sizeBytes === entry.sizeBytes
      ? { ...entry, modifiedAtMs: former.modifiedAtMs }
      : entry
  })
}

export function rememberEntries({ ownEntries }: FolderContext, directory: string, entries: readonly IndexedFile[]): void {
  ownEntries.set(directory, new Map(entries.map((entry) => [entry.relativePath, entry])))
}
