import { signDecisions } from '#schema/canvas/replaced-work/index'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { isEqual } from '#schema/is-equal'
import { type JsonRecord, readString, toRecord } from '#schema/record-reading'
import type { AssistantRun } from '#schema/records/assistant-conversation'
import type { LocalStore } from '../../store'
import { readNodes, readTargets } from '../request-context'

/** Notes what people have decided in the selected nodes, or in those of them, so far. */
export function noteDecisions(
  store: LocalStore,
  run: AssistantRun,
  windowIds = run.targetBaseline?.targets.map(({ windowId }) => windowId) ?? [],
): void {
  if (!run.targetBaseline) return
  const nodes = readNodes(store, run.targetBaseline.projectId, windowIds)
  run.targetDecisions = { ...run.targetDecisions, ...Object.fromEntries(nodes.map((node) => [String(node.id), signNode(node)])) }
}

/**
 * What the window or a generation brings up to date in a selected node is nobody's edit, so the selection follows it: such as how a storyboard
 * lists the World's assets, once the request has renamed one.
 */
export function followSelection(store: LocalStore, run: AssistantRun): void {
  const { targetBaseline: baseline, targetDecisions: decisions = {} } = run
  if (!baseline) return
  const { projectId } = baseline
  const untouchedIds = readNodes(store, projectId, Object.keys(decisions))
    .filter((node) => decisions[String(node.id)] === signNode(node))
    .map(({ id }) => String(id))
  const current = readTargets(store, projectId, untouchedIds)
  const targets = baseline.targets.map((target) => {
    const now = current.get(target.windowId)
    return now && isEqual(now.references, target.references) ? now : target
  })
  run.targetBaseline = { ...baseline, targets }
}

/** The model has read them: what others have changed there is known to it now. */
export function acceptSelection(store: LocalStore, run: AssistantRun, windowIds?: readonly string[]): void {
  const { targetBaseline: baseline } = run
  if (!baseline) return
  const { projectId } = baseline
  const read = baseline.targets.map(({ windowId }) => windowId).filter((id) => windowIds?.includes(id) ?? true)
  const current = readTargets(store, projectId, read)
  const targets = baseline.targets.flatMap((target) => (read.includes(target.windowId) ? (current.get(target.windowId) ?? []) : target))
  run.targetBaseline = { ...baseline, targets }
  noteDecisions(store, run, read)
}

/** While it is made, a picture or clip is known by its run. That run's result is no other one. */
function signNode({ type, title, data }: JsonRecord): string {
  const node = { type, title, data: toRecord(data) } as Pick<CanvasWindow, 'type' | 'title' | 'data'>
  const media = readString(node.data, 'generationTaskId', 'videoBlobHash', 'imageBlobHash', 'audioBlobHash')
  return `${signDecisions(node)} ${media ?? ''}`
}
