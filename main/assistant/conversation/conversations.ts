import type { AssistantConversation, AssistantOperationReceipt } from '#schema/records/assistant-conversation'
import type { LocalStore } from '../../store'
import { LiveAssistantConversation } from './live-conversation'
import { activeUser } from './project-access'

/** Idle ones count too: each keeps its engine connected. */
const LIVE_LIMIT = 4

/** Where a conversation is: live, for one project each, or only in the store. */
export class Conversations {
  readonly #store: LocalStore
  readonly #live = new Map<string, LiveAssistantConversation>()
  #isClosing = false

  constructor(store: LocalStore) {
    this.#store = store
  }

  get isClosing(): boolean {
    return this.#isClosing
  }

  live(projectId: string): LiveAssistantConversation | undefined {
    return this.#live.get(projectId)
  }

  listLive(): LiveAssistantConversation[] {
    return [...this.#live.values()]
  }

  /** The project's current one when no id is given. */
  stored(projectId: string, conversationId?: string): AssistantConversation | undefined {
    return (this.#store.assistant.getAssistantConversation(projectId, conversationId) ?? undefined) as AssistantConversation | undefined
  }

  /** The state that late news of a conversation belongs in. Nothing once another account is active, or the program is ending. */
  latest(owner: string | null, { projectId, conversationId }: AssistantConversation): AssistantConversation | undefined {
    if (this.#isClosing || owner !== activeUser(this.#store)) return undefined
    const live = this.live(projectId)?.state
    return live?.conversationId === conversationId ? live : this.stored(projectId, conversationId)
  }

  /** Makes it the project's live conversation, in place of the one that was. */
  open(state: AssistantConversation): LiveAssistantConversation {
    const replaced = this.live(state.projectId)
    if (!replaced && this.#live.size >= LIVE_LIMIT) throw new Error('AGENT_SESSION_LIMIT')
    replaced?.retire()
    const entry = new LiveAssistantConversation(this.#store, activeUser(this.#store), state)
    this.#live.set(state.projectId, entry)
    return entry
  }

  forget(entry: LiveAssistantConversation): void {
    entry.retire()
    if (this.live(entry.state.projectId) === entry) this.#live.delete(entry.state.projectId)
  }

  /** Saves before its first wait. */
  async detach(entry: LiveAssistantConversation): Promise<void> {
    if (entry.isRunning) Object.assign(entry.state, { status: 'stopped', interrupted: true })
    entry.abort()
    entry.persist()
    this.forget(entry)
    await entry.settle()
  }

  async close(): Promise<void> {
    this.#isClosing = true
    await Promise.all(this.listLive().map((entry) => this.detach(entry)))
  }

  /** A call that ends after its turn was stopped still updates its receipt, but no new call is added. */
  recordOperation(entry: LiveAssistantConversation, receipt: AssistantOperationReceipt): void {
    const isThis = ({ id }: AssistantOperationReceipt) => id === receipt.id
    const latest = entry.isRetired ? this.latest(entry.owner, entry.state) : entry.state
    const home = latest?.messages.findLast(({ operations }) => operations?.some(isThis))
    const message = home ?? (entry.isRetired ? undefined : latest?.messages.at(-1))
    if (!latest || message?.role !== 'assistant' || entry.owner !== activeUser(this.#store)) throw new Error('AGENT_BUSY_OR_ENDED')
    const operations = (message.operations ??= [])
    operations[home ? operations.findIndex(isThis) : operations.length] = structuredClone(receipt)
    latest.updatedAt = Date.now()
    if (entry.isRetired) this.#store.assistant.saveAssistantConversation(entry.owner, latest)
    else entry.persist({ required: true })
  }
}
