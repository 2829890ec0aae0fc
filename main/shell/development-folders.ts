import { createHash } from 'node:crypto'
import { existsSync, readdirSync, realpathSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'

const DEVELOPMENT_ROOT = ['@tovan-studio', 'dev']

interface DevelopmentFolders {
  appDataDir: string
  workspaceDirectory: string
}

/** Each source checkout keeps its data apart from the others and from the installed program. */
export function resolveDevelopmentUserDataDirectory(folders: DevelopmentFolders & { explicitDirectory: string | undefined }): string {
  const { appDataDir, explicitDirectory, workspaceDirectory } = folders
  const explicit = explicitDirectory?.trim()
  if (explicit) return resolve(workspaceDirectory, explicit)
  const [folder, asTyped] = [realPath(workspaceDirectory), resolve(workspaceDirectory)].map((path) =>
    join(appDataDir, ...DEVELOPMENT_ROOT, 'worktrees', developmentWorkspaceKey(path)),
  ) as [string, string]
  // Earlier versions went by the path as it was typed, and the user's work may lie there.
  return !existsSync(folder) && existsSync(asTyped) ? asTyped : folder
}

/** Beside the own data folder, and where other checkouts and the installed program have theirs. Not all of them are the studio's. */
export function listOtherDataFolders(appDataDir: string, ownDirectory: string): string[] {
  const parents = new Set([dirname(ownDirectory), appDataDir, join(appDataDir, ...DEVELOPMENT_ROOT, 'worktrees')])
  return [...parents].flatMap(listFolders)
}

/** One that isn't there, or that this user may not list, has none. */
function listFolders(parent: string): string[] {
  try {
    return readdirSync(parent, { withFileTypes: true }).flatMap((entry) => (entry.isDirectory() ? join(parent, entry.name) : []))
  } catch {
    return []
  }
}

/** An empty folder to go on working in while the usual data can't be opened. */
export function createRecoveryDevelopmentUserDataDirectory(
  folders: DevelopmentFolders & { incidentId: string | null; migrationVersion: string | null },
): string {
  const { appDataDir, incidentId, migrationVersion, workspaceDirectory } = folders
  const name = `${safePathSegment(migrationVersion ?? 'unknown-schema')}-${safePathSegment(incidentId ?? 'new-session')}`
  return join(appDataDir, ...DEVELOPMENT_ROOT, 'recovery', developmentWorkspaceKey(realPath(workspaceDirectory)), name)
}

/** On Windows and macOS a folder answers to its name in any case, and everywhere to those of its links. */
function realPath(folder: string): string {
  try {
    return realpathSync.native(folder)
  } catch {
    return resolve(folder)
  }
}

function developmentWorkspaceKey(path: string): string {
  return `${safePathSegment(basename(path)).slice(0, 40)}-${createHash('sha256').update(path).digest('hex').slice(0, 10)}`
}

function safePathSegment(text: string): string {
  return text.replace(/[^A-Za-z0-9_-]+/g, '-').replace(/^-+|-+$/g, '') || 'unnamed'
}
