import { indexWindows } from '#schema/canvas/canvas-index'
import { asNode, type ScriptData } from '#schema/canvas/node-data'
import type { ProgressListener } from '#schema/generation/progress'
import type { ScriptGenerationResult } from '#schema/generation/results'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import type { JsonRecord } from '#schema/record-reading'
import { SCRIPT_GENERATION_TIMEOUT_MS } from '#schema/scripts/shots/shot-plan'
import type { TextLanguage } from '#schema/text-language'
import { resolveScriptGenerationSelection } from '#schema/canvas/generation-selection'
import { createNovelAssetExtractionWorldContext } from '#schema/worlds/world-identity-context'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { perEditor } from '../../workbench/features/per-editor'

export type ScriptRunIdField = 'generationRunId' | 'shotGroupingRunId' | 'spreadsheetAssetAuditRunId'

/** The runs that this editor is waiting for. One that a node names and that isn't here was interrupted. */
export const liveScriptRuns = perEditor(() => new Set<string>())

export async function whileRunIsLive<Result>(editor: CanvasEditor, runId: string, work: () => Promise<Result>): Promise<Result> {
  liveScriptRuns(editor).add(runId)
  try {
    return await work()
  } finally {
    liveScriptRuns(editor).delete(runId)
  }
}

/** Paid answers that came after the user had left their project, by run id, for when it is opened again. */
const unclaimedAnswers = new Map<string | undefined, ScriptGenerationResult>()

export function findScriptNode(editor: CanvasEditor, windowId: string | undefined) {
  return asNode(windowId === undefined ? undefined : indexWindows(editor.documentRef.current.windows).get(windowId), 'script')
}

/** A run's hold on its node, which ends when the node is gone, names another run, or its project is left. */
export function guardScriptRun(editor: CanvasEditor, windowId: string, field: ScriptRunIdField, runId: string) {
  function read(): ScriptData | undefined {
    const data = editor.isOpen() ? findScriptNode(editor, windowId)?.data : undefined
    return data?.[field] === runId ? data : undefined
  }
  const write = (patch: JsonRecord) => read() !== undefined && editor.updateWindowDataWithoutHistory(windowId, patch)
  return { read, write }
}

export type ScriptRunGuard = ReturnType<typeof guardScriptRun>

/** Who answers for a script node, in which language, and what it is told of the project's world. */
export function describeScriptModel(editor: CanvasEditor, data: ScriptData | undefined) {
  const { generationModeDefault, locale, project, activeWorld } = editor.get()
  const language: TextLanguage = locale === 'zh' ? 'zh' : 'en'
  return {
    ...resolveScriptGenerationSelection(data, generationModeDefault),
    locale: language,
    workspaceId: project.workspaceId,
    worldContext: createNovelAssetExtractionWorldContext(activeWorld),
  }
}

export function requireCapabilities(editor: CanvasEditor) {
  const capabilities = window.tovan?.capabilities
  if (!capabilities) throw new Error(editor.get().t('canvas.prompt.errors.capabilityUnavailable'))
  return capabilities
}

/** Asks the text model. A run id that the main process knows, or a cloud task id, gets the answer that was paid for already. */
export async function requestScript(
  editor: CanvasEditor,
  request: ScriptGenerationRequest,
  onProgress?: ProgressListener,
): Promise<ScriptGenerationResult> {
  const { runId } = request
  const unclaimed = unclaimedAnswers.get(runId)
  if (unclaimed && unclaimedAnswers.delete(runId)) return unclaimed

  const capabilities = requireCapabilities(editor)
  let savedTaskId = request.cloudTaskId
  const stopListening = capabilities.onScriptGenerationProgress((event) => {
    if (event.runId !== runId || !onProgress) return
    onProgress(event)
    if (!event.taskId || event.taskId === savedTaskId) return
    savedTaskId = event.taskId
    savePaidWork(editor)
  })
  let timer: number | undefined
  // The cloud's tasks end by themselves.
  const timeLimit = new Promise<never>((_, reject) => {
    const giveUp = () => reject(new Error(editor.get().t('canvas.prompt.errors.scriptTimeout')))
    if (request.generationMode !== 'cloud') timer = window.setTimeout(giveUp, SCRIPT_GENERATION_TIMEOUT_MS)
  })
  try {
    const answer = await Promise.race([capabilities.generateScript(request), timeLimit])
    if (!editor.isOpen()) unclaimedAnswers.set(runId, answer)
    return answer
  } finally {
    clearTimeout(timer)
    stopListening()
  }
}

/** Whether asking again under this run id costs nothing. */
export async function canResumeScriptRun(runId: string, cloudTaskId: string | undefined): Promise<boolean> {
  if (cloudTaskId || unclaimedAnswers.has(runId)) return true
  return (await window.tovan?.capabilities.hasScriptGenerationRun(runId)) ?? false
}

/** At once, so that a crash can't take it. The canvas tells itself when it can't be saved, and tries again. */
export function savePaidWork(editor: CanvasEditor, onSaved?: () => unknown): void {
  if (!editor.isOpen()) return
  editor
    .flushPersistence()
    .then(onSaved)
    .catch((error: unknown) => console.warn('The script could not be saved yet.', error))
}

/** Until then the main process keeps the storyboard for the next order of the same. */
export function saveWrittenScript(editor: CanvasEditor, runId: string): void {
  savePaidWork(editor, () => window.tovan?.capabilities.settleScriptGenerationRun(runId))
}
