import type { ExportedProjectPackage } from '#bridge/local-store/packages'
import type { JsonRecord } from '#schema/record-reading'
import type { LocalProject } from '#schema/records/project'
import { loadBrowserStore, localStore, storeRequest } from '../local-store'

/** The first of two steps, so that the user can decide about conflicts. Null when no file was chosen. */
export const selectStoredProjectPackage = storeRequest('selectProjectPackage')
export const importStoredProjectPackage = storeRequest('importProjectPackage')
export const discardStoredProjectPackageImportSelection = storeRequest('discardProjectPackageImportSelection')

/** Null when the user cancels. The document is for a plain browser: the store has its own. */
export async function exportStoredProjectPackage(
  project: LocalProject,
  document: JsonRecord | null,
  options: { embedWorld?: boolean } = {},
): Promise<ExportedProjectPackage | null> {
  const store = localStore()
  if (store) return store.exportProjectPackage(project.id, options)
  return (await loadBrowserStore()).exportBrowserProjectPackage(project, document, options)
}
