import { isEntityName } from '../entity-names'
import { isRecord } from '../record-reading'
import { isSafeEntityId } from './entity-id'

export interface LocalProject {
  id: string
  workspaceId: string
  name: string
  /** Where the interface's browser fallback keeps the project's canvas document. */
  documentStorageKey: string
  activeWorldId: string | null
  createdAt: string
  updatedAt: string
}

/** A project that arrives from a package or from older browser storage; it gets its workspace here. */
export type ArrivingProject = Omit<LocalProject, 'workspaceId' | 'activeWorldId'> & { activeWorldId?: string | null }

export const PROJECT_DOCUMENT_STORAGE_PREFIX = 'tovan-studio-project-document:'

export function isLocalProject(value: unknown): value is ArrivingProject {
  return (
    isRecord(value) &&
    [value.id, value.name, value.documentStorageKey, value.createdAt, value.updatedAt].every((field) => typeof field === 'string') &&
    (value.activeWorldId === undefined || value.activeWorldId === null || typeof value.activeWorldId === 'string')
  )
}

/** Whether a project from outside can be stored, listed and given a folder. */
export function isStorableProject(value: unknown): value is ArrivingProject {
  return isLocalProject(value) && isSafeEntityId(value.id) && isEntityName(value.name)
}
