/*
 * Stores assistant conversations as JSON, each under its project and owner key. A save strips
 * live-only fields and secrets first; then one transaction writes the row, journals the progress
 * found in that cleaned state and, when asked, moves the selection. Reads filter by owner key, so
 * another account's conversation looks just like a missing one. The selection is a single row per
 * project and owner, which a read without an id falls back on.
 */
import type { Database } from 'better-sqlite3'
import { cutText, type JsonRecord } from '#schema/record-reading'
import type { AssistantAttachment } from '#schema/records/assistant-attachment'
import type { AssistantHistoryItem, AssistantHistoryPage } from '#schema/records/assistant-history'
import { AssistantJournal } from './assistant-journal'
import { parseJsonObject } from '../json-column'
import { toOwnerKey } from '../owner-key'
import { redactSecrets } from '../secret-redaction'

const PAGE_SIZE = 50
const TITLE_LENGTH = 100
/** What only holds while the conversation is live. */
const TRANSIENT_FIELDS = ['permission', 'activity', 'phase', 'persistenceError']

/** What the history reads of a conversation's state; the rest is stored as it comes. */
export interface AssistantConversationState {
  /**
   * Has to be unique across all projects and owners, since a save detects an existing conversation
   * by this alone.
   */
  conversationId: string
  projectId: string
  engine: string
  createdAt: number
  /**
   * Decides the place in the list. It is stored as given, without comparing it to the time already
   * there.
   */
  updatedAt: number
  /**
   * Any value but 'running' counts as the end of a turn and becomes part of the event's name.
   */
  status: string
  error?: string
  messages: {
    id: string
    role: string
    text: string
    input?: unknown
    context?: unknown
    operations?: { id: string; status: string; dispatched?: boolean }[]
  }[]
}

/** The assistant's conversations of each project and account, which of them is selected, and the files that it was given. */
export class AssistantHistoryRepository {
  readonly #db: Database

  constructor(db: Database) {
    this.#db = db
  }

  list(projectId: string, owner: string | null, offset = 0): AssistantHistoryPage {
    const items = this.#db
      .prepare<[string, string, number, number], AssistantHistoryItem>(
        `SELECT id, title, engine, updated_at AS updatedAt FROM local_assistant_conversations
        WHERE project_id = ? AND owner_key = ? ORDER BY updated_at DESC, id DESC LIMIT ? OFFSET ?`,
      )
      .all(projectId, toOwnerKey(owner), PAGE_SIZE + 1, offset)
    // The query asks for 51 rows, and the extra one shows that more follow without a separate
    // count. Of 100 conversations, offset 0 gets 51 rows, returns 50 and gives 50 as the next
    // offset; offset 50 gets just 50 rows and gives none.
    if (items.length <= PAGE_SIZE) return { items }
    return { items: items.slice(0, PAGE_SIZE), nextOffset: offset + PAGE_SIZE }
  }

  findProjectId(conversationId: string, owner: string | null): string | undefined {
    return this.#db
      .prepare<string[], string>('SELECT project_id FROM local_assistant_conversations WHERE id = ? AND owner_key = ?')
      .pluck()
      .get(conversationId, toOwnerKey(owner))
  }

  saveInput(projectId: string, owner: string | null, attachment: AssistantAttachment): void {
    this.#db
      .prepare('INSERT INTO local_assistant_inputs (id, project_id, owner_key, manifest_json, created_at) VALUES (?, ?, ?, ?, ?)')
      .run(attachment.id, projectId, toOwnerKey(owner), JSON.stringify(attachment), Date.now())
  }

  getInput(projectId: string, owner: string | null, inputId: string): AssistantAttachment | null {
    const manifest = this.#db
      .prepare<string[], string>('SELECT manifest_json FROM local_assistant_inputs WHERE id = ? AND project_id = ? AND owner_key = ?')
      .pluck()
      .get(inputId, projectId, toOwnerKey(owner))
    return manifest === undefined ? null : (JSON.parse(manifest) as AssistantAttachment)
  }

  /** The saved state of a conversation; of the selected one when no id is given. */
  get(projectId: string, owner: string | null, conversationId?: string): JsonRecord | null {
    // A given id wins over the selection. With neither, the id is compared to NULL, which matches
    // no row, and the result is null.
    const text = this.#db
      .prepare<[object], string>(
        `SELECT state_json FROM local_assistant_conversations
        WHERE project_id = @projectId AND owner_key = @ownerKey AND id = coalesce(@conversationId, (
          SELECT conversation_id FROM local_assistant_selections WHERE project_id = @projectId AND owner_key = @ownerKey
        ))`,
      )
      .pluck()
      .get({ projectId, ownerKey: toOwnerKey(owner), conversationId: conversationId ?? null })
    return parseJsonObject(text ?? null)
  }

  /** Stores the conversation and records in its journal what it accepted, did and finished since the last save. */
  save(owner: string | null, state: AssistantConversationState, select = false): void {
    // Zero counts as missing here, just as an empty id does.
    if (!state.conversationId || !state.createdAt || !state.updatedAt) throw new Error('AGENT_HISTORY_INVALID')
    // Title, JSON and journal are all made from this copy, so what is removed here reaches none of
    // them.
    const stored = toStoredState(state)
    // If the journal or the selection fails, the row is taken back too. Otherwise the history
    // could show progress that the journal lacks.
    this.#db.transaction(() => {
      // A repeated save leaves title and creation time as first written. The condition on the
      // update makes a conflict with a row of another project or owner change nothing instead of
      // overwriting it.
      const { changes } = this.#db
        .prepare(
          `INSERT INTO local_assistant_conversations
            (id, project_id, owner_key, title, engine, state_json, created_at, updated_at)
          VALUES (@conversationId, @projectId, @ownerKey, @title, @engine, @stateJson, @createdAt, @updatedAt)
          ON CONFLICT (id) DO UPDATE SET engine = excluded.engine, state_json = excluded.state_json, updated_at = excluded.updated_at
          WHERE project_id = excluded.project_id AND owner_key = excluded.owner_key`,
        )
        .run({
          conversationId: state.conversationId,
          projectId: state.projectId,
          ownerKey: toOwnerKey(owner),
          title: titleOf(stored),
          engine: state.engine,
          stateJson: JSON.stringify(stored),
          createdAt: state.createdAt,
          updatedAt: state.updatedAt,
        })
      // An insert and a permitted update both count as one change, even when the values are the
      // same, so zero means that the id belongs to another project or owner.
      if (changes === 0) throw new Error('AGENT_ACCESS_CHANGED')
      recordProgress(new AssistantJournal(this.#db, state.conversationId), stored)
      // Has to follow the insert, because select looks the conversation up and would refuse a new
      // one.
      if (select) this.select(state.projectId, owner, state.conversationId)
    })()
  }

  /**
   * Null clears the selection by storing a row without a conversation. An id is looked up under
   * the same project and owner first, so nobody can select a conversation of another account.
   */
  select(projectId: string, owner: string | null, conversationId: string | null): void {
    if (conversationId !== null && !this.get(projectId, owner, conversationId)) throw new Error('AGENT_HISTORY_NOT_FOUND')
    this.#db
      .prepare(
        `INSERT INTO local_assistant_selections (project_id, owner_key, conversation_id) VALUES (?, ?, ?)
        ON CONFLICT (project_id, owner_key) DO UPDATE SET conversation_id = excluded.conversation_id`,
      )
      .run(projectId, toOwnerKey(owner), conversationId)
  }
}

/**
 * The filter looks at top-level fields alone and builds a new object, so the caller's live state
 * keeps its permission and activity.
 */
function toStoredState(state: AssistantConversationState): AssistantConversationState {
  const lasting = Object.entries(state).filter(([key]) => !TRANSIENT_FIELDS.includes(key))
  return redactSecrets(Object.fromEntries(lasting)) as AssistantConversationState
}

/**
 * Taken from the first user message, with runs of whitespace made single spaces; without such a
 * message it is empty. A text of 100 characters stays whole, while one of 101 is cut with a limit
 * of 99 to leave room for the ellipsis.
 */
function titleOf(state: AssistantConversationState): string {
  const request = state.messages.find((message) => message.role === 'user')
  const text = request?.text.replace(/\s+/g, ' ').trim() ?? ''
  return text.length > TITLE_LENGTH ? `${cutText(text, TITLE_LENGTH - 1)}…` : text
}

/**
 * Goes through all messages at every save, not just new ones. The keys make that repeatable: what
 * the journal already has under a key isn't recorded again.
 */
function recordProgress(journal: AssistantJournal, state: AssistantConversationState): void {
  for (const { id, role, text, input, context, operations = [] } of state.messages) {
    const requestKey = `request:${id}`
    // The text and input are put into the journal before append sees the key, so without this
    // check each save would process every old request again.
    if (role === 'user' && !journal.has(requestKey)) {
      journal.append('request.accepted', { messageId: id, context, sourceId: journal.put({ text, input }) }, requestKey)
    }
    for (const operation of operations) {
      // A change of status or of the dispatched flag makes a new key and thus a new event. Going
      // back to an earlier combination adds nothing.
      const key = `tool:${operation.id}:${operation.status}:${operation.dispatched}`
      // Asked first, since cleaning every receipt again at every save would grow with the conversation.
      if (!journal.has(key)) journal.append(`tool.${operation.status}`, operation, key)
    }
  }
  // A conversation without messages has no turn to close, whatever its status.
  const last = state.messages.at(-1)
  if (last && state.status !== 'running') {
    journal.append(`turn.${state.status}`, { messageId: last.id, error: state.error }, `turn:${last.id}:${state.status}`)
  }
}
