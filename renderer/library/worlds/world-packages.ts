/*
 * Passes package exports and imports on to the local store; the link import rejects with a message
 * of its own when there is no store, which `canImportStoredWorldFromLink` lets callers find out
 * beforehand.
 */
import type { ImportedWorldPackage } from '#bridge/local-store/packages'
import { localStore, storeRequest } from '../local-store'

/** Null when the user cancels the dialog; of the import, too. */
export const exportStoredWorldPackage = storeRequest('exportWorldPackage')
export const importStoredWorldPackage = storeRequest('importWorldPackage')

export function canImportStoredWorldFromLink(): boolean {
  return localStore() !== undefined
}

export async function importStoredWorldFromLink(url: string): Promise<ImportedWorldPackage> {
  const store = localStore()
  if (!store) throw new Error('Importing a World from a link requires the desktop app.')
  return store.importWorldFromLink(url)
}
