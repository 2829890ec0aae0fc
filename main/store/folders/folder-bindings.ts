import { realpathSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { Database } from 'better-sqlite3'
import { isRecord } from '#schema/record-reading'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import { LocalSettingsRepository } from '../../db'

const FOLDER_PATH_PREFIX = 'local_workspace.folder_path.v2:'
export const FOLDER_SNAPSHOT_PREFIX = 'local_workspace.filesystem_snapshot.v2:'
const SCOPE_ROOTS_KEY = 'local_workspace.local_scope_roots.v1'
/** Where earlier versions kept one folder path for all accounts. */
const LEGACY_FOLDER_PATH_KEY = 'local_workspace.folder_path'

/** Which workspace folder each account uses, and which folder each local shared workspace belongs to. */
export class FolderBindings {
  readonly #settings: LocalSettingsRepository

  constructor(db: Database) {
    this.#settings = new LocalSettingsRepository(db)
  }

  getFolderPath(userId: string | null): string | null {
    const own = this.#settings.getString(folderPathKey(userId))
    if (own) return own
    const sole = this.getSoleFolderPath()
    if (sole) return sole
    const legacy = this.#settings.getString(LEGACY_FOLDER_PATH_KEY)
    const snapshot = this.#settings.getJson(FOLDER_SNAPSHOT_PREFIX + folderOwner(userId))
    if (!legacy || !isRecord(snapshot) || snapshot.rootPath !== legacy) return null
    this.setFolderPath(userId, legacy)
    return legacy
  }

  hasOwnFolderPath(userId: string | null): boolean {
    return this.#settings.getString(folderPathKey(userId)) !== null
  }

  setFolderPath(userId: string | null, folderPath: string): void {
    this.#settings.setJson(folderPathKey(userId), folderPath)
  }

  /** The folder that every account on this machine uses; null when there are several. */
  getSoleFolderPath(): string | null {
    const [first, ...others] = this.listFolderPaths().map(({ folderPath }) => folderPath)
    if (first === undefined) return this.#settings.getString(LEGACY_FOLDER_PATH_KEY)
    return others.every((other) => sameWorkspaceDirectory(first, other)) ? first : null
  }

  listFolderPaths(): { userId: string | null; folderPath: string }[] {
    return this.#settings.readByPrefix(FOLDER_PATH_PREFIX).flatMap(({ key, value }) => {
      const owner = key.slice(FOLDER_PATH_PREFIX.length)
      return typeof value === 'string' ? [{ userId: owner === ANONYMOUS ? null : owner, folderPath: value }] : []
    })
  }

  /** For every account whose folder is the source, and for the path that earlier versions kept. Returns the paths that were replaced. */
  moveFolderPaths(isSource: (folderPath: string) => boolean, targetRoot: string): string[] {
    const legacy = this.#settings.getString(LEGACY_FOLDER_PATH_KEY)
    const stored = this.listFolderPaths().map(({ userId, folderPath }) => ({ key: folderPathKey(userId), folderPath }))
    if (legacy) stored.push({ key: LEGACY_FOLDER_PATH_KEY, folderPath: legacy })
    const moved = stored.filter(({ folderPath }) => isSource(folderPath))
    for (const { key } of moved) this.#settings.setJson(key, targetRoot)
    return moved.map(({ folderPath }) => folderPath)
  }

  getScopeRoots(): Record<string, string> {
    const stored = this.#settings.getJson(SCOPE_ROOTS_KEY)
    const roots = isRecord(stored) ? Object.entries(stored) : []
    return Object.fromEntries(roots.filter((entry): entry is [string, string] => typeof entry[1] === 'string'))
  }

  setScopeRoots(roots: Record<string, string>): void {
    this.#settings.setJson(SCOPE_ROOTS_KEY, roots)
  }

  findScope(folderPath: string): string | null {
    const scope = Object.entries(this.getScopeRoots()).find(([, root]) => sameWorkspaceDirectory(root, folderPath))
    return scope?.[0] ?? null
  }

  /** The local shared workspace of the account's folder: null when the folder belongs to none, so that no other folder's content shows. */
  findActiveScope(userId: string | null): string | null {
    if (Object.keys(this.getScopeRoots()).length === 0) return LOCAL_SHARED_WORKSPACE_ID
    const folderPath = this.getFolderPath(userId)
    return folderPath && this.findScope(folderPath)
  }
}

const ANONYMOUS = 'anonymous'

function folderPathKey(userId: string | null): string {
  return FOLDER_PATH_PREFIX + folderOwner(userId)
}

export function folderOwner(userId: string | null): string {
  return userId ?? ANONYMOUS
}

/** Whether two paths name one directory, also through links. A folder that is gone is compared by its parent. */
export function sameWorkspaceDirectory(one: string, other: string): boolean {
  if (one === other) return true
  const real =
    realPaths(one, other) ?? realPaths(dirname(one), dirname(other))?.map((parent, index) => join(parent, basename(index ? other : one)))
  return real !== undefined && real[0] === real[1]
}

function realPaths(...paths: string[]): string[] | undefined {
  try {
    return paths.map((path) => realpathSync.native(path))
  } catch {
    return undefined
  }
}
