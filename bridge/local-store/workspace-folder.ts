import type { JsonRecord } from '#schema/record-reading'
import { event, request } from '../method'

/** The folder in which the user's projects and worlds are mirrored as files. */
export interface LocalWorkspaceState {
  /** Null when none was chosen. */
  rootPath: string | null
  /** The folder's own id. */
  workspaceId: string | null
  status: 'not_configured' | 'scanning' | 'ready' | 'conflict' | 'unavailable' | 'error'
  /** No content may be changed meanwhile. */
  initializing: boolean
  /** The interface may already show what is stored. */
  backgroundInitialization?: boolean
  /** Also set once the folder is open, while many files go on being read or written. */
  initializationProgress: WorkspaceInitializationProgress | null
  projectCount: number
  worldCount: number
  lastScanAt: string | null
  /** Of the last failure. */
  message: string | null
  conflict: JsonRecord | null
  /** There is content from before the account had a folder. */
  legacyBrowse: boolean
  writable: boolean
  recoveryDirectory: string
}

export interface WorkspaceInitializationProgress {
  phase: 'preparing' | 'scanning_local' | 'fetching_personal' | 'applying_personal' | 'finalizing'
  /** 0 to 100. */
  percent: number
  completed: number | null
  total: number | null
}

export const WORKSPACE_CONFLICT_RESOLUTIONS = ['use_filesystem', 'restore_client'] as const
export type WorkspaceConflictResolution = (typeof WORKSPACE_CONFLICT_RESOLUTIONS)[number]

export interface RecycleBinItem {
  id: string
  /** Characters, scenes, props and drafts are assets. */
  kind: 'project' | 'world' | 'node' | 'asset'
  entityId: string
  displayName: string
  scope: 'local' | 'personal'
  scopeLabel: string
  /** Relative to the workspace folder. */
  originalRelativePath: string
  deletedAt: string
  /** The project of a node, or the world of an asset. */
  parentId: string | null
  parentName: string | null
  previewBlobHash: string | null
  previewMedia: JsonRecord[]
  previewText: string | null
  previewScript: JsonRecord | null
  nodeType: string | null
  /** What has to come back first: the node that this was taken out of, and a clip's own storyboard. */
  homeItemIds?: string[]
  /** Only in the answer to a restore. */
  restoredName?: string
  /** Connections of a restored node whose other end is gone. */
  skippedConnectionCount?: number
}

export interface RecycleBinBatchResult {
  items: RecycleBinItem[]
  failures: { id: string; message: string }[]
}

export const WORKSPACE_REVEAL_KINDS = ['root', 'scope', 'projects', 'worlds', 'project', 'world', 'node', 'asset', 'trash'] as const

export interface WorkspaceRevealTarget {
  kind: (typeof WORKSPACE_REVEAL_KINDS)[number]
  entityId?: string
  parentId?: string
  scope?: 'local' | 'personal'
}

export const workspaceFolder = {
  getLocalWorkspaceFolder: request<() => Promise<LocalWorkspaceState>>(),
  /** Null when the user cancels. */
  chooseLocalWorkspaceFolder: request<() => Promise<LocalWorkspaceState | null>>(),
  rescanLocalWorkspaceFolder: request<() => Promise<LocalWorkspaceState>>(),
  resolveLocalWorkspaceConflict: request<(resolution: WorkspaceConflictResolution) => Promise<LocalWorkspaceState>>(),
  /** Latest deletion first. */
  listLocalRecycleBinItems: request<() => Promise<RecycleBinItem[]>>(),
  restoreLocalRecycleBinItems: request<(itemIds: string[]) => Promise<RecycleBinBatchResult>>(),
  /** Without `skipSystemTrash` the items go to the trash of the operating system. */
  removeLocalRecycleBinItems: request<(removal: { itemIds: string[]; skipSystemTrash: boolean }) => Promise<RecycleBinBatchResult>>(),
  revealLocalRecycleBinItem: request<(itemId: string) => Promise<void>>(),
  revealLocalWorkspacePath: request<(target: WorkspaceRevealTarget) => Promise<void>>(),
  /** The backups that were made when a conflict was resolved. */
  revealLocalWorkspaceRecovery: request<() => Promise<void>>(),
  onLocalWorkspaceFolderDidChange: event<LocalWorkspaceState>(),
  /** A change was refused because no folder takes it. */
  onWorkspaceWriteRequired: event(),
}
