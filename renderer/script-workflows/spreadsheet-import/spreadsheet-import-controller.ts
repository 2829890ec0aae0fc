import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { failureMessage } from '#schema/generation/technical-message'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import { type GeneratedScript, isGeneratedScript } from '#schema/production/generated-script'
import type { ScriptShotGroupingCapabilities } from '#schema/scripts/grouping/shot-grouping-capabilities'
import {
  createScriptSpreadsheetJob,
  SCRIPT_SPREADSHEET_IMPORT_GONE,
  SCRIPT_SPREADSHEET_SOURCE_CHANGED,
  type ScriptSpreadsheetImportRunInput,
  type SpreadsheetImportJob,
  type SpreadsheetImportSelection,
} from '#schema/scripts/spreadsheets/spreadsheet-import-job'
import { NO_SPREADSHEET_IMPORT } from '#interface-rules/script-generation/run-state'
import { mergeScriptSpreadsheetAssetAudit } from '#schema/scripts/spreadsheets/import-asset-audit'
import { localizeUserError } from '../../foundation/errors'
import type { Translate } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'

export interface SpreadsheetImportCapabilities {
  /** Settles when the job has ended. */
  runScriptSpreadsheetImport: (input: ScriptSpreadsheetImportRunInput) => Promise<unknown>
}

export interface SpreadsheetImportSurroundings {
  projectId: string
  /** What the bridge offers; nothing in a plain browser. */
  capabilities: SpreadsheetImportCapabilities | undefined
  /** The canvas's nodes as last shown. */
  windows: readonly CanvasWindow[]
  /** A node's data as it is now. */
  getData: (nodeId: string) => JsonRecord | undefined
  /** Writes a script node's script and merges the patch into its data, without an undo step. */
  updateScript: (nodeId: string, script: GeneratedScript, patch: JsonRecord) => void
  /** Saves pending changes of the canvas at once; fails when that isn't possible. */
  flushPersistence: () => Promise<void>
  /** Nothing else asks for the user's attention. */
  canPresent: boolean
  /** Shows a finished import. */
  onComplete: (nodeId: string) => void
  t: Translate
}

/** Long enough to decide. */
const OFFER_MS = 10_000
const RESTART_REQUIRED = 'SPREADSHEET_IMPORT_RESTART_REQUIRED'
const REQUEST_NAMES = ['capability:run-script-spreadsheet-import', 'capabilities.runScriptSpreadsheetImport']

/** Starts, joins and retries the import jobs of one open canvas, and presents each that has finished once. */
export class SpreadsheetImportController {
  readonly #read: () => SpreadsheetImportSurroundings
  /** Those on the canvas whose run was asked for. */
  readonly #requestedJobs = new Set<string>()
  readonly #presentedJobs = new Set<string>()

  constructor(readSurroundings: () => SpreadsheetImportSurroundings) {
    this.#read = readSurroundings
  }

  async start(
    nodeId: string,
    script: GeneratedScript,
    selection: SpreadsheetImportSelection,
    capabilities: ScriptShotGroupingCapabilities,
    phase?: SpreadsheetImportJob['phase'],
  ): Promise<void> {
    const { projectId, capabilities: bridge, updateScript, flushPersistence, t } = this.#read()
    if (!bridge) throw new Error(t('canvas.prompt.errors.capabilityUnavailable'))
    if (this.#readJob(nodeId)?.status === 'processing') return
    const job = createScriptSpreadsheetJob(script, selection, capabilities, phase)
    this.#requestedJobs.add(job.id)
    updateScript(nodeId, script, {
      status: 'succeeded',
      error: undefined,
      spreadsheetImportJob: job,
      shotGroupingStatus: 'idle',
      spreadsheetAssetAuditStatus: 'idle',
      assetPreparationStatus: 'idle',
      promptCompositionStatus: 'idle',
    })
    try {
      await flushPersistence()
    } catch (error) {
      this.#changeJob(nodeId, job.id, { status: 'failed' })
      throw error
    }
    void this.#run({ projectId, windowId: nodeId, runId: job.id })
  }

  /** Tells the user about every failure itself. */
  async retry(nodeId: string): Promise<void> {
    const { projectId, flushPersistence } = this.#read()
    const job = this.#readJob(nodeId)
    if (job?.status !== 'failed') return
    // The job will be seen running again, which is no reason to ask for it a second time.
    this.#requestedJobs.add(job.id)
    try {
      await flushPersistence()
    } catch (error) {
      this.#showFailure(error)
      return
    }
    await this.#run({ projectId, windowId: nodeId, runId: job.id, retry: true })
  }

  /** Gives up a job whose script was edited since, but not the assets that were found and paid for. */
  drop(nodeId: string, jobId: string): void {
    const { getData, updateScript } = this.#read()
    const { script, spreadsheetAssetAuditStatus } = toRecord(getData(nodeId))
    const job = this.#readJob(nodeId)
    if (job?.id !== jobId || job.status !== 'failed' || !isGeneratedScript(script)) return
    const found = job.audit.status === 'succeeded' ? job.audit.result?.script : undefined
    const isFound = spreadsheetAssetAuditStatus !== 'succeeded' && isGeneratedScript(found)
    updateScript(nodeId, isFound ? mergeScriptSpreadsheetAssetAudit(script, found) : script, {
      ...NO_SPREADSHEET_IMPORT,
      // One that never took place is offered again like one that failed.
      spreadsheetAssetAuditStatus: isFound || spreadsheetAssetAuditStatus === 'succeeded' ? 'succeeded' : 'failed',
    })
  }

  /** Looks for jobs to go on with or to present; to be called whenever the canvas has changed. */
  watch(): void {
    const { projectId, windows, canPresent, onComplete } = this.#read()
    this.#forgetDeletedJobs()
    for (const { id: nodeId, type } of windows) {
      const job = type === 'script' ? this.#readJob(nodeId) : undefined
      if (job?.status === 'processing' && !this.#requestedJobs.has(job.id)) {
        this.#requestedJobs.add(job.id)
        void this.#run({ projectId, windowId: nodeId, runId: job.id, resume: true })
      }
      const isFinished = job?.status === 'succeeded' && job.continuation === 'pending' && !this.#presentedJobs.has(job.id)
      if (isFinished && canPresent && this.#changeJob(nodeId, job.id, { continuation: 'presented' })) {
        this.#presentedJobs.add(job.id)
        onComplete(nodeId)
        return
      }
    }
  }

  /** The run of a deleted node ends without it. One that comes back is asked for again, and the main process has kept the answers. */
  #forgetDeletedJobs(): void {
    if (this.#requestedJobs.size === 0) return
    const present = new Set(this.#read().windows.map(({ id, type }) => (type === 'script' ? this.#readJob(id)?.id : undefined)))
    for (const id of this.#requestedJobs) if (!present.has(id)) this.#requestedJobs.delete(id)
  }

  async #run(input: ScriptSpreadsheetImportRunInput, isReturnSaved = false): Promise<void> {
    const { capabilities, flushPersistence } = this.#read()
    try {
      if (!capabilities) throw new Error(RESTART_REQUIRED)
      await capabilities.runScriptSpreadsheetImport(input)
    } catch (error) {
      if (isRestartRequired(error)) return this.#askForRestart(input, error)
      const isGone = failureMessage(error).includes(SCRIPT_SPREADSHEET_IMPORT_GONE)
      // Nobody waits for the import of a node that was deleted.
      if (isGone && this.#readJob(input.windowId)?.id !== input.runId) return undefined
      if (!isGone || isReturnSaved) return this.#showFailure(error, input)
      // The deletion was undone a moment ago, and the store doesn't know it yet.
      await flushPersistence().catch((failure: unknown) => console.warn('The node that is back could not be saved.', failure))
      await this.#run(input, true)
    }
  }

  async #askForRestart({ windowId, runId }: ScriptSpreadsheetImportRunInput, error: unknown): Promise<void> {
    const { flushPersistence, t } = this.#read()
    if (this.#readJob(windowId)?.status !== 'succeeded' && this.#changeJob(windowId, runId, { status: 'failed', restartRequired: true })) {
      // The canvas tells itself that it can't be saved, and tries again.
      await flushPersistence().catch((failure: unknown) => console.warn('The stopped import could not be saved.', failure))
    }
    appToast.errorFrom(error, t('canvas.scriptDialog.spreadsheet.background.restartRequired'))
  }

  #showFailure(error: unknown, run?: ScriptSpreadsheetImportRunInput): void {
    const { t } = this.#read()
    if (!run || !failureMessage(error).includes(SCRIPT_SPREADSHEET_SOURCE_CHANGED)) {
      appToast.errorFrom(error, localizeUserError(error, t, 'common.errors.requestFailed'))
      return
    }
    const label = t('canvas.scriptDialog.spreadsheet.background.drop')
    appToast.errorFrom(error, t('canvas.scriptDialog.spreadsheet.background.sourceChanged'), {
      duration: OFFER_MS,
      action: { label, onClick: () => this.drop(run.windowId, run.runId) },
    })
  }

  #readJob(nodeId: string): SpreadsheetImportJob | undefined {
    const job = toRecord(this.#read().getData(nodeId)?.spreadsheetImportJob)
    return typeof job.id === 'string' ? (job as unknown as SpreadsheetImportJob) : undefined
  }

  /** False when the node has lost its script or has another job by now. */
  #changeJob(nodeId: string, jobId: string, patch: Partial<SpreadsheetImportJob>): boolean {
    const { getData, updateScript } = this.#read()
    const script = getData(nodeId)?.script
    const job = this.#readJob(nodeId)
    if (job?.id !== jobId || !isGeneratedScript(script)) return false
    updateScript(nodeId, script, { spreadsheetImportJob: { ...job, ...patch } })
    return true
  }
}

function isRestartRequired(error: unknown): boolean {
  const message = failureMessage(error)
  if (message.includes(RESTART_REQUIRED)) return true
  return message.includes('No handler registered') && REQUEST_NAMES.some((name) => message.includes(name))
}
