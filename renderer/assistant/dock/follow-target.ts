import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import type { AssistantConversation, AssistantOperationReceipt } from '#schema/records/assistant-conversation'

const READING_TOOL = /^(?:(?:get|list|read|preview|discover|inspect|poll)_|assemble_shot_references$)/

/** The node of the running turn's latest writing operation that has one. */
export function resolveAssistantCanvasTarget(state: AssistantConversation, windows: readonly CanvasWindow[]): string | undefined {
  const { status, editable, restored, startedAt: turnStart, messages, projectId } = state
  if (status !== 'running' || !editable || restored || turnStart === undefined) return undefined
  const latestFirst = messages
    .flatMap(({ operations = [] }) => operations)
    .filter((operation) => operation.startedAt >= turnStart && isWriting(operation))
    .reverse()
    .sort((first, second) => second.startedAt - first.startedAt)
  for (const operation of latestFirst) {
    const windowId = findWindow(operation, projectId, windows)
    if (windowId) return windowId
  }
  return undefined
}

const isWriting = ({ dispatched, status, tool }: AssistantOperationReceipt) =>
  dispatched && (status === 'pending' || status === 'returned') && !READING_TOOL.test(tool)

function findWindow({ references }: AssistantOperationReceipt, projectId: string, windows: readonly CanvasWindow[]): string | undefined {
  for (const reference of references) {
    if (reference.projectId !== undefined && reference.projectId !== projectId) continue
    const { canvasWindowId, windowId, id, shotId } = reference
    const named = [canvasWindowId, windowId, id].filter((name) => typeof name === 'string').find((name) => indexWindows(windows).has(name))
    const found = named ?? (typeof shotId === 'string' ? windows.find(({ data }) => data.shotId === shotId)?.id : undefined)
    if (found) return found
  }
  return undefined
}
