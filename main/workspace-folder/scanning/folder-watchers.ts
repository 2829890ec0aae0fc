import { type FSWatcher, watch } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import {
  entityDirectoryKind,
  isIgnoredName,
  projectsDirectoryName,
  scopeMarkerName,
  workspaceMarkerName,
  type WorkspaceScope,
  worldAssetDirectoryNames,
  worldsDirectoryName,
} from '../formats'
import { errorCode } from '../paths'
import { listTrashCategories } from '../structure/folder-structure'
import { type PendingChanges, SCAN_DELAY_MS } from './pending-changes'

const WATCHES_WHOLE_WORLDS = process.platform === 'win32'

/**
 * Notes what happens on disk. It can't tell the service's own writes from others: a scan finds that they changed nothing.
 * A world's folder is watched with all that lies beneath it on Windows alone, which renames no folder while one inside it is watched.
 * On Linux that takes a watch for every file.
 */
export class FolderWatchers {
  readonly #pending: PendingChanges
  readonly #onRecycleBinChange: () => void
  readonly #watchers = new Map<string, FSWatcher>()
  #recycleBinTimer: NodeJS.Timeout | undefined
  #hasToldRefusal = false

  constructor(pending: PendingChanges, onRecycleBinChange: () => void) {
    this.#pending = pending
    this.#onRecycleBinChange = onRecycleBinChange
  }

  /** Watches these and no others. */
  refresh(rootPath: string, scopes: readonly WorkspaceScope[], entityFolders: readonly string[]): void {
    const former = new Map(this.#watchers)
    const layout = [
      workspaceMarkerName,
      scopeMarkerName,
      projectsDirectoryName,
      worldsDirectoryName,
      ...scopes.map((scope) => scope.relativeRoot),
    ]
    this.#watch(dirname(rootPath), (name) => name === basename(rootPath) && this.#pending.requestFullScan())
    this.#watch(rootPath, (name) => layout.includes(name) && this.#pending.requestFullScan())
    for (const scope of scopes) {
      this.#watch(scope.rootPath, (name) => {
        if (layout.includes(name)) this.#pending.requestFullScan()
        else if (entityDirectoryKind(name)) this.#pending.noteFolderName(join(scope.rootPath, name))
      })
      for (const category of listTrashCategories(scope)) this.#watch(category, () => this.#noteRecycleBinChange())
    }
    for (const directory of entityFolders) this.watchEntity(directory)
    for (const [folder, watcher] of former) if (this.#watchers.get(folder) === watcher) this.#unwatch(folder)
  }

  watchEntity(directory: string): void {
    const recursive = WATCHES_WHOLE_WORLDS && entityDirectoryKind(directory) === 'world'
    for (const folder of listWatchedFolders(directory)) this.#watch(folder, () => this.#pending.noteChangeIn(directory), recursive)
  }

  /** Windows moves no folder while one inside it is watched. */
  unwatchEntity(directory: string): void {
    for (const folder of listWatchedFolders(directory)) this.#unwatch(folder)
  }

  close(): void {
    clearTimeout(this.#recycleBinTimer)
    for (const folder of this.#watchers.keys()) this.#unwatch(folder)
  }

  /** Always anew, since another folder may have got the path. */
  #watch(folder: string, onChange: (name: string) => unknown, recursive = false): void {
    try {
      const watcher = watch(folder, { persistent: false, recursive }, (_event, name) => {
        if (!name) this.#pending.requestFullScan()
        else if (!isIgnoredName(basename(name))) onChange(name)
      })
      watcher.on('error', () => this.#pending.requestFullScan())
      this.#unwatch(folder)
      this.#watchers.set(folder, watcher)
    } catch (error) {
      if (errorCode(error) === 'ENOENT' || this.#hasToldRefusal) return
      this.#hasToldRefusal = true
      console.warn('[TovanStudio][local-workspace] A folder cannot be watched. What changes there shows after a rescan.', error)
    }
  }

  #unwatch(folder: string): void {
    this.#watchers.get(folder)?.close()
    this.#watchers.delete(folder)
  }

  #noteRecycleBinChange(): void {
    clearTimeout(this.#recycleBinTimer)
    this.#recycleBinTimer = setTimeout(this.#onRecycleBinChange, SCAN_DELAY_MS).unref()
  }
}

function listWatchedFolders(directory: string): string[] {
  const inner = entityDirectoryKind(directory) === 'world' && !WATCHES_WHOLE_WORLDS ? Object.values(worldAssetDirectoryNames) : []
  return [directory, ...inner.map((name) => join(directory, name))]
}
