import type { Database, Statement } from 'better-sqlite3'
import { type AccessibleWorkspaceIds, WorkspaceScope } from '../workspace-scope'

/** Names the workspace that receives a new world: the given one when it may, the current creation workspace without an id. */
export type ResolveCreationWorkspace = (workspaceId?: string) => { id: string; ownerId: string | null }

/** What all operations on the world tables share. */
export class WorldConnection {
  readonly db: Database
  readonly scope: WorkspaceScope
  readonly resolveCreationWorkspace: ResolveCreationWorkspace
  readonly #statements = new Map<string, Statement>()

  constructor(db: Database, accessibleWorkspaceIds: AccessibleWorkspaceIds, resolveCreationWorkspace: ResolveCreationWorkspace) {
    this.db = db
    this.scope = new WorkspaceScope(accessibleWorkspaceIds)
    this.resolveCreationWorkspace = resolveCreationWorkspace
  }

  /** Each statement is compiled once: a bundle runs the same few thousands of times. */
  prepare<Row>(sql: string): Statement<unknown[], Row> {
    let statement = this.#statements.get(sql)
    if (!statement) {
      statement = this.db.prepare(sql)
      this.#statements.set(sql, statement)
    }
    return statement as Statement<unknown[], Row>
  }

  /** Inside another transaction it becomes a part of that one. */
  transaction<Result>(write: () => Result): Result {
    return this.db.transaction(write)()
  }
}
