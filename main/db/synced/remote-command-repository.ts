/*
 * Keeps the record of remotely requested commands in `remote_mcp_commands`, from their start to
 * the delivery of their result. A command is inserted as `executing`, moves once to its outcome
 * together with its result text, and then stays in the outbox until it is marked as delivered.
 * That state lives in the database alone, and the conditions of the SQL statements guard the
 * steps. Reads for a device match its owner too, so rows stored under another owner don't show up.
 */
import type { Database } from 'better-sqlite3'
import { timestamp } from '../timestamp'

/** What tells one command from another that came under the same id. */
export interface RemoteCommandIdentity {
  id: string
  deviceId: string
  ownerId: string
  workspaceId: string
  requestDigest: string
  agentSessionId: string
}

export interface RemoteCommandOutboxItem {
  id: string
  /** A tool result, as JSON text. */
  result: string
  outcome: 'completed' | 'uncertain'
}

type Device = Pick<RemoteCommandIdentity, 'deviceId' | 'ownerId'>

const OUTBOX_PAGE = 100

/** The commands that remote assistants had this desktop run. No row is ever removed: the allowances are sums over them. */
export class RemoteCommandRepository {
  readonly #db: Database

  constructor(db: Database) {
    this.#db = db
  }

  get(id: string): RemoteCommandIdentity | undefined {
    return this.#db
      .prepare<[string], RemoteCommandIdentity>(
        `SELECT id, device_id AS deviceId, owner_id AS ownerId, workspace_id AS workspaceId, request_digest AS requestDigest,
          agent_session_id AS agentSessionId FROM remote_mcp_commands WHERE id = ?`,
      )
      .get(id)
  }

  /**
   * Sums the submissions that one agent session has used on this device. `total` gives 0 where
   * `sum` would give null, so a session without commands counts as 0 and the non-null assertion
   * holds.
   */
  countSubmissions(session: Device & { agentSessionId: string }): number {
    return this.#db
      .prepare<[object], number>(
        `SELECT total(generation_submissions) FROM remote_mcp_commands
        WHERE device_id = @deviceId AND owner_id = @ownerId AND agent_session_id = @agentSessionId`,
      )
      .pluck()
      .get(session)!
  }

  /**
   * The submissions are stored with the command at its start, so `countSubmissions` includes them
   * while it is still executing, whatever its outcome will be.
   */
  insert(command: RemoteCommandIdentity, submissions: number): void {
    this.#db
      .prepare(
        `INSERT INTO remote_mcp_commands
          (id, device_id, owner_id, workspace_id, request_digest, agent_session_id, generation_submissions, status, created_at, updated_at)
        VALUES (@id, @deviceId, @ownerId, @workspaceId, @requestDigest, @agentSessionId, @submissions, 'executing', @now, @now)`,
      )
      .run({ ...command, submissions, now: timestamp() })
  }

  /** False when no such command is running. */
  finish(
    command: { id: string; ownerId: string | null; workspaceId: string },
    { outcome, result }: Omit<RemoteCommandOutboxItem, 'id'>,
  ): boolean {
    // The status condition lets a command finish only once: a second call changes no row, keeps
    // the first result and returns false. A null `ownerId` also gives false, since `=` matches
    // nothing against null in SQL.
    const { changes } = this.#db
      .prepare(
        `UPDATE remote_mcp_commands SET status = @outcome, result_json = @result, updated_at = @now
        WHERE id = @id AND owner_id = @ownerId AND workspace_id = @workspaceId AND status = 'executing'`,
      )
      .run({ ...command, outcome, result, now: timestamp() })
    return changes === 1
  }

  listExecutingIds(device: Device & { workspaceId: string }): string[] {
    return this.#db
      .prepare<[object], string>(
        `SELECT id FROM remote_mcp_commands
        WHERE device_id = @deviceId AND owner_id = @ownerId AND workspace_id = @workspaceId AND status = 'executing'`,
      )
      .pluck()
      .all(device)
  }

  /**
   * The link to the command sits inside the task's input JSON, not in a column of its own. The
   * placeholders go by position, workspace first, although the parameters come in the other order.
   */
  listTasks(commandId: string, workspaceId: string): { taskId: string; providerTaskId: string | null }[] {
    return this.#db
      .prepare<[string, string], { taskId: string; providerTaskId: string | null }>(
        `SELECT id AS taskId, provider_task_id AS providerTaskId FROM local_generation_tasks
        WHERE workspace_id = ? AND input_json ->> 'remoteCommandId' = ? ORDER BY rowid`,
      )
      .all(workspaceId, commandId)
  }

  /**
   * Gives the oldest undelivered results, at most one page. With 150 waiting, a call returns 100,
   * and the other 50 come up only after those have been marked as delivered.
   */
  listOutbox(device: Device): RemoteCommandOutboxItem[] {
    return this.#db
      .prepare<[object], RemoteCommandOutboxItem>(
        `SELECT id, result_json AS result, status AS outcome FROM remote_mcp_commands
        WHERE device_id = @deviceId AND owner_id = @ownerId AND delivered = 0 AND status != 'executing' AND result_json IS NOT NULL
        ORDER BY rowid LIMIT ${OUTBOX_PAGE}`,
      )
      .all(device)
  }

  markDelivered(id: string): void {
    this.#db.prepare('UPDATE remote_mcp_commands SET delivered = 1, updated_at = ? WHERE id = ?').run(timestamp(), id)
  }
}
