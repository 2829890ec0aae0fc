import { type JsonRecord, toRecord, toText } from '#schema/record-reading'
import type { AssistantOperation } from '#schema/records/assistant-journal'
import type { AssistantJournal } from '../../db'
import { findClip } from '../../production-tools'
import type { LocalStore } from '../../store'
import type { ToolResult } from '../engine-contract'
import { mediaTools, requestedItems } from '../tools/tool-kinds'
import { unpack } from '../tools/tool-results'

/**
 * Whether a request has changed what it had ordered a picture or a clip of: the same call then asks for another one. For a batch that must
 * hold for each item, or the rest would be bought twice.
 */
export function isOfChangedWork(
  { store, journal }: { store: LocalStore; journal: AssistantJournal },
  { tool, args }: { tool: string; args: JsonRecord },
  prior: AssistantOperation,
  operations: readonly AssistantOperation[],
): boolean {
  const later = operations.slice(operations.indexOf(prior) + 1)
  const results = later.flatMap(({ status, resultId }) => (status === 'returned' && resultId ? journal.read(resultId) : []))
  if (!mediaTools.has(tool) || results.length === 0) return false
  const changes = results.map((result) => readChange(result as ToolResult))
  // Until then the film shows the clip from before.
  const isFinished = store.tasks.getGenerationOperationTasks(prior.id).every(({ status }) => status === 'completed')
  return requestedItems(tool, args).every(({ shotId: shot, targetAsset, worldId, ...order }) => {
    const shotId = toText(shot)
    const subjects = [shotId, toRecord(targetAsset).entityId, targetAsset && worldId]
    // What the order says itself is as it was.
    const isChanged = changes.some(({ id, fields }) => id && subjects.includes(id) && fields.some((field) => !(field in order)))
    return isChanged || (isFinished && !order.prompt && shotId !== '' && findClip(store, { shotId })?.isOutdated === true)
  })
}

/** Tools answer what they have replaced, or the call that takes it back. */
function readChange(result: ToolResult): { id: string; fields: string[] } {
  const { id, replaced, undo } = unpack(result)
  const { shotId, ...before } = toRecord(toRecord(undo).args)
  return { id: toText(id) || toText(shotId), fields: Object.keys(toRecord(replaced ?? before)) }
}
