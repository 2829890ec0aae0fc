import { join } from 'node:path'
import type { FolderContext } from '../service/folder-context'
import type { ListedFile } from './indexed-files'

interface IndexedFile extends ListedFile {
  blobHash: string
}

/**
 * On each computer a cloud drive gives a file another time. The manifest that they share keeps the time of whoever has indexed the file, or
 * each would write its own there in turns. Here an entry has the time of the file that was found to hold its content.
 */
export function withOwnStamps<Entry extends IndexedFile>(
  { ownStamps }: FolderContext,
  directory: string,
  entries: readonly Entry[],
): Entry[] {
  return entries.map((entry) => {
    const own = ownStamps.get(join(directory, entry.relativePath))
    return own?.blobHash === entry.blobHash ? { ...entry, sizeBytes: own.sizeBytes, modifiedAtMs: own.modifiedAtMs } : entry
  })
}

/** For writing them: `present` is what the manifest on disk lists. */
export function withSharedStamps<Entry extends IndexedFile>(
  { ownStamps }: FolderContext,
  directory: string,
  present: readonly Entry[] = [],
  entries: readonly Entry[],
): Entry[] {
  const shared = new Map(present.map((entry) => [entry.relativePath, entry]))
  return entries.map((entry) => {
    const { relativePath, blobHash, sizeBytes, modifiedAtMs } = entry
    ownStamps.set(join(directory, relativePath), { blobHash, sizeBytes, modifiedAtMs })
    const former = shared.get(relativePath)
    return former?.blobHash === blobHash && former.sizeBytes === sizeBytes ? { ...entry, modifiedAtMs: former.modifiedAtMs } : entry
  })
}
