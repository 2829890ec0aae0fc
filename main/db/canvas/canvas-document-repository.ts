import { randomUUID } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import type { CanvasNews } from '#schema/canvas/canvas-changes'
import { parseJson } from '#schema/large-json'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import { createTextsKeeper } from '#schema/repeated-texts'
import type { CanvasSaveResult, VersionedCanvasDocument } from '#schema/records/canvas-document'
import { parseJsonObject } from '../json-column'
import { timestamp } from '../timestamp'
import { applyChangedParts, type ChangedPart, findChangedParts, findPartsInSteps, joinChangedParts, readPart } from './changed-parts'

/** A smaller text is written about as quickly as what has changed in it. */
const LARGE_BYTES = 200_000
/** A text can't be much longer than 500 million characters, and the whole of a long one is only read or written at once. */
const LONGEST_TEXT = 16_000_000
/** About a megabyte. */
const PARTS_PER_STEP = 50
/** What is stored as the text of a longer document: all of it is in its parts. */
const IN_PARTS = { windows: [], connections: [], groups: [] }
const IN_PARTS_TEXT = JSON.stringify(IN_PARTS)

/** In place of the key of a project's document. */
const BERTH = 'canvas-on-its-way'

interface Version {
  revision: number
  updatedAt: string
}

/**
 * A document is stored as one text. After the edits of a large one, only the parts that differ are written, beside that text,
 * until they would make up half of it. A very large one has nothing but parts. No other code may read or write either of the two tables.
 *
 * Knows no workspaces: callers check that the project is accessible first.
 */
export class CanvasDocumentRepository {
  readonly #db: Database
  /** When each document was written that is known to be readable: to see whether a large one is takes ten times as long as to write it. */
  readonly #readableSince = new Map<string, string>()
  #hasCleared = false

  constructor(db: Database) {
    this.#db = db
  }

  get(projectId: string): JsonRecord | null {
    return this.getSnapshot(projectId)?.document ?? null
  }

  /** Null when the project has no document yet; a stored text that can't be read is an error, so that nobody starts afresh over it. */
  getSnapshot(projectId: string): VersionedCanvasDocument | null {
    const version = this.getVersion(projectId)
    if (!version) return null
    const document = this.#read(projectId)
    if (!document) throw unreadable(projectId)
    this.#readableSince.set(projectId, version.updatedAt)
    return { document, revision: version.revision }
  }

  /**
   * Tells versions apart without reading the document; null when the project has none. A document that was deleted and made
   * anew counts its revisions from 1.
   */
  getVersion(projectId: string): Version | null {
    const select = (from: string) =>
      this.#db.prepare<[string], Version>(`SELECT revision, updated_at AS updatedAt FROM ${from}`).get(projectId)
    return (
      select(`canvas_document_changes WHERE project_id = ? AND list = '' AND entity_id = ''`) ??
      select('canvas_documents INDEXED BY idx_canvas_documents_version WHERE project_id = ?') ??
      null
    )
  }

  /** As `get`, with time for other work wherever it yields. Undefined when something else was stored meanwhile. */
  *getInSteps(projectId: string): Generator<void, JsonRecord | null | undefined> {
    const version = this.getVersion(projectId)
    const document = version && (yield* this.#readInSteps(projectId))
    const now = this.getVersion(projectId)
    if (version?.revision !== now?.revision || version?.updatedAt !== now?.updatedAt) return undefined
    if (version && !document) throw unreadable(projectId)
    return document
  }

  /** Told without reading any of it. */
  getStoredBytes(projectId: string): number {
    const select = `SELECT (SELECT total(octet_length(document_json)) FROM canvas_documents WHERE project_id = @projectId)
      + (SELECT total(octet_length(value_json)) FROM canvas_document_changes WHERE project_id = @projectId)`
    return this.#db.prepare<[object], number>(select).pluck().get({ projectId }) ?? 0
  }

  /** What has changed since that revision. Null when only the whole document tells. */
  getNews(projectId: string, revision: number): CanvasNews | null {
    const version = this.getVersion(projectId)
    const parts = this.#db
      .prepare<[string, number, number], ChangedPart>(
        `SELECT list, entity_id AS entityId, value_json AS text FROM canvas_document_changes AS change
         WHERE project_id = ? AND revision > ? AND EXISTS (
           SELECT 1 FROM canvas_documents AS whole INDEXED BY idx_canvas_documents_version
           WHERE whole.project_id = change.project_id AND whole.revision <= ?)`,
      )
      .all(projectId, revision, revision)
    const changes = joinChangedParts(parts.map(readPart))
    return version && changes ? { changes, revision: version.revision } : null
  }

  /** Whether the document can be read and may have the text as a key or a value, told without reading it. */
  holdsText(projectId: string, text: string): boolean {
    const select = this.#db.prepare(
      `SELECT 1 FROM canvas_documents WHERE project_id = @projectId AND CASE WHEN ${mayName('@text')} THEN json_valid(document_json) END`,
    )
    return select.get({ projectId, text: JSON.stringify(text) }) !== undefined
  }

  hasNodes(projectId: string): boolean {
    const select = this.#db.prepare<[string], number>(
      `SELECT coalesce(
         (SELECT value_json <> '[]' FROM canvas_document_changes AS change
          WHERE change.project_id = canvas_documents.project_id AND list = 'windows' AND entity_id = ''),
         instr(document_json, '"windows":[{'))
       FROM canvas_documents WHERE project_id = ?`,
    )
    return Boolean(select.pluck().get(projectId))
  }

  /**
   * The documents of these projects that may name one of the ids. Reading a large one takes about as long as searching its
   * text for ten ids, so more of them aren't searched for.
   */
  listNaming(projectIds: readonly string[], ids: readonly string[]): { projectId: string; document: JsonRecord }[] {
    const isSearched = ids.length <= 10
    return this.#db
      .prepare<[object], string>(
        `SELECT project_id FROM canvas_documents
         WHERE project_id IN (SELECT value FROM json_each(@projectIds))
           ${isSearched ? `AND EXISTS (SELECT 1 FROM json_each(@jsonTexts) WHERE ${mayName('value')})` : ''}`,
      )
      .pluck()
      .all({ projectIds: JSON.stringify(projectIds), jsonTexts: JSON.stringify(ids.map((id) => JSON.stringify(id))) })
      .map((projectId) => ({ projectId, document: this.#read(projectId) ?? {} }))
  }

  /** Overwrites whatever revision is stored, but never a text that can't be read. */
  save(projectId: string, document: JsonRecord): VersionedCanvasDocument {
    const { saved, snapshot } = this.saveIfRevision(projectId, document, this.getVersion(projectId)?.revision ?? 0)
    if (!saved || !snapshot) throw new Error(`Canvas document ${projectId} could not be read after save.`)
    return snapshot
  }

  /**
   * For a document that is saved later, with time for other work wherever it yields. Writing a very large one takes too long for one
   * transaction, so its parts go under a project that nobody sees, and change their project when the document is saved.
   */
  *prepareContent(document: JsonRecord): Generator<void, DocumentContent> {
    const parts = (yield* findPartsInSteps(IN_PARTS, document, Number.POSITIVE_INFINITY)) ?? []
    if (parts.reduce((sum, { text }) => sum + text.length, 0) <= LONGEST_TEXT) return toContent(document)
    const content = { text: IN_PARTS_TEXT, parts: [], berthId: this.#makeBerth() }
    try {
      for (let start = 0; start < parts.length; start += PARTS_PER_STEP) {
        yield
        this.#db.transaction(() =>
          this.#writeParts(content.berthId, parts.slice(start, start + PARTS_PER_STEP), { revision: 1, updatedAt: timestamp() }),
        )()
      }
    } catch (error) {
      this.discardContent(content)
      throw error
    }
    return content
  }

  /** Of a document that isn't saved after all: each attempt would leave a whole serial behind. Does nothing once it is saved. */
  discardContent({ berthId }: DocumentContent): void {
    if (berthId !== undefined) this.#db.prepare('DELETE FROM projects WHERE id = ?').run(berthId)
  }

  #makeBerth(): string {
    // Of a program that was killed.
    if (!this.#hasCleared) this.#db.prepare('DELETE FROM projects WHERE document_storage_key = ?').run(BERTH)
    this.#hasCleared = true
    const id = randomUUID()
    const now = timestamp()
    this.#db.transaction(() => {
      this.#db
        .prepare(
          `INSERT INTO projects (id, name, document_storage_key, created_at, updated_at, deleted_at) VALUES (@id, '', @key, @now, @now, @now)`,
        )
        .run({ id, key: BERTH, now })
      this.#writeWhole(id, { text: IN_PARTS_TEXT, parts: [] }, { revision: 1, updatedAt: now })
    })()
    return id
  }

  /** Saves only over the revision that the writer has seen; 0 means that it has seen none. A text that can't be read stays. */
  saveIfRevision(projectId: string, document: JsonRecord, expectedRevision: number, content = toContent(document)): CanvasSaveResult {
    const [now, revision] = [timestamp(), expectedRevision + 1]
    const save = this.#db.transaction(() => {
      const version = this.getVersion(projectId)
      if ((version?.revision ?? 0) !== expectedRevision || (version && !this.#isReadable(projectId, version))) return false
      this.#writeWhole(projectId, content, { revision, updatedAt: now })
      return true
    })
    if (!save()) return { saved: false, snapshot: this.getSnapshot(projectId) }
    this.#readableSince.set(projectId, now)
    return { saved: true, snapshot: { document, revision } }
  }

  /**
   * The same for a writer that knows what is stored at that revision: of a large document, only what differs is written. Answers the
   * new one as it is stored, which shares all else with the former. Undefined when nothing was saved, since too much is different.
   */
  saveChanges(projectId: string, stored: JsonRecord, document: JsonRecord, expectedRevision: number): JsonRecord | undefined {
    const save = this.#db.transaction(() => {
      const sizes = this.#getSizes(projectId)
      if (!sizes || this.getVersion(projectId)?.revision !== expectedRevision) return undefined
      const isInParts = sizes.whole === IN_PARTS_TEXT.length
      const parts = findChangedParts(stored, document, isInParts ? Number.POSITIVE_INFINITY : sizes.whole / 2 - sizes.changes)
      const after = parts && applyChangedParts(stored, parts.map(readPart))
      if (!parts || !after) return undefined
      const version = { revision: expectedRevision + 1, updatedAt: timestamp() }
      if (sizes.whole < LARGE_BYTES && !isInParts) this.#writeWhole(projectId, { text: JSON.stringify(after), parts: [] }, version)
      else this.#writeParts(projectId, parts, version)
      this.#readableSince.set(projectId, version.updatedAt)
      return after
    })
    return save()
  }

  delete(projectId: string): void {
    this.#db.prepare('DELETE FROM canvas_documents WHERE project_id = ?').run(projectId)
  }

  /** Makes each document one text again, for whoever copies its row. Its version stays. */
  joinChanges(): void {
    const list = this.#db.prepare<[], string>('SELECT DISTINCT project_id FROM canvas_document_changes').pluck()
    this.#db.transaction(() => {
      for (const projectId of list.all()) {
        const version = this.getVersion(projectId)
        if (version) this.#writeWhole(projectId, { text: JSON.stringify(this.get(projectId)), parts: [] }, version)
      }
    })()
  }

  /** Null when it can't be read. */
  #read(projectId: string): JsonRecord | null {
    const text = this.#db.prepare<[string], string>('SELECT document_json FROM canvas_documents WHERE project_id = ?').pluck()
    const parts = this.#db.prepare<[string], ChangedPart>(
      'SELECT list, entity_id AS entityId, value_json AS text FROM canvas_document_changes WHERE project_id = ?',
    )
    const whole = parseJsonObject(text.get(projectId) ?? null)
    const document = (whole && applyChangedParts(whole, parts.all(projectId).map(readPart))) ?? null
    return createTextsKeeper()(document)
  }

  /** The same, at almost twice the computing time. */
  *#readInSteps(projectId: string): Generator<void, JsonRecord | null> {
    const bytes = this.#db
      .prepare<[string], Uint8Array>('SELECT CAST(document_json AS BLOB) FROM canvas_documents WHERE project_id = ?')
      .pluck()
      .get(projectId)
    const ids = this.#db.prepare<[string], number>('SELECT rowid FROM canvas_document_changes WHERE project_id = ?').pluck().all(projectId)
    const select = this.#db.prepare<[number], ChangedPart>(
      'SELECT list, entity_id AS entityId, value_json AS text FROM canvas_document_changes WHERE rowid = ?',
    )
    const keepTextsOnce = createTextsKeeper()
    const parts: ReturnType<typeof readPart>[] = []
    for (const [index, id] of ids.entries()) {
      const part = select.get(id)
      if (part) parts.push(keepTextsOnce(readPart(part)))
      if (index % PARTS_PER_STEP === 0) yield
    }
    try {
      const whole = bytes && (yield* parseJson(bytes))
      return (isRecord(whole) && applyChangedParts(whole, parts)) || null
    } catch (error) {
      if (error instanceof SyntaxError) return null
      throw error
    }
  }

  #isReadable(projectId: string, { updatedAt }: Version): boolean {
    if (this.#readableSince.get(projectId) === updatedAt) return true
    const select = this.#db.prepare<[string], number>(
      `SELECT CASE WHEN json_valid(document_json) THEN json_type(document_json) = 'object' ELSE 0 END
         AND NOT EXISTS (SELECT 1 FROM canvas_document_changes AS change
           WHERE change.project_id = canvas_documents.project_id AND NOT json_valid(value_json))
       FROM canvas_documents WHERE project_id = ?`,
    )
    return select.pluck().get(projectId) === 1
  }

  /** Without reading the texts. The changes of a document that is only stored in parts don't count. */
  #getSizes(projectId: string): { whole: number; changes: number } | undefined {
    return this.#db
      .prepare<[object], { whole: number; changes: number }>(
        `SELECT octet_length(document_json) AS whole, coalesce((SELECT sum(octet_length(value_json)) FROM canvas_document_changes AS change
           WHERE change.project_id = canvas_documents.project_id AND octet_length(document_json) <> @inParts), 0) AS changes
         FROM canvas_documents WHERE project_id = @projectId`,
      )
      .get({ projectId, inParts: IN_PARTS_TEXT.length })
  }

  #writeWhole(projectId: string, { text, parts, berthId }: DocumentContent, { revision, updatedAt }: Version): void {
    this.#db
      .prepare(
        `INSERT INTO canvas_documents (project_id, document_json, updated_at, revision) VALUES (@projectId, @text, @updatedAt, @revision)
         ON CONFLICT (project_id) DO UPDATE SET document_json = @text, updated_at = @updatedAt, revision = @revision`,
      )
      .run({ projectId, text, updatedAt, revision })
    this.#db.prepare('DELETE FROM canvas_document_changes WHERE project_id = ?').run(projectId)
    this.#writeParts(projectId, parts, { revision, updatedAt })
    if (berthId === undefined) return
    this.#db
      .prepare(
        'UPDATE canvas_document_changes SET project_id = @projectId, revision = @revision, updated_at = @updatedAt WHERE project_id = @berthId',
      )
      .run({ projectId, berthId, revision, updatedAt })
    this.discardContent({ text, parts, berthId })
  }

  #writeParts(projectId: string, parts: readonly ChangedPart[], { revision, updatedAt }: Version): void {
    const write = this.#db.prepare(
      `INSERT INTO canvas_document_changes (project_id, list, entity_id, revision, updated_at, value_json)
       VALUES (@projectId, @list, @entityId, @revision, @updatedAt, @text)
       ON CONFLICT (project_id, list, entity_id) DO UPDATE SET revision = @revision, updated_at = @updatedAt, value_json = @text`,
    )
    const forget = this.#db.prepare(
      `DELETE FROM canvas_document_changes WHERE project_id = @projectId AND list = @list AND entity_id <> ''
         AND entity_id NOT IN (SELECT value FROM json_each(@text))`,
    )
    for (const part of parts) {
      write.run({ ...part, projectId, revision, updatedAt })
      if (part.list !== '' && part.entityId === '') forget.run({ ...part, projectId })
    }
  }
}

/** A condition on a row of `canvas_documents`. Also true for what was changed or deleted since. */
function mayName(jsonText: string): string {
  return `(instr(document_json, ${jsonText}) OR EXISTS (SELECT 1 FROM canvas_document_changes AS change
    WHERE change.project_id = canvas_documents.project_id AND instr(value_json, ${jsonText})))`
}

/** What is stored of a document. */
export interface DocumentContent {
  text: string
  parts: readonly ChangedPart[]
  /** Where its parts have been written already. */
  berthId?: string
}

function toContent(document: unknown): DocumentContent {
  if (!isRecord(document)) throw new Error('Canvas document must be a JSON object.')
  const text = stringify(document)
  const parts =
    text === undefined || text.length > LONGEST_TEXT ? findChangedParts(IN_PARTS, document, Number.POSITIVE_INFINITY) : undefined
  if (parts) return { text: IN_PARTS_TEXT, parts }
  if (text === undefined) throw new Error('The canvas document is too long to be stored.')
  return { text, parts: [] }
}

/** Undefined for more than a text can hold. */
function stringify(document: JsonRecord): string | undefined {
  try {
    return JSON.stringify(document)
  } catch (error) {
    if (error instanceof RangeError) return undefined
    throw error
  }
}

function unreadable(projectId: string): Error {
  return new Error(`[CANVAS_DOCUMENT_UNREADABLE] The stored canvas document of project ${projectId} can't be read. It was left as it is.`)
}
