import { event, request } from '../method'

/** "duplicate" leaves what is stored alone; "replace" and "merge" change the world or project of the same id. */
export const PACKAGE_IMPORT_MODES = ['replace', 'duplicate', 'merge'] as const
export type PackageImportMode = (typeof PACKAGE_IMPORT_MODES)[number]

interface ImportedPackage {
  importedBlobCount: number
  /** Media that the package names without holding it. */
  missingBlobHashes: string[]
  /** Of the World's, those that the package doesn't have. They are in the recycle bin. */
  removedAssetCount?: number
}

interface ExportedPackage {
  filePath: string
  includedBlobCount: number
  missingBlobHashes: string[]
}

export interface ExportedWorldPackage extends ExportedPackage {
  worldId: string
}

export interface ImportedWorldPackage extends ImportedPackage {
  worldId: string
  worldName: string
  importMode: PackageImportMode
  /** As the package has it. */
  sourceWorldId: string
}

export interface ExportedProjectPackage extends ExportedPackage {
  projectId: string
  embeddedWorldId: string | null
}

export interface ProjectPackageInspection {
  sourceProjectId: string
  projectName: string
  embeddedWorldId: string | null
  /** A project with the package's id is there already. */
  projectConflict: boolean
  worldConflict: boolean
}

export interface ImportedProjectPackage extends ImportedPackage {
  projectId: string
  projectName: string
  embeddedWorldId: string | null
  importedWorldId: string | null
  projectImportMode: 'duplicate' | 'replace'
  worldImportMode: PackageImportMode | null
  sourceProjectId: string
}

export interface StarterProjectResult extends ImportedProjectPackage {
  /** The project was there already, and became the active one again. */
  reusedExisting?: true
}

export interface ProjectImportModes {
  projectMode?: PackageImportMode | null
  worldMode?: PackageImportMode | null
}

/** Where a dialog is shown, null is the answer when the user cancels it. */
export const packages = {
  exportWorldPackage: request<(worldId: string) => Promise<ExportedWorldPackage | null>>(),
  importWorldPackage: request<(options?: { mode?: PackageImportMode | null } | null) => Promise<ImportedWorldPackage | null>>(),
  importWorldFromLink: request<(url: string) => Promise<ImportedWorldPackage>>(),
  exportProjectPackage:
    request<(projectId: string, options?: { embedWorld?: boolean | null } | null) => Promise<ExportedProjectPackage | null>>(),
  /** The first of two steps, so that the user can decide about conflicts. A page has one selection, the latest. */
  selectProjectPackage: request<() => Promise<(ProjectPackageInspection & { selectionId: string }) | null>>(),
  importProjectPackage: request<(selectionId: string, modes?: ProjectImportModes | null) => Promise<ImportedProjectPackage>>(),
  /** The share of the media files that are stored, from 0 to 1. The project itself comes after them. */
  onProjectPackageImportProgress: event<{ selectionId: string; share: number }>(),
  discardProjectPackageImportSelection: request<(selectionId: string) => Promise<void>>(),
  /** Answers the starter project that is there already, or else a new one. */
  createStarterProject: request<() => Promise<StarterProjectResult>>(),
}
