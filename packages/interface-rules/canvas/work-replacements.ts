import { findReplacedWork, forgetReplacedWork, type Outsider, restoreReplacedWork } from '#schema/canvas/replaced-work/index'
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import type { RecordedCanvasCommitKind } from '#schema/canvas/canvas-history-commit'
import { indexWindows } from '#schema/canvas/canvas-index'
import { followStoryboardEdits } from '#schema/canvas/removed-shots'
import { mapGeneratedScripts } from '#schema/canvas/script-shots'
import { type JsonRecord, toText, toTexts } from '#schema/record-reading'

export interface WorkReplacement {
  id: string
  /** Another one once the outsider has changed the same again. */
  state: string
  /** Nothing for a change of several nodes. */
  windowId?: string
  kind: RecordedCanvasCommitKind
  by: Outsider
  /** The canvas with the user's own work. */
  before: CanvasDocument
}

const STEP_KINDS: Readonly<Record<string, RecordedCanvasCommitKind>> = {
  composition: 'composition.edit',
  'director-stage': 'director-stage.edit',
  script: 'script.replace',
}

/**
 * The work that an outsider has replaced and whose user has yet to hear of it: it isn't in the document that was known, or has gone on
 * since. What was replaced together comes back together.
 */
export function listWorkReplacements(document: CanvasDocument, known?: CanvasDocument): WorkReplacement[] {
  const earlier = indexWindows(known?.windows ?? [])
  const found = document.windows.flatMap((node) => {
    const { id: windowId, type } = node
    const data = earlier.get(windowId)?.data
    // Nearly all, each time that anybody else saves.
    if (data === node.data) return []
    const state = findReplacedWork(type, node.data)
    if (!state || (data && findReplacedWork(type, data) === state)) return []
    // Last, since it reads the whole work, and a run's every step arrives as a new document.
    const own = restoreReplacedWork(type, node.data, data)
    return own ? { ...own, windowId, type, state } : []
  })
  return [...new Set(found.map(({ id }) => id))].flatMap((id) => {
    const works = found.filter((work) => work.id === id)
    const [first, ...others] = works
    if (!first) return []
    const kind = others.length > 0 ? 'node.data' : (STEP_KINDS[first.type] ?? 'node.data')
    const state = works.map((work) => work.state).join(' ')
    const before = returnWork(document, new Map(works.map(({ windowId, data }) => [windowId, data])))
    return { id, state, ...(others.length === 0 && { windowId: first.windowId }), kind, by: first.by, before }
  })
}

/** The canvas with work that comes back. What is bound to the shots of a storyboard follows, as when its user edits it. */
function returnWork(document: CanvasDocument, works: ReadonlyMap<string, JsonRecord>): CanvasDocument {
  const windows = document.windows.map((node) => (works.has(node.id) ? { ...node, data: works.get(node.id)! } : node))
  const [replaced, returned] = [document.windows, windows].map(mapGeneratedScripts)
  const isBack = ({ type, data }: CanvasWindow) => {
    if (type !== 'video-generation' || !data.sourceScriptShotMissing) return false
    const [theirs, own] = [replaced, returned].map((scripts) => scripts?.get(toText(data.sourceScriptWindowId))?.shots ?? [])
    const isShot = ({ id }: { id: string }) => id === data.sourceScriptShotId
    return own !== theirs && own!.some(isShot) && !theirs!.some(isShot)
  }
  const clipIds = new Set<string>(windows.filter(isBack).map(({ id }) => id))
  const followed = windows.map((node) => {
    if (clipIds.has(node.id)) return { ...node, data: { ...node.data, sourceScriptShotMissing: undefined } }
    if (clipIds.size === 0 || node.type !== 'composition' || works.has(node.id)) return node
    const excluded = toTexts(node.data.excludedSourceWindowIds).filter((id) => !clipIds.has(id))
    return { ...node, data: { ...node.data, excludedSourceWindowIds: excluded } }
  })
  return followStoryboardEdits(document.windows, { ...document, windows: followed })
}

/** Else a storyboard that an agent has replaced would be stored and sent with the node for ever. */
export function forgetOldReplacements(document: CanvasDocument): CanvasDocument {
  const windows = document.windows.map((node) => {
    const data = forgetReplacedWork(node.type, node.data)
    return data === node.data ? node : { ...node, data }
  })
  return windows.some((node, at) => node !== document.windows[at]) ? { ...document, windows } : document
}

/** The nodes in which an undo step has brought back the user's work or the agent's. */
export function listExchangedWork(before: CanvasDocument, after: CanvasDocument): string[] {
  if (before.windows === after.windows) return []
  const earlier = indexWindows(before.windows)
  return after.windows.flatMap(({ id, type, data }) => {
    const known = earlier.get(id)?.data
    return known && known !== data && findReplacedWork(type, known) !== findReplacedWork(type, data) ? id : []
  })
}
