import type { Statement } from 'better-sqlite3'

export type AccessibleWorkspaceIds = () => readonly string[]

/** For the WHERE clause of a scoped statement: `workspace_id IN ${ACCESSIBLE_WORKSPACES}`. */
export const ACCESSIBLE_WORKSPACES = '(SELECT value FROM json_each(@workspaceIds))'

/**
 * Keeps a repository inside the workspaces that the active account may see. Their ids are asked for afresh by every
 * operation, so a change of account takes effect at the next call.
 */
export class WorkspaceScope {
  readonly #accessibleWorkspaceIds: AccessibleWorkspaceIds

  constructor(accessibleWorkspaceIds: AccessibleWorkspaceIds) {
    this.#accessibleWorkspaceIds = accessibleWorkspaceIds
  }

  /** The rows of a statement that contains `ACCESSIBLE_WORKSPACES`; none, without a query, when nothing is accessible. */
  all<Row>(statement: Statement<unknown[], Row>, parameters: Record<string, unknown> = {}): Row[] {
    const workspaceIds = this.#accessibleWorkspaceIds()
    if (workspaceIds.length === 0) return []
    return statement.all({ ...parameters, workspaceIds: JSON.stringify(workspaceIds) })
  }

  /** The first row of such a statement. */
  get<Row>(statement: Statement<unknown[], Row>, parameters: Record<string, unknown> = {}): Row | undefined {
    const workspaceIds = this.#accessibleWorkspaceIds()
    if (workspaceIds.length === 0) return undefined
    return statement.get({ ...parameters, workspaceIds: JSON.stringify(workspaceIds) })
  }

  /** For a write that names its workspace. */
  requireAccessible(workspaceId: string): void {
    if (!this.#accessibleWorkspaceIds().includes(workspaceId)) {
      throw new Error(`Workspace ${workspaceId} is not accessible.`)
    }
  }
}
