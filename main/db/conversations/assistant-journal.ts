/*
 * Records one conversation's assistant activity in SQLite as an ordered event log, evidence rows
 * named by their hash, operation rows and budget reservations. Reads go through `#rows` and writes
 * through `#change`; both check access first and bind the conversation's id, so one journal stays
 * within its conversation. A change to an operation or a reservation writes its row and its event
 * in one transaction, so neither stands without the other. Spending runs from `reserve`, before a
 * call, to either `settle` with the real cost or `release`. An operation has to exist through
 * `createOperation` before `update` can change it.
 */
import { randomUUID } from 'node:crypto'
import type { Database, Statement } from 'better-sqlite3'
import { canonicalJson } from '#schema/canonical-json'
import { clamp, isRecord, type JsonRecord } from '#schema/record-reading'
import type { AssistantBudget } from '#schema/records/assistant-budget'
import type { AssistantOperation, AssistantSpendingLimits, AssistantUsage } from '#schema/records/assistant-journal'
import { sha256Hex } from '../content-fingerprint'
import { evidenceValue } from '../secret-redaction'

export interface AssistantJournalEvent {
  /**
   * Orders the events and serves as the paging cursor: the last one seen is passed to `events` as
   * `after`.
   */
  sequence: number
  type: string
  payload: JsonRecord
  createdAt: number
}

/** An operation that must not be taken for done, nor simply be tried again. */
export type OperationBoundary = Pick<AssistantOperation, 'id' | 'requestId' | 'tool' | 'status'> & { taskIds: string }

interface JournalAccess {
  /** Throws when the conversation may no longer be used. */
  checkAccess(): void
  /** Runs the work in one transaction, or in the one that is open. */
  write<Result>(work: () => Result): Result
}

/**
 * Both the default page and the upper bound of a page; `skillReads` uses it as its limit too.
 */
const EVENT_PAGE = 100

/** All that the assistant did in one conversation: its events, their evidence, its operations and what it spent. */
export class AssistantJournal {
  readonly conversationId: string
  readonly #db: Database
  readonly #access: JournalAccess
  /**
   * Prepared statements by their SQL text. Values are bound and not written into the text, so the
   * map grows with the number of distinct queries, not with the number of calls.
   */
  readonly #statements = new Map<string, Statement<[object]>>()

  /**
   * Without `access` nothing restricts use, and writes run in better-sqlite3's own transactions.
   * Those nest as savepoints, which lets `atomic` be called inside `atomic`, as `#change` does
   * throughout.
   */
  constructor(db: Database, conversationId: string, access?: JournalAccess) {
    this.#db = db
    this.conversationId = conversationId
    this.#access = access ?? { checkAccess: () => {}, write: (work) => db.transaction(work)() }
  }

  /**
   * A throw inside the action rolls back what it wrote. `update` relies on this, and so does the
   * pairing of rows with events.
   */
  atomic<Result>(action: () => Result): Result {
    this.#access.checkAccess()
    return this.#access.write(action)
  }

  has(key: string): boolean {
    return this.#rows('SELECT 1 FROM local_assistant_events WHERE conversation_id = @conversation AND event_key = @key', { key }).length > 0
  }

  /** Does nothing when the conversation has an event with that key. */
  append(type: string, payload: unknown, key: string = randomUUID()): void {
    this.#change(
      `INSERT OR IGNORE INTO local_assistant_events (conversation_id, event_key, type, payload_json, created_at)
      VALUES (@conversation, @key, @type, @json, @now)`,
      { key, type, json: encode(payload) },
    )
  }

  /**
   * `after` is exclusive. The limit is held between 1 and 100, so asking for 500 gives at most 100
   * events, and the caller goes on from the last sequence it received.
   */
  events(after = 0, limit = EVENT_PAGE): AssistantJournalEvent[] {
    return this.#rows<Omit<AssistantJournalEvent, 'payload'> & { json: string }>(
      `SELECT sequence, type, payload_json AS json, created_at AS createdAt FROM local_assistant_events
      WHERE conversation_id = @conversation AND sequence > @after ORDER BY sequence LIMIT @limit`,
      { after, limit: clamp(limit, 1, EVENT_PAGE) },
    ).map(({ sequence, type, json, createdAt }) => ({ sequence, type, payload: JSON.parse(json), createdAt }))
  }

  latestEvent(type: string): AssistantJournalEvent | undefined {
    // `max` without grouping answers one row even when no event matches, with null in it. Null
    // therefore means that there is no such event.
    const [{ sequence } = { sequence: null }] = this.#rows<{ sequence: number | null }>(
      'SELECT max(sequence) AS sequence FROM local_assistant_events WHERE conversation_id = @conversation AND type = @type',
      { type },
    )
    // `events` looks strictly after its cursor, so one less than the found sequence makes that
    // event the first result: for 42 it asks for one event after 41.
    return sequence === null ? undefined : this.events(sequence - 1, 1)[0]
  }

  /** Stores a value as evidence, once, and answers its id. */
  put(value: unknown): string {
    const json = encode(value)
    // The id is the hash of the encoded text, so values that encode alike share one id and the
    // second insert is ignored.
    const id = sha256Hex(json)
    this.#insertEvidence(id, json)
    return id
  }

  /** As `put`, for a list that grows, such as a history: what it shares at its start with an earlier one is not stored again. */
  putList(items: readonly unknown[]): string {
    // Each link holds one item and the id of the link before it, starting from the empty list. For
    // [a, b] there are three links: the empty list, a on top of it, and b on top of a. A link's id
    // thus depends on all the items before it.
    const links = [{ id: sha256Hex('[]'), json: '[]' }]
    for (const lastItem of items) {
      const json = encode({ earlierItems: links.at(-1)!.id, lastItem })
      links.push({ id: sha256Hex(json), json })
    }
    // From the end, until one is there already.
    this.atomic(() => links.toReversed().every(({ id, json }) => this.#insertEvidence(id, json)))
    return links.at(-1)!.id
  }

  /**
   * Reads what `put` and `putList` stored. A record with a text in `earlierItems` is taken for a
   * link and followed back to the start of its list.
   */
  read(id: string): unknown {
    const items: unknown[] = []
    let evidence = this.#readEvidence(id)
    for (; isRecord(evidence) && typeof evidence.earlierItems === 'string'; evidence = this.#readEvidence(evidence.earlierItems)) {
      items.push(evidence.lastItem)
    }
    // The links were walked from the last item to the first, hence the reversal. With no link
    // found, the evidence is the value itself, which also covers the empty list.
    return items.length > 0 ? items.reverse() : evidence
  }

  /**
   * Operations created in the same millisecond keep their order of insertion through `rowid`. A
   * null result is left out of the object instead of being passed on as null.
   */
  operations(requestId: string): AssistantOperation[] {
    return this.#rows<Omit<AssistantOperation, 'resultId' | 'taskIds'> & { resultId: string | null; taskIds: string }>(
      `SELECT id, request_id AS requestId, tool, input_hash AS inputHash, status, result_id AS resultId, task_ids_json AS taskIds
      FROM local_assistant_operations WHERE conversation_id = @conversation AND request_id = @requestId ORDER BY created_at, rowid`,
      { requestId },
    ).map(({ resultId, taskIds, ...operation }) => ({ ...operation, ...(resultId && { resultId }), taskIds: JSON.parse(taskIds) }))
  }

  /** Which reservation a request to the cloud's model was sent under. */
  modelReservation(cloudRequestId: string): { id: string; requestId: string } | undefined {
    return this.#payloads<{ id: string; requestId: string }>(
      `SELECT payload_json FROM local_assistant_events
      WHERE conversation_id = @conversation AND type = 'model.submitted' AND payload_json ->> 'cloudRequestId' = @cloudRequestId`,
      { cloudRequestId },
    )[0]
  }

  /** The latest first. */
  skillReads(): JsonRecord[] {
    return this.#payloads(
      `SELECT payload_json FROM local_assistant_events
      WHERE conversation_id = @conversation AND type = 'skill.loaded' ORDER BY sequence DESC LIMIT ${EVENT_PAGE}`,
    )
  }

  /**
   * Covers all requests of the conversation. Unlike in `operations`, `taskIds` stays the stored
   * JSON text here.
   */
  boundaries(): OperationBoundary[] {
    return this.#rows(
      `SELECT id, request_id AS requestId, tool, status, task_ids_json AS taskIds FROM local_assistant_operations
      WHERE conversation_id = @conversation AND status IN ('declined', 'unknown', 'dispatched', 'prepared') ORDER BY created_at, rowid`,
    )
  }

  /** The changes to the store that the request's operations committed. */
  domainEvidence(requestId: string): JsonRecord[] {
    return this.#payloads(
      `SELECT payload_json FROM local_assistant_events
      WHERE conversation_id = @conversation AND type = 'domain.committed' AND payload_json ->> 'operationId' IN (
        SELECT id FROM local_assistant_operations WHERE conversation_id = @conversation AND request_id = @requestId
      ) ORDER BY sequence`,
      { requestId },
    )
  }

  /**
   * Writes the row, the arguments as evidence and the first event together. The evidence id goes
   * into the event alone, as `inputId`; neither the row nor the returned object has it.
   */
  createOperation(requestId: string, tool: string, inputHash: string, args: unknown): AssistantOperation {
    const operation: AssistantOperation = { id: randomUUID(), requestId, tool, inputHash, status: 'prepared', taskIds: [] }
    this.atomic(() => {
      this.#change(
        `INSERT INTO local_assistant_operations (id, conversation_id, request_id, tool, input_hash, status, created_at, updated_at)
        VALUES (@id, @conversation, @requestId, @tool, @inputHash, 'prepared', @now, @now)`,
        { id: operation.id, requestId, tool, inputHash },
      )
      this.append('operation.prepared', { ...operation, inputId: this.put({ tool, args }) })
    })
    return operation
  }

  /**
   * Stores the status, result and task ids; the other fields of the operation reach the event but
   * not the row. An operation without `resultId` clears the stored one.
   */
  update(operation: AssistantOperation): void {
    const { id, status, resultId = null, taskIds } = operation
    this.atomic(() => {
      const changed = this.#change(
        `UPDATE local_assistant_operations SET status = @status, result_id = @resultId, task_ids_json = @taskIds, updated_at = @now
        WHERE id = @id AND conversation_id = @conversation`,
        { id, status, resultId, taskIds: JSON.stringify(taskIds) },
      )
      // No row matched the id in this conversation. Throwing here undoes the transaction and keeps
      // an event from being written for it.
      if (!changed) throw new Error('AGENT_OPERATION_UNAVAILABLE')
      this.append(`operation.${status}`, operation)
    })
  }

  /**
   * Calls and generations count from the moment they are reserved, while tokens and credits are
   * split into settled and reserved. `total` gives 0 where `sum` would give null, and an aggregate
   * without grouping has one row, so a request without reservations reads as all zeros.
   */
  usage(requestId: string): AssistantUsage {
    return this.#rows<AssistantUsage>(
      `SELECT total(count) FILTER (WHERE kind = 'text') AS textCalls, total(tokens) FILTER (WHERE settled) AS tokens,
        total(count) FILTER (WHERE kind = 'media') AS mediaGenerations, total(credits) FILTER (WHERE settled) AS cloudCredits,
        total(tokens) FILTER (WHERE NOT settled) AS reservedTokens, total(credits) FILTER (WHERE NOT settled) AS reservedCredits
      FROM local_assistant_budget_reservations WHERE conversation_id = @conversation AND request_id = @requestId`,
      { requestId },
    )[0]!
  }

  /** Sets a part of the request's budget aside. One id is charged once, however often it is reserved. */
  reserve(
    requestId: string,
    id: string,
    limits: AssistantSpendingLimits,
    kind: 'text' | 'media',
    tokens: number,
    credits: number,
    count = 1,
  ): void {
    this.atomic(() => {
      const known = this.#rows(
        'SELECT 1 FROM local_assistant_budget_reservations WHERE conversation_id = @conversation AND request_id = @requestId AND id = @id',
        { requestId, id },
      )
      // A known id returns before the limits are looked at, whether it is settled or not, and new
      // amounts for it are ignored. After `release` the id can be reserved anew.
      if (known.length > 0) return
      const used = this.usage(requestId)
      assertWithin(limits, 'textCalls', used.textCalls, kind === 'text' ? count : 0)
      assertWithin(limits, 'mediaGenerations', used.mediaGenerations, kind === 'media' ? count : 0)
      // Open reservations count as spent. With 1000 tokens allowed, 600 settled and 300 reserved,
      // asking for 100 still fits, while 200 makes 1100 and is refused with 100 left.
      assertWithin(limits, 'totalTokens', used.tokens + used.reservedTokens, tokens)
      assertWithin(limits, 'cloudCredits', used.cloudCredits + used.reservedCredits, credits)
      // NaN and negative amounts slip through the comparisons above, since they exceed no limit.
      // This stops them before they are stored.
      assertAmounts(tokens, credits, count)
      const reservation = { requestId, id, kind, tokens, credits, count }
      this.#change(
        `INSERT INTO local_assistant_budget_reservations (conversation_id, request_id, id, kind, tokens, credits, count)
        VALUES (@conversation, @requestId, @id, @kind, @tokens, @credits, @count)`,
        reservation,
      )
      this.append('budget.reserved', reservation)
    })
  }

  /** Gives back what was set aside for a call that has ordered nothing. Answers whether there was anything. */
  release(requestId: string, id: string): boolean {
    return this.atomic(() => {
      const changed = this.#change(
        `DELETE FROM local_assistant_budget_reservations
        WHERE conversation_id = @conversation AND request_id = @requestId AND id = @id AND NOT settled`,
        { requestId, id },
      )
      if (changed) this.append('budget.released', { requestId, id })
      return changed
    })
  }

  /** Replaces a reservation's estimate by what it really cost. Only the first settlement counts. */
  settle(requestId: string, id: string, tokens: number, credits: number): void {
    this.atomic(() => {
      assertAmounts(tokens, credits)
      const settlement = { requestId, id, tokens, credits }
      const changed = this.#change(
        `UPDATE local_assistant_budget_reservations SET tokens = @tokens, credits = @credits, settled = 1
        WHERE conversation_id = @conversation AND request_id = @requestId AND id = @id AND NOT settled`,
        settlement,
      )
      if (changed) this.append('budget.settled', settlement)
    })
  }

  /** Whether it is new. */
  #insertEvidence(id: string, json: string): boolean {
    return this.#change(
      'INSERT OR IGNORE INTO local_assistant_evidence (id, conversation_id, payload_json, created_at) VALUES (@id, @conversation, @json, @now)',
      { id, json },
    )
  }

  #readEvidence(id: string): unknown {
    const found = this.#payloads('SELECT payload_json FROM local_assistant_evidence WHERE conversation_id = @conversation AND id = @id', {
      id,
    })
    // Tests for a missing row and not for an empty value, because a stored null is valid evidence.
    if (found.length === 0) throw new Error('AGENT_EVIDENCE_UNAVAILABLE')
    return found[0]
  }

  #rows<Row>(sql: string, values: object = {}): Row[] {
    this.#access.checkAccess()
    // The conversation is spread in last, so no value passed in can replace it.
    return this.#statement(sql).all({ ...values, conversation: this.conversationId }) as Row[]
  }

  #payloads<Payload = JsonRecord>(sql: string, values?: object): Payload[] {
    return this.#rows<{ payload_json: string }>(sql, values).map((row) => JSON.parse(row.payload_json))
  }

  /** Whether a row changed. */
  #change(sql: string, values: object): boolean {
    // An ignored insert counts as no change, which is how `#insertEvidence` tells new evidence
    // from known.
    return this.atomic(() => this.#statement(sql).run({ ...values, conversation: this.conversationId, now: Date.now() }).changes > 0)
  }

  #statement(sql: string): Statement<[object]> {
    const statement = this.#statements.get(sql) ?? this.#db.prepare<[object]>(sql)
    this.#statements.set(sql, statement)
    return statement
  }
}

/** Says which limit a request has reached, for the model that has to do with less and for the user who sets it. */
export class BudgetExhausted extends Error {
  readonly limit: keyof AssistantBudget

  constructor(limit: keyof AssistantBudget, allowed: number, left: number, asked?: number) {
    const needed = asked === undefined ? '' : ` and this call needs ${asked}`
    super('AGENT_BUDGET_EXHAUSTED', {
      cause: `the user allowed this request ${allowed} ${limit}, ${left} are left${needed}. Ask for less, or tell the user which limit to raise for the next request.`,
    })
    this.limit = limit
  }
}

function assertWithin(limits: AssistantSpendingLimits, limit: keyof AssistantSpendingLimits, used: number, asked: number): void {
  // A limit that is not set allows any amount.
  const allowed = limits[limit] ?? Infinity
  // Reaching the limit exactly is allowed. What is left is shown as 0 and not as a negative number
  // when settled costs have passed it.
  if (used + asked > allowed) throw new BudgetExhausted(limit, allowed, Math.max(allowed - used, 0), asked)
}

/**
 * What is stored and what is hashed both come from here, so a change to this encoding gives the
 * same values new ids.
 */
const encode = (value: unknown) => canonicalJson(evidenceValue(value))

/**
 * Zero is a valid amount; NaN, infinite and negative ones are refused.
 */
function assertAmounts(...amounts: number[]): void {
  if (!amounts.every((amount) => Number.isFinite(amount) && amount >= 0)) throw new Error('AGENT_BUDGET_INVALID')
}
