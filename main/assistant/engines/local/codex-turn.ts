import { type JsonRecord, toRecord, toText } from '#schema/record-reading'
import type { AgentEvent } from '../../engine-contract'

const CONNECTION_FAILURES = [
  'httpConnectionFailed',
  'responseStreamConnectionFailed',
  'responseStreamDisconnected',
  'responseTooManyFailedAttempts',
]

/** Follows the notifications of one turn to its end. */
export class CodexTurn {
  readonly #onEvent: (event: AgentEvent) => void
  /** With a code when the turn has failed. */
  readonly end: (code?: string) => void
  readonly #streamedItems = new Set<unknown>()
  #lastItem: unknown
  #lastError: string | undefined

  constructor(onEvent: (event: AgentEvent) => void, end: (code?: string) => void) {
    this.#onEvent = onEvent
    this.end = end
  }

  notify(method: string, params: JsonRecord): void {
    const item = toRecord(params.item)
    if (method === 'turn/started' || method.startsWith('item/reasoning/')) {
      this.#onEvent({ type: 'status', phase: 'thinking' })
    } else if (method === 'item/agentMessage/delta') {
      this.#say(params.delta, params.itemId)
    } else if (method === 'item/completed' && item.type === 'agentMessage' && !this.#streamedItems.has(item.id)) {
      this.#say(item.text, item.id)
    } else if (method === 'item/started' && item.type === 'mcpToolCall') {
      this.#onEvent({ type: 'activity', text: toText(item.tool) })
    } else if (method === 'error') {
      this.#lastError = codexErrorCode(params.error)
      if (params.willRetry) this.#onEvent({ type: 'status', phase: 'reconnecting' })
      else this.end(this.#lastError)
    } else if (method === 'turn/completed') {
      const { status, error } = toRecord(params.turn)
      this.end(status === 'completed' ? undefined : (this.#lastError ?? codexErrorCode(error)))
    }
  }

  #say(text: unknown, item: unknown): void {
    if (typeof text !== 'string' || text === '') return
    this.#streamedItems.add(item)
    if (item && this.#lastItem && item !== this.#lastItem) this.#onEvent({ type: 'text', text: '\n\n' })
    this.#lastItem = item ?? this.#lastItem
    this.#onEvent({ type: 'text', text })
  }
}

function codexErrorCode(error: unknown): string {
  const { message, codexErrorInfo: info } = toRecord(error)
  if (/requires a newer version|upgrade.*(?:app|cli)/i.test(toText(message))) return 'AGENT_UPGRADE_REQUIRED'
  if (info === 'unauthorized') return 'AGENT_AUTH_REQUIRED'
  if (info === 'usageLimitExceeded' || info === 'sessionBudgetExceeded') return 'AGENT_USAGE_LIMIT'
  return CONNECTION_FAILURES.some((key) => key in toRecord(info)) ? 'AGENT_NETWORK_FAILED' : 'AGENT_TURN_FAILED'
}
