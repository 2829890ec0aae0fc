import type { ExportedProjectPackage, ImportedProjectPackage, ProjectImportModes } from '#bridge/local-store/packages'
import type { LocalProject } from '#schema/records/project'
import { loadBrowserStore, localStore, storeRequest } from '../local-store'
import { getStoredProjectCanvasDocument } from './stored-canvas-documents'

/** The first of two steps, so that the user can decide about conflicts. Null when no file was chosen. */
export const selectStoredProjectPackage = storeRequest('selectProjectPackage')
export const discardStoredProjectPackageImportSelection = storeRequest('discardProjectPackageImportSelection')
const importProjectPackage = storeRequest('importProjectPackage')

/** `onProgress` is told the share that has arrived, from 0 to 1. */
export async function importStoredProjectPackage(
  selectionId: string,
  modes: ProjectImportModes = {},
  onProgress: (share: number) => void = () => {},
): Promise<ImportedProjectPackage> {
  const stopListening = localStore()?.onProjectPackageImportProgress(
    (progress) => progress.selectionId === selectionId && onProgress(progress.share),
  )
  try {
    return await importProjectPackage(selectionId, modes)
  } finally {
    stopListening?.()
  }
}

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
