import type { JsonRecord } from '../record-reading'

export const SYNC_ENTITY_TYPES = ['project', 'world'] as const

export type SyncEntityType = (typeof SYNC_ENTITY_TYPES)[number]
/**
 * "incomplete": synced, but for files that the cloud doesn't take or that are missing here. "arriving": it can be worked with, and large
 * files are still on their way from another device. "oversized": the cloud has no room for it.
 */
export type SyncEntityStatus =
  'local_only' | 'conflict' | 'failed' | 'oversized' | 'pending' | 'syncing' | 'synced' | 'incomplete' | 'arriving'
/**
 * Why a file that a project or world names isn't here. "coming": it is on its way from another device. "unsent": the cloud doesn't take
 * it, or has no room for it.
 */
export type FileAbsence = 'coming' | 'unsent'
export type SyncOperationType = 'upsert' | 'delete'
export type SyncOperationStatus = 'pending' | 'pushing' | 'synced' | 'conflict' | 'failed'
export type SyncConflictResolution = 'local_wins' | 'remote_wins' | 'identical'

/** A local change that waits for the cloud. */
export interface SyncOperation {
  id: string
  workspaceId: string
  entityType: string
  entityId: string
  operationType: SyncOperationType
  /** The entity's whole snapshot; empty for a deletion, until the operation is about to be sent, and once it is settled. */
  payload: JsonRecord
  /** The server revision that the change was made on; null for an entity that was never synced. */
  baseServerRevision: number | null
  actorType: string
  actorId: string | null
  billingOwnerId: string | null
  clientId: string
  idempotencyKey: string
  status: SyncOperationStatus
  /** The cloud may have received the push that failed. */
  deliveryUncertain: boolean
  createdAt: string
  updatedAt: string
}

export interface SyncOperationInput {
  workspaceId: string
  entityType: string
  entityId: string
  operationType: SyncOperationType
  payload: JsonRecord
  actorId: string
  clientId: string
}

export interface SyncFailure {
  message: string
  deliveryUncertain?: boolean
  /** The cloud has no room for the content, or takes none that is as large. */
  isTooLarge?: boolean
}

/** A project or world of a workspace. */
export interface SyncEntityKey {
  workspaceId: string
  entityType: SyncEntityType
  entityId: string
}

/** One state of a project or world, as the cloud counts them. */
export interface EntityRevision {
  entityType: SyncEntityType
  entityId: string
  serverRevision: number
}

/** What the cloud holds of an entity. */
export interface PulledSyncEntity extends SyncEntityKey {
  /** Empty for a deletion. */
  payload: JsonRecord
  serverRevision: number
  deletedAt: string | null
}

export interface PersonalSyncConflict {
  id: string
  entityType: SyncEntityType
  entityId: string
  name: string
  serverRevision: number
  /** Empty when no change of the entity waits any more. */
  localOperationId: string
}
