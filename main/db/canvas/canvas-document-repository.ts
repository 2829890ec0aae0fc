import type { Database } from 'better-sqlite3'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import type { CanvasSaveResult, VersionedCanvasDocument } from '#schema/records/canvas-document'
import { parseJsonObject, readJsonObject } from '../json-column'
import { timestamp } from '../timestamp'

/** Knows no workspaces: callers check that the project is accessible first. */
export class CanvasDocumentRepository {
  readonly #db: Database
  /** When each text was written that is known to be readable: to see whether a large one is takes ten times as long as to write it. */
  readonly #readableSince = new Map<string, string>()

  constructor(db: Database) {
    this.#db = db
  }

  get(projectId: string): JsonRecord | null {
    return this.getSnapshot(projectId)?.document ?? null
  }

  /** Null when the project has no document yet; a stored text that can't be read is an error, so that nobody starts afresh over it. */
  getSnapshot(projectId: string): VersionedCanvasDocument | null {
    const row = this.#db
      .prepare<unknown[], { text: string; revision: number }>(
        'SELECT document_json AS text, revision FROM canvas_documents WHERE project_id = ?',
      )
      .get(projectId)
    if (!row) return null
    const document = parseJsonObject(row.text)
    if (!document) throw unreadable(projectId)
    return { document, revision: row.revision }
  }

  /**
   * Tells versions apart without reading the document; null when the project has none. A document that was deleted and made
   * anew counts its revisions from 1.
   */
  getVersion(projectId: string): { revision: number; updatedAt: string } | null {
    return (
      this.#db
        .prepare<unknown[], { revision: number; updatedAt: string }>(
          `SELECT revision, updated_at AS updatedAt FROM canvas_documents INDEXED BY idx_canvas_documents_version
           WHERE project_id = ?`,
        )
        .get(projectId) ?? null
    )
  }

  /** Whether the document can be read and has the text as a key or a value, told without reading it. */
  holdsText(projectId: string, text: string): boolean {
    const select = this.#db.prepare(
      'SELECT 1 FROM canvas_documents WHERE project_id = ? AND instr(document_json, ?) AND json_valid(document_json)',
    )
    return select.get(projectId, JSON.stringify(text)) !== undefined
  }

  hasNodes(projectId: string): boolean {
    const select = this.#db.prepare(`SELECT 1 FROM canvas_documents WHERE project_id = ? AND instr(document_json, '"windows":[{')`)
    return select.get(projectId) !== undefined
  }

  /**
   * The documents of these projects that may name one of the ids. Reading a large one takes about as long as searching its
   * text for ten ids, so more of them aren't searched for.
   */
  listNaming(projectIds: readonly string[], ids: readonly string[]): { projectId: string; document: JsonRecord }[] {
    const isSearched = ids.length <= 10
    return this.#db
      .prepare<[object], { projectId: string; text: string }>(
        `SELECT project_id AS projectId, document_json AS text FROM canvas_documents
         WHERE project_id IN (SELECT value FROM json_each(@projectIds))
           ${isSearched ? 'AND EXISTS (SELECT 1 FROM json_each(@jsonTexts) WHERE instr(document_json, value))' : ''}`,
      )
      .all({ projectIds: JSON.stringify(projectIds), jsonTexts: JSON.stringify(ids.map((id) => JSON.stringify(id))) })
      .map(({ projectId, text }) => ({ projectId, document: readJsonObject(text) }))
  }

  /** Overwrites whatever revision is stored, but never a text that can't be read. */
  save(projectId: string, document: JsonRecord): VersionedCanvasDocument {
    const { saved, snapshot } = this.saveIfRevision(projectId, document, this.getVersion(projectId)?.revision ?? 0)
    if (!saved || !snapshot) throw new Error(`Canvas document ${projectId} could not be read after save.`)
    return snapshot
  }

  /** Saves only over the revision that the writer has seen; 0 means that it has seen none. A text that can't be read stays. */
  saveIfRevision(projectId: string, document: JsonRecord, expectedRevision: number): CanvasSaveResult {
    const statement =
      expectedRevision === 0
        ? `INSERT INTO canvas_documents (project_id, document_json, updated_at, revision) VALUES (@projectId, @text, @now, 1)
           ON CONFLICT (project_id) DO NOTHING`
        : `UPDATE canvas_documents SET document_json = @text, updated_at = @now, revision = revision + 1
           WHERE project_id = @projectId AND revision = @expectedRevision
             AND (updated_at = @readableSince
               OR CASE WHEN json_valid(document_json) THEN json_type(document_json) = 'object' ELSE 0 END)`
    const [now, readableSince] = [timestamp(), this.#readableSince.get(projectId) ?? null]
    const { changes } = this.#db.prepare(statement).run({ projectId, text: toDocumentText(document), now, expectedRevision, readableSince })
    if (changes !== 1) return { saved: false, snapshot: this.getSnapshot(projectId) }
    this.#readableSince.set(projectId, now)
    return { saved: true, snapshot: { document, revision: expectedRevision + 1 } }
  }

  delete(projectId: string): void {
    this.#db.prepare('DELETE FROM canvas_documents WHERE project_id = ?').run(projectId)
  }
}

function toDocumentText(document: unknown): string {
  if (!isRecord(document)) throw new Error('Canvas document must be a JSON object.')
  return JSON.stringify(document)
}

function unreadable(projectId: string): Error {
  return new Error(`[CANVAS_DOCUMENT_UNREADABLE] The stored canvas document of project ${projectId} can't be read. It was left as it is.`)
}
