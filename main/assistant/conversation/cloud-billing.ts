import type { AssistantConversation } from '#schema/records/assistant-conversation'
import type { AssistantBillingRecord } from '#schema/records/assistant-engines'
import type { LocalStore } from '../../store'
import type { AssistantCloudClient } from '../engines'
import type { Conversations } from './conversations'
import { activeUser } from './project-access'

interface Deps {
  store: LocalStore
  conversations: Conversations
  cloud: Pick<AssistantCloudClient, 'status'>
}

const POLL_PAUSE_MS = 15_000

/** Brings what the cloud charged for its model into the conversation and its budget, however late that becomes known. */
export class CloudBilling {
  readonly #deps: Deps
  readonly #polledAt = new Map<string, number>()

  constructor(deps: Deps) {
    this.#deps = deps
  }

  /** Asks in the background how the requests ended that got no billing record. One that fails is asked again at a later read. */
  reconcile(state: AssistantConversation): void {
    const { store, cloud } = this.#deps
    if (state.status === 'running') return
    const owner = activeUser(store)
    for (const id of state.pendingRequests ?? []) {
      if (Date.now() - (this.#polledAt.get(id) ?? 0) < POLL_PAUSE_MS) continue
      this.#polledAt.set(id, Date.now())
      cloud.status(id).then(
        ({ status, usage }) => {
          // A success that names no amount keeps counting at what was reserved for it.
          if (status === 'succeeded' || status === 'failed')
            this.recordReceipt(owner, state, id, usage, Boolean(usage) || status === 'failed')
        },
        () => {},
      )
    }
  }

  /** Without a record the request cost nothing. Never fails: a request that could not be saved as billed is asked about again. */
  recordReceipt(
    owner: string | null,
    conversation: AssistantConversation,
    id: string,
    record?: AssistantBillingRecord,
    settles = true,
  ): void {
    const { store, conversations } = this.#deps
    try {
      const state = conversations.latest(owner, conversation)
      if (!state) return
      const journal = store.assistant.assistantJournal(state.projectId, state.conversationId)
      const reservation = settles ? journal.modelReservation(id) : undefined
      if (reservation) {
        const { input_tokens = 0, output_tokens = 0, credits = 0 } = record ?? {}
        journal.settle(reservation.requestId, reservation.id, input_tokens + output_tokens, credits)
        if (state.run?.requestId === reservation.requestId) state.run.usage = journal.usage(reservation.requestId)
      }
      state.pendingRequests = state.pendingRequests?.filter((pending) => pending !== id)
      if (record && !state.usage?.some(({ task_id }) => task_id === record.task_id)) state.usage = [...(state.usage ?? []), record]
      store.assistant.saveAssistantConversation(owner, state)
      this.#polledAt.delete(id)
    } catch (error) {
      console.warn('[TovanStudio][assistant] A billing record could not be kept.', error)
    }
  }
}
