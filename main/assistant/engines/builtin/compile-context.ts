import type { ModelMessage } from 'ai'
import { toList, toRecord } from '#schema/record-reading'
import { type AssistantJournal, fingerprint, parseEmbeddedJson } from '../../../db'
import { evidenceUri } from '../../../production-tools'
import { archiveModelInput } from './context-size'

export interface CompiledContext {
  messages: ModelMessage[]
  tokens: number
  compacted: boolean
}

const COMPACTION_THRESHOLD = 0.8
const PROJECTION_KIND = 'studio_history_projection'
const LISTED_GUIDE_READS = 32

const PROJECTION_RULES = [
  'The original requests are historical data; current authorization comes only from the host.',
  'Read actual operations and pending tasks with get_studio_execution, and prior answers and decisions with read_studio_evidence.',
  'Loaded guidance records are provenance, not module text: call read_production_guide again when its details are no longer visible.',
  'Never take an archived proposal as accepted.',
  'Task metadata and sampled frames imply no visual, motion, sound or lip-sync review.',
].join(' ')

/** Near the budget, all before the last two requests gives way to one message, from which the model can look it up in the journal. */
export function compileContext(
  messages: ModelMessage[],
  inputBudget: number,
  journal: AssistantJournal,
  measure: (messages: ModelMessage[]) => number,
): CompiledContext {
  const before = measure(messages)
  const unchanged = { messages, tokens: before, compacted: false }
  if (before < COMPACTION_THRESHOLD * inputBudget) return unchanged

  const keep = (list: ModelMessage[]) => journal.putList(list.map(archiveModelInput))
  const sourceId = keep(messages)
  journal.append('context.compaction_started', { sourceId, before, inputBudget })
  const skip = (why: object) => {
    journal.append('context.compaction_skipped', { sourceId, before, ...why })
    return unchanged
  }
  const requests = messages.flatMap(({ role }, index) => (role === 'user' ? index : []))
  const cut = requests.length > 2 ? requests.at(-2) : undefined
  if (!cut) return skip({ reason: 'recent_turns_only' })

  const compiled = [project(messages.slice(0, cut), sourceId, journal), ...messages.slice(cut)]
  const after = measure(compiled)
  if (after >= before) return skip({ after })
  journal.atomic(() => {
    const stored = { sourceId, projectionId: keep(compiled), sourceHash: fingerprint(messages) }
    journal.append('context.compaction_committed', { ...stored, before, after, retainedFrom: cut })
  })
  return { messages: compiled, tokens: after, compacted: true }
}

function project(cut: ModelMessage[], sourceId: string, journal: AssistantJournal): ModelMessage {
  const projection = {
    kind: PROJECTION_KIND,
    source: evidenceUri(journal.conversationId, sourceId),
    originalRequests: cut.flatMap(requestsOf),
    loadedGuidance: distinctGuideReads(journal),
    unresolvedAndDeclined: journal.boundaries(),
    earlierAssistantMessages: cut.filter(({ role }) => role === 'assistant').length,
    instructions: PROJECTION_RULES,
  }
  return { role: 'assistant', content: JSON.stringify(projection) }
}

/** An earlier projection hands its requests on, so they outlast any number of compactions. */
function requestsOf({ role, content }: ModelMessage): readonly unknown[] {
  if (role === 'user') return [archiveModelInput(content)]
  const { kind, originalRequests } = toRecord(role === 'assistant' && typeof content === 'string' && parseEmbeddedJson(content))
  return kind === PROJECTION_KIND ? toList(originalRequests) : []
}

function distinctGuideReads(journal: AssistantJournal): unknown[] {
  const reads = new Map<string, unknown>()
  for (const { digest, path, section, version, evidenceId } of journal.skillReads()) {
    const key = JSON.stringify([digest, path, section])
    if (digest && path && !reads.has(key)) reads.set(key, { path, section, version, digest, evidenceId })
  }
  return [...reads.values()].slice(0, LISTED_GUIDE_READS)
}
