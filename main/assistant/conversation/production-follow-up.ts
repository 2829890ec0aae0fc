import { readString } from '#schema/record-reading'
import type { AssistantRun } from '#schema/records/assistant-conversation'
import type { LocalGenerationTask } from '#schema/records/generation-task'
import type { LocalStore } from '../../store'
import { runDeadline, type StudioHarness } from '../harness/studio-harness'
import { operationReferences } from '../tools/tool-results'

/** The provider has said that the generation failed. After any other failure it may still be running, and be paid for. */
const PROVIDER_FAILURE = /\b(?:KIE_PROVIDER_TASK_FAILED|VIDEO_GENERATION_FAILED|PROVIDER_TASK_FAILED)\b/

/** Waits for the request's generations, and has the model try failed shots again as often as the goal allows. */
export async function followProduction(
  store: LocalStore,
  harness: StudioHarness,
  signal: AbortSignal,
  send: (prompt: string) => Promise<void>,
) {
  const run = harness.run()
  const maxPasses = run.goal?.mode === 'repair' ? run.goal.maxRepairPasses : 0
  for (;;) {
    await waitForProduction(store, harness, signal)
    const shotIds = run.status === 'completed' || run.repairPasses >= maxPasses ? [] : repairableShots(store, run)
    if (shotIds.length === 0) return
    Object.assign(run, { repairShotIds: shotIds, repairSubmittedShotIds: [], repairPasses: run.repairPasses + 1, status: 'working' })
    harness.journal.append('production.repair_authorized', { requestId: run.requestId, pass: run.repairPasses, shotIds })
    harness.checkpointContext()
    await send(repairPrompt(run, shotIds, maxPasses))
  }
}

/** Asks no model and no provider: it listens to the store. */
async function waitForProduction(store: LocalStore, harness: StudioHarness, signal: AbortSignal): Promise<void> {
  const run = harness.run()
  harness.collectOperations()
  run.status = 'waiting'
  harness.checkpointContext()
  for (;;) {
    signal.throwIfAborted()
    harness.assertRunning()
    const tasks = readTasks(store, run)
    if (!tasks.some((task) => task?.status === 'queued' || task?.status === 'running')) return judge(store, harness, tasks)
    await nextTaskChange(store, signal, runDeadline(run))
  }
}

function nextTaskChange(store: LocalStore, signal: AbortSignal, deadline: number): Promise<void> {
  return new Promise((resolve) => {
    const wake = () => {
      unsubscribe()
      clearTimeout(timer)
      signal.removeEventListener('abort', wake)
      resolve()
    }
    const unsubscribe = store.subscribe(({ scope }) => scope === 'generation_tasks' && wake())
    const timer = setTimeout(wake, deadline - Date.now() + 1)
    signal.addEventListener('abort', wake)
  })
}

function judge(store: LocalStore, harness: StudioHarness, tasks: (LocalGenerationTask | null)[]): void {
  const run = harness.run()
  const isSuperseded = (task: LocalGenerationTask | null, index: number) =>
    run.repairPasses > 0 &&
    task?.status === 'failed' &&
    shotOf(task) !== undefined &&
    tasks.slice(index + 1).some((later) => shotOf(later) === shotOf(task))
  const artifacts = tasks.filter((task, index) => !isSuperseded(task, index)).map((task) => storedResults(store, task))
  run.evidence = [...new Set(artifacts.flat())]
  run.status = artifacts.length > 0 && artifacts.every((hashes) => hashes.length > 0) ? 'completed' : 'needs_attention'
  const { requestId, evidence, status } = run
  harness.journal.append('production.observed', {
    requestId,
    tasks: tasks.map((task) => task && { id: task.id, status: task.status }),
    evidence,
    status,
  })
  harness.checkpointContext()
}

function storedResults(store: LocalStore, task: LocalGenerationTask | null): string[] {
  if (task?.status !== 'completed') return []
  return operationReferences(task.result)
    .flatMap(({ blobHash, resultBlobHash }) => [blobHash, resultBlobHash])
    .filter((hash): hash is string => typeof hash === 'string' && Boolean(store.blobs.getAssetFile(hash)))
}

function repairableShots(store: LocalStore, run: AssistantRun): string[] {
  const latestTasks = new Map(readTasks(store, run).map((task) => [shotOf(task), task]))
  return [...latestTasks].flatMap(([shotId, task]) => {
    const hasProviderFailed = task?.status === 'failed' && PROVIDER_FAILURE.test(task.error ?? '')
    return shotId && hasProviderFailed && run.repairInputs?.some((input) => input.shotId === shotId) ? shotId : []
  })
}

function repairPrompt({ repairPasses, repairInputs = [] }: AssistantRun, shotIds: string[], maxPasses: number): string {
  const inputs = repairInputs.filter(({ shotId }) => shotIds.includes(String(shotId)))
  return `Host-authorized bounded repair pass ${repairPasses}/${maxPasses}. Read get_studio_execution for terminal failures. Only submit_video_generation for these failed selected Shots is allowed: ${JSON.stringify(shotIds)}. Preserve every original submission field except prompt wording. Preserve dialogue verbatim in wording; do not replace World references, model, audio, duration or prior successful Takes. Original submission inputs: ${JSON.stringify(inputs)}. Submit at most once per Shot, then return for host task waiting. Do not claim creative quality verification.`
}

const readTasks = (store: LocalStore, { taskIds }: AssistantRun) => taskIds.map((id) => store.tasks.getGenerationTask(id))

const shotOf = (task: LocalGenerationTask | null) => readString(task?.input, 'shotId')
