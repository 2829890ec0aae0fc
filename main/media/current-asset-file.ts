import { existsSync } from 'node:fs'
import type { LocalStore } from '../store'
import type { AssetFile } from '../store/blobs/blob-store'

/** A file moves when it gets its place in a project's folder, and when the user chooses another folder for the store. */
const MAX_ATTEMPTS = 3

/** Works on the blob's file, and again when that was moved away meanwhile. */
export async function withCurrentAssetFile<Result>(
  store: Pick<LocalStore, 'blobs'>,
  blobHash: string,
  work: (file: AssetFile) => Promise<Result>,
  { missingError }: { missingError?: () => Error } = {},
): Promise<Result> {
  let file = requireAssetFile(store, blobHash, missingError)
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt += 1) {
    try {
      return await work(file)
    } catch (error) {
      const next: AssetFile | null = existsSync(file.filePath) ? null : store.blobs.getAssetFile(blobHash)
      if (!next || next.filePath === file.filePath) throw error
      file = next
    }
  }
  throw new Error(`Asset ${blobHash} changed paths repeatedly while it was being read.`)
}

/** Works on several files, and again when one was moved meanwhile. Also after a success, which may have passed the missing file over. */
export async function withCurrentFilePaths<Item extends { blobHash: string }>(
  store: Pick<LocalStore, 'blobs'>,
  items: readonly Item[],
  work: (located: (Item & { filePath: string })[]) => Promise<void>,
): Promise<void> {
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt += 1) {
    const located = items.map((item) => ({ ...item, filePath: requireAssetFile(store, item.blobHash).filePath }))
    const areInPlace = () => located.every(({ filePath }) => existsSync(filePath))
    try {
      await work(located)
      if (areInPlace()) return
    } catch (error) {
      if (areInPlace()) throw error
    }
  }
  throw new Error('The files changed paths repeatedly while they were being read.')
}

function requireAssetFile({ blobs }: Pick<LocalStore, 'blobs'>, blobHash: string, missingError?: () => Error): AssetFile {
  const file = blobs.getAssetFile(blobHash)
  if (!file) throw missingError?.() ?? new Error(`Asset ${blobHash} was not found.`)
  return file
}
