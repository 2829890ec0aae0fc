import { findReplacedWork, forgetReplacedWork, type Outsider, restoreReplacedWork } from '#schema/canvas/replaced-work/index'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import type { RecordedCanvasCommitKind } from '#schema/canvas/canvas-history-commit'
import { indexWindows } from '#schema/canvas/canvas-index'

export interface WorkReplacement {
  id: string
  /** Another one once the agent has changed the node again. */
  state: string
  windowId: string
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

/** The work that an agent has replaced and whose user has yet to hear of it: it isn't in the document that was known, or has gone on since. */
export function listWorkReplacements(document: CanvasDocument, known?: CanvasDocument): WorkReplacement[] {
  const earlier = indexWindows(known?.windows ?? [])
  return document.windows.flatMap((node) => {
    const { id: windowId, type } = node
    const data = earlier.get(windowId)?.data
    // Nearly all, each time that anybody else saves.
    if (data === node.data) return []
    const replaced = findReplacedWork(type, node.data)
    if (!replaced || (data && findReplacedWork(type, data) === replaced)) return []
    // Last, since it reads the whole work, and a run's every step arrives as a new document.
    const own = restoreReplacedWork(type, node.data, data)
    if (!own) return []
    const windows = document.windows.map((window) => (window === node ? { ...node, data: own.data } : window))
    return { id: own.id, state: replaced, windowId, kind: STEP_KINDS[type] ?? 'node.data', by: own.by, before: { ...document, windows } }
  })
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
