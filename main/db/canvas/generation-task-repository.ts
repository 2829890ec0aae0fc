import type { Database } from 'better-sqlite3'
import { clamp, type JsonRecord } from '#schema/record-reading'
import {
  CLOUD_TASK_RECOVERY_REQUIRED,
  DESKTOP_GENERATION_INTERRUPTED,
  GENERATION_NOT_SENT,
  type GenerationOutcome,
  type GenerationOwnership,
  type GenerationTaskFilter,
  type GenerationTaskKind,
  type GenerationTaskStatus,
  interruptionOfPrompt,
  LEGACY_DESKTOP_INTERRUPTED,
  type LocalGenerationTask,
} from '#schema/records/generation-task'
import { parseJsonObject, readJsonObject } from '../json-column'
import { timestamp } from '../timestamp'
import { ACCESSIBLE_WORKSPACES, type AccessibleWorkspaceIds, WorkspaceScope } from '../workspace-scope'

type TaskRow = Omit<LocalGenerationTask, 'input' | 'result' | 'cancelRequested'> & {
  input: string
  result: string | null
  cancelRequested: number
}

const TASKS = `SELECT id, workspace_id AS workspaceId, actor_type AS actorType, actor_id AS actorId, billing_owner_id AS billingOwnerId,
  kind, status, input_json AS input, result_json AS result, error, provider_task_id AS providerTaskId,
  cancel_requested AS cancelRequested, created_at AS createdAt, started_at AS startedAt, completed_at AS completedAt,
  updated_at AS updatedAt
FROM local_generation_tasks`

const IS_ACCESSIBLE = `workspace_id IN ${ACCESSIBLE_WORKSPACES}`
const IS_OF_RUN = `CASE WHEN json_valid(input_json) THEN json_extract(input_json, '$.runId') = @runId END`

/**
 * A picture or video whose result its service may still have. The interface recovers its own tasks, but for a World's picture wait more
 * than the canvas that has ordered it, which may never be opened again. What earlier versions gave up at the user's own provider is long
 * gone there, and only a receipt knows whether that keeps pictures.
 * The plus keeps SQLite from finding the rows by their kind, which would read the input of every generation there ever was.
 */
const IS_COLLECTABLE = `(+kind IN ('image', 'video') AND cancel_requested = 0 AND provider_task_id IS NOT NULL AND CASE WHEN json_valid(input_json)
  THEN (json_extract(input_json, '$.surface') IS NOT 'desktop_ui' OR json_extract(input_json, '$.generationSource.worldAssetTarget') IS NOT NULL)
  AND CASE json_extract(input_json, '$.generationMode')
    WHEN 'cloud' THEN provider_task_id GLOB 'gentask_*' WHEN 'local_byok' THEN error IS NOT @legacy AND (kind = 'video' OR provider_task_id GLOB 'media-*') END
  END)`

/** The length is known without reading the text, which keeps the start quick. */
const LARGE_PROMPT_INPUT_BYTES = 10_000

const RECOVERY = {
  marker: CLOUD_TASK_RECOVERY_REQUIRED,
  markerCode: '[CLOUD_TASK_RECOVERY_REQUIRED]',
  legacy: LEGACY_DESKTOP_INTERRUPTED,
}
const HAS_RECOVERY_ERROR = '(error = @legacy OR instr(error, @markerCode) = 1)'
const MAY_BE_INTERRUPTED = `status IN ('queued', 'running', 'failed')`

export interface OperationTask {
  taskId: string
  inputHash: string
}

/** The durable receipts of all generations. A cancel request is honoured by the very statement that settles its task. */
export class GenerationTaskRepository {
  readonly #db: Database
  readonly #scope: WorkspaceScope

  constructor(db: Database, accessibleWorkspaceIds: AccessibleWorkspaceIds) {
    this.#db = db
    this.#scope = new WorkspaceScope(accessibleWorkspaceIds)
  }

  create(id: string, kind: GenerationTaskKind, input: JsonRecord, ownership: GenerationOwnership): LocalGenerationTask {
    const { workspaceId, actorType, actorId, billingOwnerId } = ownership
    return this.#db.transaction(() => {
      this.#db
        .prepare(
          `INSERT INTO local_generation_tasks
            (id, workspace_id, actor_type, actor_id, billing_owner_id, kind, status, input_json, created_at, updated_at)
          VALUES (@id, @workspaceId, @actorType, @actorId, @billingOwnerId, @kind, 'queued', @input, @time, @time)`,
        )
        .run({ id, kind, workspaceId, actorType, actorId, billingOwnerId, input: JSON.stringify(input), time: timestamp() })
      // Fails, and takes the row back, when the workspace isn't accessible.
      return this.require(id)
    })()
  }

  get(id: string): LocalGenerationTask | null {
    return this.#find('id = @id', { id })
  }

  require(id: string): LocalGenerationTask {
    const task = this.get(id)
    if (!task) throw new Error(`Generation task ${id} was not found.`)
    return task
  }

  getByProviderTaskId(providerTaskId: string): LocalGenerationTask | null {
    return this.#find('provider_task_id = @providerTaskId', { providerTaskId })
  }

  getCompletedByRunId(kind: GenerationTaskKind, runId: string): LocalGenerationTask | null {
    return this.#find(`kind = @kind AND status = 'completed' AND ${IS_OF_RUN}`, { kind, runId })
  }

  getUnsentByRunId(runId: string): LocalGenerationTask | null {
    return this.#find(`status = 'failed' AND started_at IS NULL AND provider_task_id IS NULL AND ${IS_OF_RUN}`, { runId })
  }

  /** One that a provider has heard of, or is about to. */
  getSentByRunId(runId: string): LocalGenerationTask | null {
    return this.#find(`(status != 'failed' OR started_at IS NOT NULL OR provider_task_id IS NOT NULL) AND ${IS_OF_RUN}`, { runId })
  }

  /** An order that had gone out when the program ended, and whose result nobody can fetch. */
  getLostByRunId(runId: string): LocalGenerationTask | null {
    return this.#find(`status = 'failed' AND error = @interrupted AND ${IS_OF_RUN}`, { runId, interrupted: DESKTOP_GENERATION_INTERRUPTED })
  }

  getSubmittedByRunId(runId: string): LocalGenerationTask | null {
    return this.#find(`provider_task_id IS NOT NULL AND cancel_requested = 0 AND ${IS_OF_RUN}`, { runId })
  }

  /** The one that made the picture. Later ones may name it as what they were made from. */
  getByPicture(blobHash: string): LocalGenerationTask | null {
    return this.#list(`kind = 'image' AND instr(result_json, @blobHash) > 0 ORDER BY created_at, rowid LIMIT 1`, { blobHash })[0] ?? null
  }

  list({ status, kind, limit = 50 }: GenerationTaskFilter = {}): LocalGenerationTask[] {
    const newestFirst = 'ORDER BY created_at DESC, rowid DESC'
    const conditions = [IS_ACCESSIBLE, ...(status ? ['status = @status'] : []), ...(kind ? ['kind = @kind'] : [])]
    // Sorting the whole rows would read the inputs of every generation there ever was.
    return this.#list(
      `rowid IN (SELECT rowid FROM local_generation_tasks WHERE ${conditions.join(' AND ')} ${newestFirst} LIMIT CAST(@limit AS INTEGER))
      ${newestFirst}`,
      { status, kind, limit: clamp(limit, 1, 200) },
    )
  }

  /** With `isSent` false the work has only begun, such as with uploads, and is told again once the order itself goes out. */
  markRunning(id: string, isSent = true): LocalGenerationTask {
    const change = `status = 'running', started_at = iif(@isSent, coalesce(started_at, @time), started_at)`
    return this.#update(id, change, { isSent: Number(isSent) }, `status IN ('queued', 'running')`)
  }

  setProviderTaskId(id: string, providerTaskId: string): LocalGenerationTask {
    return this.#update(id, 'provider_task_id = @providerTaskId', { providerTaskId })
  }

  fail(id: string, error: string): LocalGenerationTask {
    return this.#update(
      id,
      `status = iif(cancel_requested, 'canceled', 'failed'), error = iif(cancel_requested, NULL, @error), completed_at = @time`,
      { error },
    )
  }

  /** A queued task ends at once, a running one when its work does. */
  requestCancel(id: string): LocalGenerationTask {
    return this.#update(
      id,
      `cancel_requested = 1, status = iif(status = 'queued', 'canceled', status),
        completed_at = iif(status = 'queued', @time, completed_at)`,
      {},
      `status IN ('queued', 'running')`,
    )
  }

  /** For a cancelled task whose work hasn't ended yet, or has left a result. */
  withdrawCancel(id: string): LocalGenerationTask {
    return this.#update(
      id,
      `cancel_requested = 0, completed_at = iif(result_json IS NULL, NULL, completed_at),
        status = CASE WHEN result_json IS NOT NULL THEN 'completed' WHEN status = 'canceled' THEN 'queued' ELSE status END`,
      {},
      `cancel_requested = 1 AND status IN ('running', 'canceled')`,
    )
  }

  /**
   * Settles work that the main process finished, whatever account is active by now: the ownership recorded when the task
   * was created decides. Returns the task's final status. A prompt is paid for and small, and kept for whoever asks for it again.
   */
  settleForExecution(id: string, ownership: GenerationOwnership, outcome: GenerationOutcome): GenerationTaskStatus {
    const succeeded = 'result' in outcome
    const status = this.#db
      .prepare<[object], GenerationTaskStatus>(
        `UPDATE local_generation_tasks SET status = iif(cancel_requested, 'canceled', @status),
          result_json = iif(cancel_requested AND kind <> 'prompt', NULL, @result), error = iif(cancel_requested, NULL, @error),
          completed_at = @time, updated_at = @time
        WHERE id = @id AND workspace_id = @workspaceId AND actor_id IS @actorId
        RETURNING status`,
      )
      .pluck()
      .get({
        id,
        workspaceId: ownership.workspaceId,
        actorId: ownership.actorId,
        status: succeeded ? 'completed' : 'failed',
        result: succeeded ? JSON.stringify(outcome.result) : null,
        error: succeeded ? null : outcome.error,
        time: timestamp(),
      })
    if (!status) throw new Error('Generation execution receipt does not match its task.')
    return status
  }

  /**
   * For the start of the program, before any new task: what the previous process left unfinished either waits for the
   * result that its service may already have, or has failed. Covers every workspace.
   */
  recoverInterruptedTasks(): void {
    const parameters = { ...RECOVERY, time: timestamp(), interrupted: DESKTOP_GENERATION_INTERRUPTED, unsent: GENERATION_NOT_SENT }
    this.#db.transaction(() => {
      this.#db
        .prepare(
          `UPDATE local_generation_tasks SET status = 'queued', error = @marker, completed_at = NULL, updated_at = @time
          WHERE ${MAY_BE_INTERRUPTED} AND (status = 'running' OR (status = 'queued' AND error IS NOT @marker)
            OR (status = 'failed' AND error = @legacy)) AND ${IS_COLLECTABLE}`,
        )
        .run(parameters)
      this.#failPrompts(parameters.time)
      this.#db
        .prepare(
          `UPDATE local_generation_tasks SET status = 'failed', completed_at = @time, updated_at = @time,
            error = iif(started_at IS NULL AND provider_task_id IS NULL, @unsent, @interrupted)
          WHERE status IN ('queued', 'running') AND ${IS_COLLECTABLE} IS NOT TRUE`,
        )
        .run(parameters)
      // Prompts used to keep a copy of their whole script, from which nothing is resumed.
      this.#db
        .prepare(
          `UPDATE local_generation_tasks SET input_json = json_set(input_json, '$.sourceScript', NULL, '$.sourceText', NULL)
          WHERE kind = 'prompt' AND octet_length(input_json) > ${LARGE_PROMPT_INPUT_BYTES} AND CASE WHEN json_valid(input_json) THEN
            coalesce(json_extract(input_json, '$.sourceScript'), json_extract(input_json, '$.sourceText')) IS NOT NULL END`,
        )
        .run()
    })()
  }

  #failPrompts(time: string): void {
    const isOpen = `kind = 'prompt' AND status IN ('queued', 'running')`
    const open = this.#db
      .prepare<[], Pick<LocalGenerationTask, 'id' | 'status' | 'billingOwnerId'>>(
        `SELECT id, status, billing_owner_id AS billingOwnerId FROM local_generation_tasks WHERE ${isOpen}`,
      )
      .all()
    const fail = this.#db.prepare(
      `UPDATE local_generation_tasks SET status = 'failed', error = @error, completed_at = @time, updated_at = @time WHERE id = @id`,
    )
    for (const task of open) fail.run({ id: task.id, error: interruptionOfPrompt(task), time })
  }

  /** The accessible tasks whose result their service may still have, oldest first. */
  listInterruptedTasks(): LocalGenerationTask[] {
    return this.#list(
      `${MAY_BE_INTERRUPTED} AND ${HAS_RECOVERY_ERROR} AND ${IS_COLLECTABLE}
      ORDER BY created_at, rowid LIMIT 200`,
      RECOVERY,
    )
  }

  /** The accessible ones that have no outcome yet, with those whose result is still to be fetched. */
  listOpenTasks(): LocalGenerationTask[] {
    const isInterrupted = `status = 'failed' AND ${HAS_RECOVERY_ERROR} AND ${IS_COLLECTABLE}`
    return this.#list(`(status IN ('queued', 'running') OR (${isInterrupted})) ORDER BY created_at, rowid`, RECOVERY)
  }

  /** A task that can't be recovered comes back unchanged. */
  queueRecovery(id: string): LocalGenerationTask {
    return this.#update(
      id,
      `status = 'queued', error = @marker, completed_at = NULL`,
      RECOVERY,
      `${MAY_BE_INTERRUPTED} AND cancel_requested = 0 AND ${HAS_RECOVERY_ERROR}`,
    )
  }

  /** Notes that the task is a step of an agent's operation, in place of any earlier one. */
  addOperationTask(step: OperationTask & { ownerKey: string; operationId: string; ordinal: number }): void {
    this.#db
      .prepare(
        `INSERT OR REPLACE INTO local_generation_operation_tasks (owner_key, operation_id, ordinal, input_hash, task_id)
        VALUES (@ownerKey, @operationId, @ordinal, @inputHash, @taskId)`,
      )
      .run(step)
  }

  /** In their order; all of them when no ordinal is given. */
  listOperationTasks(ownerKey: string, operationId: string, ordinal: number | null): OperationTask[] {
    return this.#db
      .prepare<[object], OperationTask>(
        `SELECT task_id AS taskId, input_hash AS inputHash FROM local_generation_operation_tasks
        WHERE owner_key = @ownerKey AND operation_id = @operationId AND (@ordinal IS NULL OR ordinal = @ordinal)
        ORDER BY ordinal`,
      )
      .all({ ownerKey, operationId, ordinal })
  }

  #update(id: string, change: string, parameters: Record<string, unknown>, condition = 'TRUE'): LocalGenerationTask {
    this.require(id)
    this.#db
      .prepare(`UPDATE local_generation_tasks SET ${change}, updated_at = @time WHERE id = @id AND ${condition}`)
      .run({ ...parameters, id, time: timestamp() })
    return this.require(id)
  }

  #find(condition: string, parameters: Record<string, unknown>): LocalGenerationTask | null {
    return this.#list(`${condition} ORDER BY updated_at DESC, rowid DESC LIMIT 1`, parameters)[0] ?? null
  }

  #list(condition: string, parameters: Record<string, unknown>): LocalGenerationTask[] {
    const statement = this.#db.prepare<unknown[], TaskRow>(`${TASKS} WHERE ${IS_ACCESSIBLE} AND ${condition}`)
    return this.#scope.all(statement, parameters).map(toTask)
  }
}

function toTask(row: TaskRow): LocalGenerationTask {
  return {
    ...row,
    input: readJsonObject(row.input),
    result: parseJsonObject(row.result),
    cancelRequested: row.cancelRequested === 1,
  }
}
