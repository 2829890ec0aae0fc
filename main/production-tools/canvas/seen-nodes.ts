import { assistantNodeContent } from '#schema/canvas/assistant-node-content'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import type { LocalStore } from '../../store'

/** Their lists are replaced whole by what an agent passes back. */
const EDITED_WHOLE = new Set(['composition', 'director-stage'])
const MAX_REVISIONS = 200

type Nodes = readonly Partial<CanvasWindow>[]
const seenByStore = new WeakMap<LocalStore, Map<string, Nodes>>()

/** Keeps what an agent may have read at that revision. */
export function noteSeenNodes(store: LocalStore, projectId: string, revision: number, windows: Nodes): void {
  const seen = seenByStore.get(store) ?? new Map<string, Nodes>()
  seenByStore.set(store, seen)
  const key = `${projectId} ${revision}`
  if (seen.has(key)) return
  seen.set(
    key,
    windows.filter(({ type = '' }) => EDITED_WHOLE.has(type)),
  )
  if (seen.size > MAX_REVISIONS) seen.delete(seen.keys().next().value!)
}

/**
 * The revision also moves when the open window follows an agent's edit with its view, or another node is written. An edit of this
 * one overwrites nothing then.
 */
export function isAsSeen(store: LocalStore, projectId: string, revision: number, node: CanvasWindow | undefined): boolean {
  const seen =
    node &&
    seenByStore
      .get(store)
      ?.get(`${projectId} ${revision}`)
      ?.find(({ id }) => id === node.id)
  return seen !== undefined && assistantNodeContent(seen) === assistantNodeContent(node!)
}
