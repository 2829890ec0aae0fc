import type { AssetImport, ImportedAssets } from '#bridge/local-store/files'
import { localStore, storeRequest } from '../local-store'
import { pickBrowserFiles } from './pick-files'

/** Stores the bytes of a generated image, video or recording. */
export const storeGeneratedAsset = storeRequest('storeGeneratedAsset')
/** Lets the user choose one file and stores it; null when there is none. */
export const importStoredAssetFile = storeRequest('importAssetFile')

/** The running desktop program is older than the page, and knows no import of several files: the user has to restart it. */
export class AssetFileBatchUnavailableError extends Error {
  constructor(cause: unknown) {
    super('Importing several files needs a newer version of the desktop app.', { cause })
  }
}

/**
 * Lets the user choose files and stores them; null when there are none. A text from `findFault`, which sees all of them
 * first, stops the import with that message.
 */
export async function importStoredAssetFiles(
  input: AssetImport,
  findFault: (files: File[]) => string | null,
): Promise<ImportedAssets | null> {
  const files = await pickBrowserFiles(input.extensions)
  if (files.length === 0) return null
  const fault = findFault(files)
  if (fault) throw new Error(fault)
  const paths = await Promise.all(files.map(readPath))
  const found = paths.filter((path) => path !== '')
  const failed = files.filter((_, index) => paths[index] === '').map(({ name }) => ({ fileName: name, message: 'File path unavailable' }))
  if (found.length === 0) return { assets: [], failed }
  const imported = await importPaths(found, input)
  return { assets: imported.assets, failed: [...failed, ...imported.failed] }
}

async function readPath(file: File): Promise<string> {
  return (await window.tovan?.files.getPathForFile(file).catch(() => '')) ?? ''
}

async function importPaths(paths: string[], input: AssetImport): Promise<ImportedAssets> {
  const store = localStore()
  if (!store) throw new Error('Content needs the desktop app.')
  try {
    return await store.importAssetFilePaths(paths, input)
  } catch (error) {
    const isUnknown = error instanceof Error && /No handler registered for '.*import-?asset-?file-?paths'/i.test(error.message)
    throw isUnknown ? new AssetFileBatchUnavailableError(error) : error
  }
}
