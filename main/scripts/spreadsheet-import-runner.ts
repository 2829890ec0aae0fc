import { createHash } from 'node:crypto'
import { failureMessage } from '#schema/generation/technical-message'
import { isRecord, type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import { isGeneratedScript, type GeneratedScript } from '#schema/production/generated-script'
import { createScriptSpreadsheetAssetAuditRequest, mergeScriptSpreadsheetAssetAudit } from '#schema/scripts/spreadsheets/import-asset-audit'
import {
  createScriptSpreadsheetDurationPlanningRequest,
  mergeScriptSpreadsheetDurationPlan,
  requiresScriptSpreadsheetDurationPlanning,
} from '#schema/scripts/spreadsheets/import-duration-planning'
import { syncScriptShotAssetReferences } from '#schema/scripts/mentions/script-asset-mentions'
import {
  createScriptShotGroupingRequest,
  fitScriptShotGroupingPlanToDuration,
  materializeScriptShotGrouping,
} from '#schema/scripts/grouping/shot-grouping'
import { readScriptShotGroupingPlan } from '#schema/scripts/grouping/shot-grouping-plan'
import { evaluateScriptSpreadsheetCompression } from '#schema/scripts/spreadsheets/spreadsheet-import'
import {
  createSpreadsheetImportRunId,
  SCRIPT_SPREADSHEET_IMPORT_GONE,
  SCRIPT_SPREADSHEET_SOURCE_CHANGED,
  type ScriptSpreadsheetImportRunInput,
  SPREADSHEET_IMPORT_STEPS,
  type SpreadsheetImportJob,
  type SpreadsheetImportStepName,
} from '#schema/scripts/spreadsheets/spreadsheet-import-job'

interface ImportStore {
  getCanvasDocument(projectId: string): JsonRecord | null
  saveCanvasDocument(projectId: string, document: JsonRecord): unknown
  listProjects(): readonly { id: string; workspaceId: string }[]
}

/** Asks a text model. Cloud calls tell their task as they go. */
type Generate = (request: JsonRecord, onProgress: (event: { taskId?: string }) => void) => Promise<object>

interface StoredJob {
  document: JsonRecord
  windows: readonly unknown[]
  node: JsonRecord
  data: JsonRecord
  job: SpreadsheetImportJob
}

/**
 * Carries out the import jobs of script nodes. Every change of a job is saved in the canvas document at once, so that it
 * goes on after a restart and no question is asked again that a model has answered.
 */
export class ScriptSpreadsheetImportRunner {
  readonly #store: ImportStore
  readonly #generate: Generate
  readonly #running = new Map<string, Promise<void>>()
  /** By run id. A node that comes back from a deletion knows nothing of what was answered since. */
  readonly #answers = new Map<string, JsonRecord>()

  constructor(store: ImportStore, generate: Generate) {
    this.#store = store
    this.#generate = generate
  }

  /** Settles when the job has ended; a second request for a running job joins it. */
  async run(input: ScriptSpreadsheetImportRunInput): Promise<void> {
    this.#read(input)
    const key = [input.projectId, input.windowId, input.runId].join(':')
    const running = this.#running.get(key) ?? this.#execute(input).finally(() => this.#running.delete(key))
    this.#running.set(key, running)
    await running
  }

  async #execute(input: ScriptSpreadsheetImportRunInput): Promise<void> {
    const stored = this.#read(input)
    const job = structuredClone(stored.job)
    if (job.status === 'succeeded' || (job.status === 'failed' && !input.retry)) return
    // Before its first change a new job finds the imported script in the node; a failed one may find what the user made of it.
    job.appliedScriptHash ??= syncedScriptHash(input.retry ? job.sourceScript : stored.data.script)
    if (input.retry) {
      assertOwnScript(stored.data.script, job)
      for (const name of SPREADSHEET_IMPORT_STEPS) {
        if (job[name].status === 'failed') job[name] = { runId: createSpreadsheetImportRunId(job.id, name, true), status: 'pending' }
      }
    }
    job.status = 'processing'
    job.restartRequired = false
    this.#write(input, job, { error: undefined })
    try {
      await this.#settleDurations(input, job)
      await this.#analyse(input, job)
    } catch (error) {
      job.status = 'failed'
      this.#write(input, job, { status: 'succeeded', error: failureMessage(error) })
      // The user has to learn why the result is missing.
      if (failureMessage(error) === SCRIPT_SPREADSHEET_SOURCE_CHANGED) throw error
    }
  }

  async #settleDurations(input: ScriptSpreadsheetImportRunInput, job: SpreadsheetImportJob): Promise<void> {
    const { maxDurationSeconds } = job.capabilities
    if (job.phase === 'duration' && requiresScriptSpreadsheetDurationPlanning(job.sourceScript)) {
      const request = createScriptSpreadsheetDurationPlanningRequest({
        script: job.sourceScript,
        locale: job.selection.locale ?? 'zh',
        generationDurationCapSeconds: maxDurationSeconds,
      })
      const answer = await this.#step(input, job, 'duration', request)
      const planned = applyAnswer(job, 'duration', 'Spreadsheet duration planning did not preserve the source shots.', () =>
        mergeScriptSpreadsheetDurationPlan(job.sourceScript, readScript(answer), maxDurationSeconds),
      )
      if (!planned) throw new Error(job.duration.error)
      job.sourceScript = planned
    } else {
      job.duration.status = 'succeeded'
    }
    job.phase = 'analysis'
    this.#apply(input, job, job.sourceScript)
  }

  /** Either answer counts without the other. */
  async #analyse(input: ScriptSpreadsheetImportRunInput, job: SpreadsheetImportJob): Promise<void> {
    const { sourceScript, capabilities } = job
    const locale = job.selection.locale ?? 'zh'
    const [grouping, audit] = await Promise.allSettled([
      this.#step(input, job, 'grouping', createScriptShotGroupingRequest({ script: sourceScript, locale, capabilities })),
      this.#step(input, job, 'audit', createScriptSpreadsheetAssetAuditRequest(sourceScript, locale)),
    ])
    // A step that hasn't failed was held up by a refused save. Its answer, if it has one, waits in the job for the retry.
    if (grouping.status === 'rejected' && job.grouping.status !== 'failed') throw grouping.reason
    if (audit.status === 'rejected' && job.audit.status !== 'failed') throw audit.reason
    let script = sourceScript
    if (grouping.status === 'fulfilled') {
      const grouped = applyAnswer(job, 'grouping', 'Spreadsheet grouping did not preserve all source shots.', () => {
        const plan = readScriptShotGroupingPlan(grouping.value.shotGroupingPlan)
        const fitted = fitScriptShotGroupingPlanToDuration(sourceScript, plan, capabilities)
        const candidate = fitted && materializeScriptShotGrouping(sourceScript, fitted, capabilities)
        return candidate && evaluateScriptSpreadsheetCompression(sourceScript, candidate) && candidate
      })
      script = grouped ?? script
    }
    if (audit.status === 'fulfilled') {
      const current = script
      const audited = applyAnswer(job, 'audit', 'Spreadsheet asset audit returned no usable script.', () =>
        mergeScriptSpreadsheetAssetAudit(current, readScript(audit.value)),
      )
      script = audited ?? script
    }
    job.status = job.grouping.status === 'succeeded' && job.audit.status === 'succeeded' ? 'succeeded' : 'failed'
    this.#apply(input, job, script, {
      status: 'succeeded',
      scriptOpenedAt: undefined,
      shotGroupingStatus: job.grouping.status,
      shotGroupingError: job.grouping.error,
      spreadsheetAssetAuditStatus: job.audit.status,
      spreadsheetAssetAuditError: job.audit.error,
      assetPreparationStatus: 'idle',
      promptCompositionStatus: 'idle',
    })
  }

  /** Asks the step's question unless its answer is there. */
  async #step(
    input: ScriptSpreadsheetImportRunInput,
    job: SpreadsheetImportJob,
    name: SpreadsheetImportStepName,
    request: object,
  ): Promise<JsonRecord> {
    const step = job[name]
    if (step.status === 'failed') throw new Error(step.error ?? 'Spreadsheet analysis failed.')
    const answer = step.result ?? this.#answers.get(step.runId)
    if (answer) {
      Object.assign(step, { status: 'succeeded', result: answer })
      return answer
    }
    const fail = (error: unknown) => {
      Object.assign(step, { status: 'failed', error: failureMessage(error) })
      this.#note(input, job)
      return error
    }
    // The program ended while it waited. Only the cloud goes on with what it was asked.
    const cloudTaskId = step.status === 'processing' && job.selection.generationMode === 'cloud' ? step.taskId : undefined
    if (step.status === 'processing' && !cloudTaskId) {
      throw fail(new Error('Spreadsheet analysis was interrupted and cannot be resumed. Retry the failed step.'))
    }
    const project = this.#store.listProjects().find(({ id }) => id === input.projectId)
    if (!project) throw new Error('Spreadsheet import project was removed.')

    this.#write(input, { ...job, [name]: { ...step, status: 'processing' } })
    step.status = 'processing'
    const context = { workspaceId: project.workspaceId, windowId: input.windowId, runId: step.runId, ...(cloudTaskId && { cloudTaskId }) }
    try {
      const result = await this.#generate({ ...request, ...job.selection, ...context }, ({ taskId }) => {
        // Late news of a step that has ended would overwrite what a retry has saved since.
        if (!taskId || taskId === step.taskId || step.status !== 'processing') return
        step.taskId = taskId
        this.#note(input, job)
      })
      step.result = { ...result }
      this.#answers.set(step.runId, step.result)
    } catch (error) {
      throw fail(error)
    }
    step.status = 'succeeded'
    this.#note(input, job)
    return step.result
  }

  /** Saves how far the job is. While its node is deleted there is nowhere to save it, but the node may be back for the next step. */
  #note(input: ScriptSpreadsheetImportRunInput, job: SpreadsheetImportJob): void {
    try {
      this.#write(input, job)
    } catch (error) {
      if (failureMessage(error) !== SCRIPT_SPREADSHEET_IMPORT_GONE) throw error
    }
  }

  /** Puts the script into the node, unless somebody else has changed the one that is there. */
  #apply(input: ScriptSpreadsheetImportRunInput, job: SpreadsheetImportJob, script: GeneratedScript, patch: JsonRecord = {}): void {
    assertOwnScript(this.#read(input).data.script, job)
    const synced = syncScriptShotAssetReferences(script).script
    const appliedScriptHash = scriptHash(synced)
    this.#write(input, { ...job, appliedScriptHash }, { ...patch, script: synced })
    job.appliedScriptHash = appliedScriptHash
  }

  #read({ projectId, windowId, runId }: ScriptSpreadsheetImportRunInput): StoredJob {
    const document = this.#store.getCanvasDocument(projectId)
    const windows = toList(document?.windows)
    const node = windows.filter(isRecord).find(({ id, type }) => id === windowId && type === 'script')
    const data = toRecord(node?.data)
    const job = toRecord(data.spreadsheetImportJob)
    if (!document || !node || job.id !== runId) throw new Error(SCRIPT_SPREADSHEET_IMPORT_GONE)
    return { document, windows, node, data, job: job as unknown as SpreadsheetImportJob }
  }

  /** Nobody else in this process can write between the reading and the saving. */
  #write(input: ScriptSpreadsheetImportRunInput, job: SpreadsheetImportJob, patch: JsonRecord = {}): void {
    const { document, windows, node, data, job: stored } = this.#read(input)
    const updatedAt = laterThan(document.updatedAt, node.updatedAt)
    const spreadsheetImportJob = { ...job, continuation: stored.continuation }
    const saved = { ...node, updatedAt, data: { ...data, ...patch, spreadsheetImportJob } }
    const nextWindows = windows.map((candidate) => (candidate === node ? saved : candidate))
    this.#store.saveCanvasDocument(input.projectId, { ...document, updatedAt, windows: nextWindows })
  }
}

/** An answer that can't be used fails its step, so that a retry asks again. */
function applyAnswer<Result>(
  job: SpreadsheetImportJob,
  name: SpreadsheetImportStepName,
  error: string,
  apply: () => Result | undefined,
): Result | undefined {
  try {
    const result = apply()
    if (result !== undefined) return result
  } catch (cause) {
    console.warn(`[TovanStudio][spreadsheet-import] the answer of the ${name} step could not be applied`, cause)
  }
  Object.assign(job[name], { status: 'failed', error })
  return undefined
}

function readScript(answer: JsonRecord): GeneratedScript {
  if (!isGeneratedScript(answer.script)) throw new Error('The answer holds no script.')
  return answer.script
}

function assertOwnScript(script: unknown, job: SpreadsheetImportJob): void {
  // The interface synchronises every script that it opens, which is no change by the user.
  const isOwn = [scriptHash(script), syncedScriptHash(script)].includes(job.appliedScriptHash ?? '')
  if (!isOwn) throw new Error(SCRIPT_SPREADSHEET_SOURCE_CHANGED)
}

function syncedScriptHash(script: unknown): string {
  return scriptHash(isGeneratedScript(script) ? syncScriptShotAssetReferences(script).script : script)
}

function scriptHash(script: unknown): string {
  return createHash('sha256')
    .update(JSON.stringify(script) ?? '')
    .digest('hex')
}

function laterThan(...times: unknown[]): string {
  const stored = times.map((time) => Date.parse(toText(time)) + 1).filter(Number.isFinite)
  return new Date(Math.max(Date.now(), ...stored)).toISOString()
}
