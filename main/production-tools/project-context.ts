import { assistantNodeContent } from '#schema/canvas/assistant-node-content'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import type { AssistantRequestContext } from '#schema/records/assistant-request-context'
import { sha256Hex } from '../db'
import type { LocalStore } from '../store'
import { countNodes, listStoredNodes, listWholeNodes, type ProjectionOptions, readCanvasProjection } from './canvas/canvas-projection'
import { noteSeenNodes } from './canvas/seen-nodes'
import { findProject } from './lookups'

export function nodeContentHash(node: Partial<CanvasWindow>): string {
  return sha256Hex(assistantNodeContent(node))
}

/** A project and its canvas, as much of it as the view asks for, beside what the user's request concerns. */
export function readProjectContext(
  store: LocalStore,
  projectId: string,
  view: 'full' | 'selection' | 'summary' | 'nodes',
  request?: AssistantRequestContext,
  offset = 0,
  options: ProjectionOptions = {},
) {
  const canvas = store.canvas.getCanvasDocumentSnapshot(projectId)
  const project = findProject(store, projectId)
  const { document = null, revision = 0 } = canvas ?? {}
  const noteSeen = (nodes: readonly JsonRecord[]) => noteSeenNodes(store, projectId, revision, nodes)
  if (view === 'full') {
    noteSeen(listStoredNodes(document))
    return { project, canvas, request }
  }
  if (view !== 'selection') {
    const projection = readCanvasProjection(document, revision, { ...options, view, offset })
    noteSeen(listWholeNodes(projection))
    return { project, request, ...projection }
  }
  const nodes = listStoredNodes(document)
  const selectedNodes = (request?.targets ?? []).map(({ windowId, contentHash }) => {
    const node = nodes.find(({ id }) => id === windowId) ?? null
    return { windowId, changed: !node || nodeContentHash(node) !== contentHash, node }
  })
  noteSeen(selectedNodes.map(({ node }) => toRecord(node)))
  return { project, revision, request, totalNodes: nodes.length, nodeCounts: countNodes(nodes), selectedNodes }
}
