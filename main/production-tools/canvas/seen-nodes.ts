import { assistantNodeContent } from '#schema/canvas/assistant-node-content'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { sha256Hex } from '../../db'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import type { LocalStore } from '../../store'

const EDITED_BY_AGENTS = new Set(['composition', 'director-stage'])
const MOST_REVISIONS = 50

/** By project and node, what agents were shown, by the revision that came with it. */
const shownByStore = new WeakMap<LocalStore, Map<string, Map<number, string>>>()

/** These lists are replaced whole by what an agent passes back, and all else stays. */
function editedLists({ data }: JsonRecord | CanvasWindow): string {
  const { clips, objects, cameras } = toRecord(data)
  return sha256Hex(assistantNodeContent({ data: { clips, objects, cameras } }))
}

/** For every answer that has whole nodes and a revision, by which an agent may edit them. */
export function noteSeenNodes(store: LocalStore, projectId: string, revision: number, nodes: readonly (JsonRecord | CanvasWindow)[]): void {
  const shown = shownByStore.get(store) ?? new Map<string, Map<number, string>>()
  shownByStore.set(store, shown)
  for (const node of nodes.filter(({ type }) => EDITED_BY_AGENTS.has(String(type)))) {
    const key = `${projectId} ${String(node.id)}`
    const revisions = shown.get(key) ?? new Map<number, string>()
    shown.set(key, revisions.set(revision, editedLists(node)))
    if (revisions.size > MOST_REVISIONS) revisions.delete(Math.min(...revisions.keys()))
  }
}

/**
 * Whether the node is still what an agent with that revision has last seen of it: an edit overwrites nothing then, also when other
 * nodes or the view have changed since. An agent gets later revisions with other nodes, so having the present one isn't enough.
 * Nothing when the node wasn't shown by then.
 */
export function isAsSeen(store: LocalStore, projectId: string, revision: number, node: CanvasWindow | undefined): boolean | undefined {
  const shown = node && shownByStore.get(store)?.get(`${projectId} ${node.id}`)
  const known = [...(shown ?? [])].filter(([shownAt]) => shownAt <= revision).sort(([one], [other]) => other - one)
  return node && known[0] && known[0][1] === editedLists(node)
}
