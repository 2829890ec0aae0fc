import { relative, sep } from 'node:path'
import type { LocalStore } from '../../store'
import { type EntityKind, workspaceMarkerName, type WorkspaceScope, type WorkspaceSnapshot } from '../formats'
import { entityIdentity, type FolderRecord, toFolderRecords, toSnapshotEntries } from './capture'

/** How much smaller the changes must be than all of it. */
const MIN_SAVING = 4

/** Each entity's folder as it was when the store and that folder last agreed. Folders are named by their whole paths. */
export class Baseline {
  readonly #root: Pick<WorkspaceSnapshot, 'rootPath' | 'workspaceId'> | undefined
  readonly #records = new Map<string, FolderRecord>()
  readonly #directories = new Map<string, string>()
  /** All that the store changed before this time is in the folder. */
  #capturedAt: string
  #isSaved: boolean
  /** Since all of it was saved. */
  readonly #changed = new Set<string>()
  #savedRevision: string | undefined

  /** Without a root it stands for no folder. */
  constructor(root?: Pick<WorkspaceSnapshot, 'rootPath' | 'workspaceId'>, stored?: WorkspaceSnapshot) {
    this.#root = root
    this.#capturedAt = stored?.capturedAt ?? new Date(0).toISOString()
    for (const [directory, record] of stored ? toFolderRecords(stored) : []) this.set(directory, record)
    this.#isSaved = stored !== undefined
  }

  get(directory: string): FolderRecord | undefined {
    return this.#records.get(directory)
  }

  list(): [directory: string, record: FolderRecord][] {
    return [...this.#records]
  }

  findDirectory(kind: EntityKind, id: string): string | undefined {
    return this.#directories.get(entityIdentity(kind, id))
  }

  holdsEntitiesOf(scope: WorkspaceScope): boolean {
    for (const directory of this.#records.keys()) if (directory.startsWith(scope.rootPath + sep)) return true
    return false
  }

  /** Also for a time that can't be read. */
  isOlderThan(time: string): boolean {
    return !(Date.parse(time) < Date.parse(this.#capturedAt))
  }

  /** The entity is no longer known at another place. */
  set(directory: string, record: FolderRecord): void {
    this.forget(directory)
    if (record.id !== undefined) {
      const former = this.findDirectory(record.kind, record.id)
      if (former) this.forget(former)
      this.#directories.set(entityIdentity(record.kind, record.id), directory)
    }
    this.#records.set(directory, record)
    this.#changed.add(directory)
    this.#isSaved = false
  }

  /** For a folder that the studio has given its entity's name. */
  move(source: string, target: string): void {
    const record = this.get(source)
    if (!record) return
    const { formerName: _name, ...named } = record
    this.forget(source)
    this.set(target, named)
    if (record.id !== undefined) this.set(source, { kind: record.kind, entries: new Map(), formerId: record.id })
  }

  forget(directory: string): void {
    const record = this.get(directory)
    if (!record) return
    if (record.id !== undefined) this.#directories.delete(entityIdentity(record.kind, record.id))
    this.#records.delete(directory)
    this.#changed.add(directory)
    this.#isSaved = false
  }

  advanceTo(capturedAt: string): void {
    this.#capturedAt = capturedAt
    this.#isSaved = false
  }

  /** For the account that is active. What the others have stored stays as it is. */
  save(store: LocalStore): void {
    if (this.#isSaved || !this.#root) return
    if (!this.#saveChanges(store, this.#root.rootPath)) {
      const entries = toSnapshotEntries(this.#root.rootPath, this.#records)
      const snapshot = { version: 1, ...this.#root, capturedAt: this.#capturedAt, entries }
      this.#savedRevision = store.workspaces.setLocalWorkspaceFolderSnapshot(snapshot)
      this.#changed.clear()
    }
    this.#isSaved = true
  }

  /** False when all of it has to be saved, or may as well be. */
  #saveChanges(store: LocalStore, rootPath: string): boolean {
    if (this.#savedRevision === undefined) return false
    const changed = new Map([...this.#records].filter(([directory]) => this.#changed.has(directory)))
    if (countEntries(changed) * MIN_SAVING > countEntries(this.#records)) return false
    return store.workspaces.updateLocalWorkspaceFolderSnapshot(this.#savedRevision, {
      capturedAt: this.#capturedAt,
      replacedPaths: [workspaceMarkerName, ...[...this.#changed].map((directory) => relative(rootPath, directory))],
      entries: toSnapshotEntries(rootPath, changed),
    })
  }
}

function countEntries(records: ReadonlyMap<string, FolderRecord>): number {
  return [...records.values()].reduce((sum, { entries }) => sum + entries.size + 1, 0)
}
