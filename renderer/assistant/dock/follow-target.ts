/*
 * Works out which canvas nodes the assistant's latest turn has written to. Operations are gathered
 * from all messages, narrowed to writing ones since the turn began, ordered latest first and then
 * resolved to nodes that exist on the canvas. The single target is the head of that list, given
 * only while the turn runs.
 */
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import type { AssistantConversation, AssistantOperationReceipt } from '#schema/records/assistant-conversation'

/**
 * Prefixes need their underscore, while the last name must match whole: "get_shot" is reading,
 * "update_shot" is not.
 */
const READING_TOOL = /^(?:(?:get|list|read|preview|discover|inspect|poll)_|assemble_shot_references$)/

/** The node of the running turn's latest writing operation that has one. */
export function resolveAssistantCanvasTarget(state: AssistantConversation, windows: readonly CanvasWindow[]): string | undefined {
  return state.status === 'running' ? listAssistantCanvasTargets(state, windows)[0] : undefined
}

/** All nodes that the latest turn has made or changed, the last ones first. */
export function listAssistantCanvasTargets(state: AssistantConversation, windows: readonly CanvasWindow[]): string[] {
  const { editable, restored, startedAt: turnStart, messages, projectId } = state
  if (!editable || restored || turnStart === undefined) return []
  // The sort is stable, so reversing first decides ties: a and b, both started at 10, come out as
  // b, a.
  const latestFirst = messages
    .flatMap(({ operations = [] }) => operations)
    .filter((operation) => operation.startedAt >= turnStart && isWriting(operation))
    .reverse()
    .sort((first, second) => second.startedAt - first.startedAt)
  // A Set keeps the first occurrence, so a node changed twice stands at its latest change.
  return [...new Set(latestFirst.flatMap((operation) => findWindows(operation, projectId, windows)))]
}

/**
 * Pending operations count too, so a node can be followed before its change has returned.
 */
const isWriting = ({ dispatched, status, tool }: AssistantOperationReceipt) =>
  dispatched && (status === 'pending' || status === 'returned') && !READING_TOOL.test(tool)

function findWindows({ references }: AssistantOperationReceipt, projectId: string, windows: readonly CanvasWindow[]): string[] {
  return references.flatMap((reference) => {
    // A reference that names no project is taken to belong to this one.
    if (reference.projectId !== undefined && reference.projectId !== projectId) return []
    const { canvasWindowId, windowId, id, shotId } = reference
    // The first id that exists on the canvas wins, in this order; a stale canvasWindowId therefore
    // falls through to windowId.
    const named = [canvasWindowId, windowId, id].filter((name) => typeof name === 'string').find((name) => indexWindows(windows).has(name))
    // The shot is tried only if no id matched. The empty array vanishes in flatMap, so an
    // unresolved reference adds nothing.
    return named ?? (typeof shotId === 'string' ? (windows.find(({ data }) => data.shotId === shotId)?.id ?? []) : [])
  })
}
