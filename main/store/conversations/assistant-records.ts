import type { JsonRecord } from '#schema/record-reading'
import type { AssistantAttachment } from '#schema/records/assistant-attachment'
import type { AssistantHistoryPage } from '#schema/records/assistant-history'
import { type AssistantConversationState, AssistantHistoryRepository, AssistantJournal } from '../../db'
import type { StoreCore } from '../store-core'

/** What the assistant keeps of each project and account: its conversations, their journals, and the files it was given. */
export class AssistantRecords {
  readonly #core: StoreCore
  readonly #history: AssistantHistoryRepository

  constructor(core: StoreCore) {
    this.#core = core
    this.#history = new AssistantHistoryRepository(core.db)
  }

  assistantJournal(projectId: string, conversationId: string): AssistantJournal {
    const { userId } = this.#core.getAccessContext()
    const checkAccess = () => {
      this.#core.requireProject(projectId)
      const isSameUser = this.#core.getAccessContext().userId === userId
      if (!isSameUser || this.#history.findProjectId(conversationId, this.#userId) !== projectId) throw new Error('AGENT_ACCESS_CHANGED')
    }
    checkAccess()
    return new AssistantJournal(this.#core.db, conversationId, { checkAccess, write: (work) => this.#core.writeTogether(work) })
  }

  assistantConversationProject(conversationId: string): string {
    const projectId = this.#history.findProjectId(conversationId, this.#userId)
    if (projectId === undefined) throw new Error('AGENT_EVIDENCE_UNAVAILABLE')
    return this.#core.requireProject(projectId).id
  }

  /** The selected conversation when no id is given. */
  getAssistantConversation(projectId: string, conversationId?: string): JsonRecord | null {
    return this.#history.get(projectId, this.#userId, conversationId)
  }

  /** The owner is named, since a conversation may end after the account has changed. */
  saveAssistantConversation(owner: string | null, state: AssistantConversationState, select = false): void {
    this.#core.write(() => this.#history.save(owner, state, select), 'none')
  }

  selectAssistantConversation(projectId: string, conversationId: string | null): void {
    this.#core.write(() => this.#history.select(projectId, this.#userId, conversationId), 'none')
  }

  listAssistantHistory(projectId: string, offset?: number): AssistantHistoryPage {
    return this.#history.list(projectId, this.#userId, offset)
  }

  saveAssistantInput(projectId: string, attachment: AssistantAttachment): void {
    const { id, blobHash, textBlobHash, previewBlobHash } = attachment
    this.#core.write(() => {
      const { workspaceId } = this.#core.requireProject(projectId)
      for (const hash of [blobHash, textBlobHash, previewBlobHash]) {
        if (!hash) continue
        this.#core.blobReferences.requireAccessibleBlob(hash)
        this.#core.blobReferences.bindBlobToWorkspace(hash, workspaceId, 'assistant_input', id)
      }
      this.#history.saveInput(projectId, this.#userId, attachment)
    }, 'none')
  }

  getAssistantInput(projectId: string, inputId: string): AssistantAttachment | null {
    this.#core.requireProject(projectId)
    return this.#history.getInput(projectId, this.#userId, inputId)
  }

  get #userId(): string | null {
    return this.#core.getAccessContext().userId
  }
}
