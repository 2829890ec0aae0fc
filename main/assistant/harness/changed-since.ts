import { isEqual } from '#schema/is-equal'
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
    const subjects = [shotId, toRecord(targetAsset).entityId, targetAsset && worldId].filter((id) => id && typeof id === 'string')
    // What the order says itself is as it was.
    const isChanged = subjects.some((id) =>
      listChangedFields(
        changes.filter((change) => change.id === id),
        toRecord(store.production.getShot(toText(id))),
      ).some((field) => !(field in order)),
    )
    const clip = isFinished && shotId !== '' ? findClip(store, { shotId }) : undefined
    return clip ? clip.isOutdated && (isChanged || !order.prompt) : isChanged
  })
}

interface Change {
  id: string
  before: JsonRecord
  after: JsonRecord
}

/** Tools answer what they have replaced, or the call that takes it back. */
function readChange(result: ToolResult): Change {
  const { id, replaced, undo, shot, ...changed } = unpack(result)
  const { shotId, ...before } = toRecord(toRecord(undo).args)
  const after = withFacts({ ...changed, ...toRecord(shot) })
  return {
    id: toText(id) || toText(shotId),
    before: withFacts(toRecord(replaced ?? before)),
    after: { description: after.profile, ...after },
  }
}

/** An asset's facts are changed one by one, as its other fields are. */
const withFacts = ({ dna, metadata, ...fields }: JsonRecord): JsonRecord => ({ ...toRecord(dna ?? metadata), ...fields })

/**
 * Those that one subject's changes, in their order, have left otherwise than they were. What was taken back since is as before. `shot` is how it
 * is now, of which a change doesn't answer all.
 */
function listChangedFields(changes: readonly Change[], shot: JsonRecord): string[] {
  const before: JsonRecord = Object.assign({}, ...changes.map((change) => change.before).toReversed())
  const after = { ...changes.at(-1)?.after, ...shot }
  const valueOf = (value: unknown) => (value === '' ? null : (value ?? null))
  return Object.keys(before).filter((field) => field !== 'status' && !isEqual(valueOf(before[field]), valueOf(after[field])))
}
