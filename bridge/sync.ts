import type { FileAbsence, PersonalSyncConflict, SyncEntityStatus, SyncEntityType } from '#schema/records/sync-operation'
import { event, request } from './method'

/** Whose content stays when both this device and the cloud have changed it. */
export type SyncResolution = 'local_wins' | 'remote_wins'

export interface WorldSyncChange {
  entityType: string
  entityId: string
  name: string
  action: 'add' | 'modify' | 'delete'
  /** The values that differ; only "entity" for what is added or deleted. */
  fields: string[]
}

export interface WorldSyncPreview {
  direction: 'push' | 'pull'
  /** May be a world of the shared workspace, which is synced through its personal copy. */
  requestedWorldId: string
  /** Null while the personal copy is yet to be made. */
  worldId: string | null
  worldName: string
  workspaceId: string
  createsPersonalCopy: boolean
  localChanged: boolean
  remoteChanged: boolean
  conflict: boolean
  localRevision: number | null
  localUpdatedAt: string | null
  localSnapshotHash: string | null
  remoteRevision: number | null
  changes: WorldSyncChange[]
}

export interface WorldSyncInput {
  preview: WorldSyncPreview
  resolution?: SyncResolution
}

export type WorldSyncResult = { status: 'synced'; worldId: string } | { status: 'conflict'; worldId: string; preview: WorldSyncPreview }

export interface CloudWorldSummary {
  id: string
  name: string
  serverRevision: number
  updatedAt: string
  existsLocally: boolean
}

/** What needs the cloud asks the user to sign in first, and waits for that. */
export const sync = {
  previewWorldPush: request<(worldId: string) => Promise<WorldSyncPreview>>(),
  previewWorldPull: request<(worldId: string) => Promise<WorldSyncPreview>>(),
  /** Fails with "SYNC_PREVIEW_STALE" when either side has changed since the preview. */
  executeWorld: request<(input: WorldSyncInput) => Promise<WorldSyncResult>>(),
  listCloudWorlds: request<() => Promise<CloudWorldSummary[]>>(),
  getEntityStatus: request<(entityType: SyncEntityType, entityId: string) => Promise<SyncEntityStatus>>(),
  listConflicts: request<() => Promise<PersonalSyncConflict[]>>(),
  /** Of the files that projects and worlds of this device name, those that another device has and this one hasn't, by their hashes. */
  listAbsentFiles: request<() => Promise<Record<string, FileAbsence>>>(),
  /** Whether the account has projects or worlds, or newer states of them, that this device has yet to get. */
  hasMoreToCome: request<() => Promise<boolean>>(),
  /** Answers the id of the personal world that is synced. */
  enableWorld: request<(worldId: string) => Promise<string>>(),
  resolveConflict: request<(conflictId: string, localOperationId: string, resolution: SyncResolution) => Promise<void>>(),
  /** Sends what waits, and answers how many projects and worlds have changes that the cloud still lacks. */
  sendUnsent: request<() => Promise<number>>(),
  /** Any status may have changed. */
  onDidChange: event(),
}
