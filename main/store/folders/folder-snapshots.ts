import { randomUUID } from 'node:crypto'
import { sep } from 'node:path'
import { isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'
import type { LocalSettingsRepository } from '../../db'
import { FOLDER_SNAPSHOT_PREFIX, folderOwner } from './folder-bindings'

/** What differs from the snapshot that was stored last. Each update holds all of it. */
export type FolderSnapshotUpdate = {
  capturedAt: string
  /** From the root. Nothing counts any more that the stored snapshot has there or inside. */
  replacedPaths: string[]
  entries: object[]
}

const UPDATE_PREFIX = 'local_workspace.filesystem_snapshot_update.v1:'

/**
 * What each account's workspace folder held when the store last agreed with it. After years of work that is a list of tens of
 * thousands of files, so a change of a few of them is kept beside it.
 */
export class FolderSnapshots {
  readonly #settings: LocalSettingsRepository
  /** Of the snapshots that this process has stored, by owner. */
  readonly #revisions = new Map<string, string>()
  /** As they are stored, by owner: a start asks several times. */
  readonly #known = new Map<string, unknown>()

  constructor(settings: LocalSettingsRepository) {
    this.#settings = settings
  }

  /** The answer is shared, so nobody changes it. */
  get(userId: string | null): unknown {
    const owner = folderOwner(userId)
    if (!this.#known.has(owner)) this.#known.set(owner, this.#withUpdate(owner, this.#settings.getJson(FOLDER_SNAPSHOT_PREFIX + owner)))
    return this.#known.get(owner)
  }

  /** Answers the revision that an update must name. */
  set(userId: string | null, snapshot: JsonRecord | null): string {
    return this.#set(folderOwner(userId), snapshot)
  }

  /** False when another snapshot has been stored since. */
  update(userId: string | null, revision: string, update: FolderSnapshotUpdate): boolean {
    const owner = folderOwner(userId)
    if (this.#revisions.get(owner) !== revision) return false
    this.#known.delete(owner)
    this.#settings.setJson(UPDATE_PREFIX + owner, { revision, ...update })
    return true
  }

  /** Leaves those alone for which there is no answer. */
  rewrite(change: (snapshot: JsonRecord) => JsonRecord | undefined): void {
    for (const { key, value } of this.#settings.readByPrefix(FOLDER_SNAPSHOT_PREFIX)) {
      const owner = key.slice(FOLDER_SNAPSHOT_PREFIX.length)
      const snapshot = this.#withUpdate(owner, value)
      const changed = isRecord(snapshot) && change(snapshot)
      if (changed) this.#set(owner, changed)
    }
  }

  #set(owner: string, snapshot: JsonRecord | null): string {
    const revision = randomUUID()
    this.#known.delete(owner)
    if (snapshot) this.#settings.setJson(FOLDER_SNAPSHOT_PREFIX + owner, { ...snapshot, revision })
    else this.#settings.delete(FOLDER_SNAPSHOT_PREFIX + owner)
    this.#revisions.set(owner, revision)
    return revision
  }

  /** An update of another snapshot says nothing about this one, which an earlier version of the program may have stored. */
  #withUpdate(owner: string, stored: unknown): unknown {
    if (!isRecord(stored) || stored.revision === undefined) return stored
    const { revision, ...snapshot } = stored
    const update = toRecord(this.#settings.getJson(UPDATE_PREFIX + owner))
    if (update.revision !== revision) return snapshot
    const replaced = new Set(toList(update.replacedPaths))
    const kept = toList(snapshot.entries).filter((entry) => !isInsideOne(replaced, String(toRecord(entry).relativePath)))
    return { ...snapshot, capturedAt: update.capturedAt, entries: [...kept, ...toList(update.entries)] }
  }
}

function isInsideOne(folders: ReadonlySet<unknown>, path: string): boolean {
  for (let end = path.length; end > 0; end = path.lastIndexOf(sep, end - 1)) if (folders.has(path.slice(0, end))) return true
  return false
}
