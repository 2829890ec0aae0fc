import { randomUUID } from 'node:crypto'
import type { AssistantConversation, AssistantOperationReceipt } from '#schema/records/assistant-conversation'
import { ASSISTANT_MESSAGE_MAX_CHARS } from '#schema/records/assistant-limits'
import type { LocalStore } from '../../store'
import type { AgentEvent, AgentSession, PermissionQuestion } from '../engine-contract'
import type { StudioHarness } from '../harness/studio-harness'

export interface EngineConnection {
  session: AgentSession
  harness: StudioHarness
}

const SAVE_DELAY_MS = 500
const ACTIVITY_LENGTH = 300

/** A project's conversation while it is in memory, with one connection to an engine at most. Once aborted it runs no turn again. */
export class LiveAssistantConversation {
  readonly owner: string | null
  /** The harness holds it too: it is changed in place, never replaced. */
  readonly state: AssistantConversation
  connection: EngineConnection | undefined
  /** The turn that is running, or the last one. It never fails. */
  task: Promise<void> | undefined
  /** Closes all that the connection owns. */
  cleanup: (() => Promise<void>) | undefined
  lastProgressAt = Date.now()

  readonly #store: LocalStore
  readonly #controller = new AbortController()
  #answerPermission: ((allow: boolean) => void) | undefined
  #saveTimer: NodeJS.Timeout | undefined
  #isRetired = false

  constructor(store: LocalStore, owner: string | null, state: AssistantConversation) {
    this.#store = store
    this.owner = owner
    this.state = state
  }

  get signal(): AbortSignal {
    return this.#controller.signal
  }

  get isRunning(): boolean {
    return this.state.status === 'running'
  }

  get isRetired(): boolean {
    return this.#isRetired
  }

  abort(): void {
    this.#controller.abort()
    this.resolvePermission(false)
  }

  /** It is never saved again: its generations may outlast it, and must not write an old state over that of its successor. */
  retire(): void {
    this.#isRetired = true
    clearTimeout(this.#saveTimer)
  }

  /** Waits until the aborted turn has ended and its engine is gone. */
  async settle(): Promise<void> {
    await this.task
    await this.release()
  }

  async release(): Promise<void> {
    const { cleanup } = this
    this.connection = undefined
    this.cleanup = undefined
    await cleanup?.().catch(() => {})
  }

  persist({ select = false, required = false } = {}): void {
    clearTimeout(this.#saveTimer)
    this.#saveTimer = undefined
    if (this.#isRetired) return
    try {
      this.#store.assistant.saveAssistantConversation(this.owner, this.state, select)
      delete this.state.persistenceError
    } catch (cause) {
      this.state.persistenceError = true
      if (required) throw new Error('AGENT_HISTORY_SAVE_FAILED', { cause })
    }
  }

  /** Saves soon. */
  checkpoint(): void {
    if (this.#isRetired) return
    this.state.updatedAt = Date.now()
    this.#saveTimer ??= setTimeout(() => this.persist(), SAVE_DELAY_MS)
  }

  /** A newer question refuses the one that is open. */
  async requestPermission(question: PermissionQuestion): Promise<boolean> {
    this.resolvePermission(false)
    if (this.signal.aborted) return false
    this.state.permission = { ...question, id: randomUUID() }
    return new Promise((answer) => (this.#answerPermission = answer))
  }

  resolvePermission(allow: boolean): void {
    this.#answerPermission?.(allow)
    this.#answerPermission = undefined
    delete this.state.permission
    this.lastProgressAt = Date.now()
  }

  onEvent(event: AgentEvent): void {
    if (this.signal.aborted || !this.isRunning) return
    const { state } = this
    if (event.type !== 'status' || event.phase === 'thinking') this.lastProgressAt = Date.now()
    if (event.type === 'text') return this.#appendText(event.text)
    if (event.type === 'activity') Object.assign(state, { phase: 'tool', activity: event.text.slice(0, ACTIVITY_LENGTH) })
    else Object.assign(state, { phase: event.phase, activity: undefined })
  }

  /** The engines tell when they call a tool, but not when it has answered. A model that is silent after that is idle. */
  noteToolCall({ tool, status }: AssistantOperationReceipt): void {
    if (status === 'pending') return this.onEvent({ type: 'activity', text: tool })
    const operations = this.state.messages.at(-1)?.operations ?? []
    if (!operations.some((operation) => operation.status === 'pending')) this.onEvent({ type: 'status', phase: 'thinking' })
  }

  #appendText(text: string): void {
    const answer = this.state.messages.at(-1)!
    if (answer.text.length + text.length > ASSISTANT_MESSAGE_MAX_CHARS) throw new Error('AGENT_OUTPUT_LIMIT')
    answer.text += text
    this.state.phase = 'responding'
    delete this.state.activity
    this.checkpoint()
  }
}
