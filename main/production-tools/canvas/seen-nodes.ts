import { assistantNodeContent } from '#schema/canvas/assistant-node-content'
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import { readCompositionClips } from '#schema/canvas/composition/composition-clip'
import { isEqual } from '#schema/is-equal'
import { sha256Hex } from '../../db'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import type { LocalStore } from '../../store'

const EDITED_BY_AGENTS = new Set(['composition', 'director-stage'])
const MOST_REVISIONS = 50

interface ShownNode {
  content: string
  /** Its clips have had other takes since, which the agent has ordered itself. */
  hasOwnTakes?: true
}

/** By project and node, what an agent was shown, by the revision that came with it. */
type ShownNodes = Map<string, Map<number, ShownNode>>

/** By the store that an agent works with. Each conversation has a guarded one of its own. */
const shownByAgent = new WeakMap<object, ShownNodes>()

function shownTo(agent: object): ShownNodes {
  const shown = shownByAgent.get(agent) ?? new Map()
  shownByAgent.set(agent, shown)
  return shown
}

/** A conversation is told of its film before it has its store. */
export function giveSeenNodes(conversation: object, store: LocalStore): void {
  shownByAgent.set(store, shownTo(conversation))
}

/** These lists are replaced whole by what an agent passes back, and all else stays. */
function editedLists({ data }: JsonRecord | CanvasWindow): string {
  const { clips, objects, cameras } = toRecord(data)
  return sha256Hex(assistantNodeContent({ data: { clips, objects, cameras } }))
}

/** For every answer that has whole nodes and a revision, by which an agent may edit them. */
export function noteSeenNodes(agent: object, projectId: string, revision: number, nodes: readonly (JsonRecord | CanvasWindow)[]): void {
  const shown = shownTo(agent)
  for (const node of nodes.filter(({ type }) => EDITED_BY_AGENTS.has(String(type)))) {
    const key = `${projectId} ${String(node.id)}`
    const revisions = shown.get(key) ?? new Map<number, ShownNode>()
    shown.set(key, revisions.set(revision, { content: editedLists(node) }))
    if (revisions.size > MOST_REVISIONS) revisions.delete(Math.min(...revisions.keys()))
  }
}

/**
 * A film in which an agent's own call has changed nothing but what its clips show is still the one that the agent knows. Where clips were
 * added or moved it has to read again: those that its list lacks would leave the film.
 */
export function noteOwnTakes(agent: object, projectId: string, before: CanvasDocument, after: CanvasDocument): void {
  const shown = shownTo(agent)
  if (shown.size === 0) return
  const former = indexWindows(before.windows)
  for (const film of after.windows.filter(({ type }) => type === 'composition')) {
    const earlier = former.get(film.id)
    const revisions = shown.get(`${projectId} ${film.id}`)
    if (!revisions || !earlier || earlier.data.clips === film.data.clips || !isEqual(listIds(earlier), listIds(film))) continue
    const [known, content] = [editedLists(earlier), editedLists(film)]
    for (const [revision, node] of revisions)
      if (node.content === known && content !== known) revisions.set(revision, { content, hasOwnTakes: true })
  }
}

const listIds = ({ data }: CanvasWindow) => readCompositionClips(data.clips).map(({ id }) => id)

/**
 * Whether the node is still what an agent with that revision has last seen of it: an edit overwrites nothing then, also when other
 * nodes or the view have changed since. An agent gets later revisions with other nodes, so having the present one isn't enough.
 * Nothing when the node wasn't shown by then.
 */
export function isAsSeen(store: LocalStore, projectId: string, revision: number, node: CanvasWindow | undefined): boolean | undefined {
  const known = node && findShown(store, projectId, revision, node.id)
  return known && known.content === editedLists(node)
}

/** Whether what an agent was shown of a film at that revision names the files of former takes. */
export const knowsFormerTakes = (store: LocalStore, projectId: string, revision: number, filmId: string): boolean =>
  findShown(store, projectId, revision, filmId)?.hasOwnTakes === true

function findShown(agent: object, projectId: string, revision: number, nodeId: string): ShownNode | undefined {
  const revisions = [...(shownTo(agent).get(`${projectId} ${nodeId}`) ?? [])].filter(([shownAt]) => shownAt <= revision)
  return revisions.toSorted(([one], [other]) => other - one)[0]?.[1]
}
