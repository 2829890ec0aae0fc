import type { JsonRecord } from '../record-reading'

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
  /** The entity's whole snapshot; empty for a deletion and once the operation is settled. */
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
}
