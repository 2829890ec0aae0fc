/** The access and sync boundary: every project and world belongs to one workspace. */
export interface Workspace {
  id: string
  kind: 'local_shared' | 'personal' | 'team'
  /** The user of a personal workspace. */
  ownerId: string | null
  teamId: string | null
  name: string
  syncMode: 'local_only' | 'manual' | 'automatic'
  remoteId: string | null
  localRevision: number
  serverRevision: number | null
  syncStatus: 'local' | 'pending' | 'synced' | 'conflict' | 'deleted'
  createdAt: string
  updatedAt: string
}

/** The workspace that everyone who uses this machine shares. */
export const LOCAL_SHARED_WORKSPACE_ID = 'workspace_local_shared'
