import type { AssetImport, ImportedAssets } from '#bridge/local-store/files'
import { failureMessage } from '#schema/generation/technical-message'
import { loadBrowserStore, type LocalStore, localStore, storeRequest } from '../local-store'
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
  return storeAssetFiles(files, input)
}

/** Stores files that the user has chosen or dropped. */
export function storeAssetFiles(files: File[], input: AssetImport): Promise<ImportedAssets> {
  const store = localStore()
  return store ? importFromPaths(store, files, input) : importFromBrowser(files, input)
}

async function importFromPaths(store: LocalStore, files: File[], input: AssetImport): Promise<ImportedAssets> {
  const paths = await Promise.all(files.map(readFilePath))
  const failed = files.filter((_, index) => !paths[index]).map(({ name }) => ({ fileName: name, message: 'File path unavailable' }))
  const found = paths.filter((path) => path !== '')
  if (found.length === 0) return { assets: [], failed }
  try {
    const imported = await store.importAssetFilePaths(found, input)
    return { assets: imported.assets, failed: [...failed, ...imported.failed] }
  } catch (error) {
    throw isUnknownRequest(error) ? new AssetFileBatchUnavailableError(error) : error
  }
}

/** One after another, so that only one of them is held in memory. */
async function importFromBrowser(files: File[], input: AssetImport): Promise<ImportedAssets> {
  const { importBrowserAssetFromFile } = await loadBrowserStore()
  const imported: ImportedAssets = { assets: [], failed: [] }
  for (const file of files) {
    try {
      imported.assets.push(await importBrowserAssetFromFile(file, input))
    } catch (error) {
      imported.failed.push({ fileName: file.name, message: failureMessage(error) })
    }
  }
  return imported
}

/** Where a file lies that the user dropped or chose; an empty text when it isn't on the disk. */
export async function readFilePath(file: File): Promise<string> {
  return (await window.tovan?.files.getPathForFile(file).catch(() => '')) ?? ''
}

function isUnknownRequest(error: unknown): boolean {
  return error instanceof Error && error.message.includes("No handler registered for 'localStore.importAssetFilePaths'")
}
