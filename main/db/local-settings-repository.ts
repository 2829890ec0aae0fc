/*
 * Keeps settings as JSON text in local_settings and reads them back by key or by prefix. The typed
 * getters go through getJson and turn a value of another type into null, without converting it: a
 * stored 3 is null to getString.
 */
import type { Database } from 'better-sqlite3'
import { timestamp } from './timestamp'

/** The machine's settings: one JSON value a key. A value that can't be read counts as not set. */
export class LocalSettingsRepository {
  readonly #db: Database

  constructor(db: Database) {
    this.#db = db
  }

  getString(key: string): string | null {
    const value = this.getJson(key)
    return typeof value === 'string' ? value : null
  }

  getBoolean(key: string): boolean | null {
    const value = this.getJson(key)
    return typeof value === 'boolean' ? value : null
  }

  getJson(key: string): unknown {
    // SQLite drops invalid text before JSON.parse sees it, so a damaged row looks the same as a
    // missing one and nothing throws.
    const text = this.#db
      .prepare<[string], string>('SELECT value_json FROM local_settings WHERE key = ? AND json_valid(value_json)')
      .pluck()
      .get(key)
    return text === undefined ? null : JSON.parse(text)
  }

  /** The settings whose key begins so; values that can't be read are left out. */
  readByPrefix(prefix: string): { key: string; value: unknown }[] {
    // Comparing with substr takes the prefix literally, where LIKE would treat _ and % as
    // wildcards; an empty prefix matches every key.
    return this.#db
      .prepare<[object], { key: string; text: string }>(
        `SELECT key, value_json AS text FROM local_settings
        WHERE substr(key, 1, length(@prefix)) = @prefix AND json_valid(value_json) ORDER BY key`,
      )
      .all({ prefix })
      .map(({ key, text }) => ({ key, value: JSON.parse(text) }))
  }

  /**
   * Undefined has no JSON text, so it is stored as null. The getters then can't tell it from a
   * missing key, but readByPrefix still lists it.
   */
  setJson(key: string, value: unknown): void {
    this.#db
      .prepare(
        `INSERT INTO local_settings (key, value_json, updated_at) VALUES (?, ?, ?)
        ON CONFLICT (key) DO UPDATE SET value_json = excluded.value_json, updated_at = excluded.updated_at`,
      )
      .run(key, JSON.stringify(value ?? null), timestamp())
  }

  delete(key: string): void {
    this.#db.prepare('DELETE FROM local_settings WHERE key = ?').run(key)
  }
}
