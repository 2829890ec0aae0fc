import type { ExportedProjectPackage } from '#bridge/local-store/packages'
import type { LocalProject } from '#schema/records/project'
import { loadBrowserStore, localStore, storeRequest } from '../local-store'
import { getStoredProjectCanvasDocument } from './stored-canvas-documents'

/** The first of two steps, so that the user can decide about conflicts. Null when no file was chosen. */
export const selectStoredProjectPackage = storeRequest('selectProjectPackage')
export const importStoredProjectPackage = storeRequest('importProjectPackage')
export const discardStoredProjectPackageImportSelection = storeRequest('discardProjectPackageImportSelection')

/** Null when the user cancels. */
export async function exportStoredProjectPackage(
  project: LocalProject,
  options: { embedWorld?: boolean } = {},
): Promise<ExportedProjectPackage | null> {
  const store = localStore()
  if (store) return store.exportProjectPackage(project.id, options)
  const { exportBrowserProjectPackage } = await loadBrowserStore()
  return exportBrowserProjectPackage(project, await getStoredProjectCanvasDocument(project), options)
}
