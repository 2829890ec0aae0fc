import type { ModelMessage, ToolResultPart } from 'ai'
import { isRecord, type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import type { AssistantConversation, AssistantMessage } from '#schema/records/assistant-conversation'
import type { AssistantOperation } from '#schema/records/assistant-journal'
import type { AssistantJournal } from '../../../db'
import type { ToolResult } from '../../engine-contract'
import { toModelResult } from './model-results'

const CUT_OFF = 'The request was ended before this call answered. Look what has come of it before you make it again.'
const DECLINED = 'The user declined this call.'

/** The event of a service that has refused the messages themselves. */
export const REFUSED = 'model.refused'

/** Without the request that is being answered and its answer. */
export const earlierMessages = ({ messages }: AssistantConversation): AssistantMessage[] => messages.slice(0, -2)

/**
 * What the model of an earlier connection knew, for the next one: after a stop, a failure or a restart, the conversation goes on as if
 * there had been none. Nothing where another engine has answered since, or the service refuses these messages.
 */
export function readSavedHistory(journal: AssistantJournal, messages: readonly AssistantMessage[]): ModelMessage[] | undefined {
  const sent = messages.length > 0 ? journal.latestEvent('model.prepared') : undefined
  const asked = messages.findLastIndex(({ role, id, requestId }) => role === 'user' && (requestId ?? id) === sent?.payload.requestId)
  const refusal = sent && journal.latestEvent(REFUSED)
  if (!sent || asked < 0 || (refusal && refusal.sequence > sent.sequence)) return undefined
  const later = messages.slice(asked + 2)
  // A request that no model has heard of is of no use to the next.
  if (later.some(({ text, role, operations }) => role === 'assistant' && (text || operations?.length))) return undefined
  try {
    const { messagesId } = toRecord(journal.read(toText(sent.payload.inputId)))
    const known = toList(journal.read(toText(messagesId))).map(toRecord)
    const answer = messages[asked + 1]?.text.trim()
    return [
      ...known.flatMap(withoutSignatures),
      ...readLastCalls(journal, sent.sequence),
      ...(answer ? [{ role: 'assistant' as const, content: answer }] : []),
    ]
  } catch (error) {
    console.warn('[assistant] The history of a conversation could not be read back.', error)
    return undefined
  }
}

/** They are bound to a connection, and what the journal has left out of a message may have been all of it. */
function withoutSignatures({ role, content }: JsonRecord): ModelMessage[] {
  const parts = Array.isArray(content)
    ? content.filter(isRecord).map(({ providerOptions: _own, providerMetadata: _known, ...part }) => part)
    : content
  return parts === '' || (Array.isArray(parts) && parts.length === 0) ? [] : [{ role, content: parts } as ModelMessage]
}

/** The calls of the last step, which no later one has repeated, as far as they may have changed anything. */
function readLastCalls(journal: AssistantJournal, since: number): ModelMessage[] {
  const calls = listEvents(journal, since).filter(({ type }) => type === 'operation.prepared')
  const parts = calls.map(({ payload }) => {
    const operation = journal.operations(toText(payload.requestId)).find(({ id }) => id === payload.id)
    const { tool: toolName, args: input } = toRecord(journal.read(toText(payload.inputId)))
    const call = { toolCallId: toText(payload.id), toolName: toText(toolName), input }
    return { call, output: describeEnd(journal, operation, call) }
  })
  if (parts.length === 0) return []
  return [
    { role: 'assistant', content: parts.map(({ call }) => ({ type: 'tool-call', ...call })) },
    {
      role: 'tool',
      content: parts.map(({ call: { toolCallId, toolName }, output }) => ({ type: 'tool-result', toolCallId, toolName, output })),
    },
  ]
}

function describeEnd(
  journal: AssistantJournal,
  operation: AssistantOperation | undefined,
  { toolName: tool, input }: { toolName: string; input: unknown },
): ToolResultPart['output'] {
  const { status, resultId } = operation ?? {}
  const hasAnswered = resultId !== undefined && (status === 'returned' || status === 'failed')
  if (!hasAnswered) return { type: 'error-text', value: status === 'declined' ? DECLINED : CUT_OFF }
  const value = toModelResult(journal.read(resultId) as ToolResult, { tool, input })
  return { type: 'json', value } as ToolResultPart['output']
}

function listEvents(journal: AssistantJournal, since: number): ReturnType<AssistantJournal['events']> {
  const page = journal.events(since)
  const last = page.at(-1)
  return last ? [...page, ...listEvents(journal, last.sequence)] : []
}
