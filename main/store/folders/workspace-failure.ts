export type WorkspaceFailureCode =
  | 'WORKSPACE_ACCOUNT_CHANGED'
  | 'WORKSPACE_BACKUP_INTEGRITY_FAILED'
  | 'WORKSPACE_CONTENT_CHANGED'
  | 'WORKSPACE_FOLDER_NOT_ALLOWED'
  | 'WORKSPACE_FOLDER_UNAVAILABLE'
  | 'WORKSPACE_RECOVERY_RECORD_INVALID'
  | 'WORKSPACE_ROLLBACK_FAILED'
  | 'WORKSPACE_STORAGE_FULL'

/** Names the code by which the interface chooses its words. The sentence is for the log, and the system's `code` stays. */
export function workspaceFailure<Failure extends Error = Error>(workspaceCode: WorkspaceFailureCode, failure: Failure | string) {
  return Object.assign(typeof failure === 'string' ? new Error(failure) : failure, { workspaceCode })
}
