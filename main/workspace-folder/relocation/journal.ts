import { randomUUID } from 'node:crypto'
import { open, readFile, writeFile } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { isOneOf } from '#schema/record-reading'
import { renameReplacingWithWindowsRetry, retryWhileShared } from '../../platform/shared-files'
import type { WorkspaceRelocation } from '../../store/folders/workspace-folders'
import { hasFormat, hasTexts, isIgnoredName, sha256Hex } from '../formats'
import { isInside, pathExists } from '../paths'
import { type InventoryEntry, relocationError } from './inventory'

const PHASES = ['prepared', 'copied', 'moved', 'committed', 'complete'] as const
const STAGING_PREFIX = '.tovan-relocation-stage-'
const CLEANUP_PREFIX = '.tovan-relocation-source-'

/** How far the move of the workspace folder has got. It lies outside both folders. */
export interface RelocationJournal {
  format: 'tovan-workspace-relocation'
  version: 1
  sourceRoot: string
  targetRoot: string
  workspaceId: string
  /** "copy" once the two folders were found to lie on different drives. */
  mode: 'rename' | 'copy'
  phase: (typeof PHASES)[number]
  entries: InventoryEntry[]
  /** Beside the target: where the copy is made. */
  stagingRoot: string
  /** Beside the source: where it lies while it is removed. */
  cleanupRoot: string
}

export function createJournal(
  { sourceRoot, targetRoot }: WorkspaceRelocation,
  workspaceId: string,
  entries: InventoryEntry[],
): RelocationJournal {
  const id = randomUUID()
  const [stagingRoot, cleanupRoot] = [join(dirname(targetRoot), STAGING_PREFIX + id), join(dirname(sourceRoot), CLEANUP_PREFIX + id)]
  return {
    format: 'tovan-workspace-relocation',
    version: 1,
    sourceRoot,
    targetRoot,
    workspaceId,
    mode: 'rename',
    phase: 'prepared',
    entries,
    stagingRoot,
    cleanupRoot,
  }
}

export async function readJournal(relocation: WorkspaceRelocation): Promise<RelocationJournal | undefined> {
  if (!(await pathExists(journalPath(relocation)))) return undefined
  const journal: unknown = JSON.parse(await readFile(journalPath(relocation), 'utf8'))
  if (!isJournalOf(journal, relocation)) throw relocationError('JOURNAL_INVALID')
  // Earlier versions counted what file managers leave behind.
  return { ...journal, entries: journal.entries.filter(({ kind, path }) => kind === 'directory' || !isIgnoredName(basename(path))) }
}

export async function writeJournal(relocation: WorkspaceRelocation, journal: RelocationJournal): Promise<void> {
  const temporary = `${journalPath(relocation)}.${randomUUID()}.tmp`
  await writeFile(temporary, JSON.stringify(journal), { flag: 'wx' })
  await syncFile(temporary)
  await renameReplacingWithWindowsRetry(temporary, journalPath(relocation))
  await syncDirectory(relocation.recoveryDirectory)
}

export function syncFile(path: string): Promise<void> {
  return retryWhileShared(async () => {
    const file = await open(path, process.platform === 'win32' ? 'r+' : 'r')
    await file.sync().finally(() => file.close())
  })
}

/** Windows and some network drives can't, and nothing else could be done there. */
export function syncDirectory(path: string): Promise<void> {
  return process.platform === 'win32' ? Promise.resolve() : syncFile(path).catch(() => {})
}

function journalPath({ sourceRoot, targetRoot, recoveryDirectory }: WorkspaceRelocation): string {
  return join(recoveryDirectory, `root-relocation-${sha256Hex(`${sourceRoot}\0${targetRoot}`)}.json`)
}

function isJournalOf(journal: unknown, { sourceRoot, targetRoot }: WorkspaceRelocation): journal is RelocationJournal {
  if (!hasFormat(journal, 'tovan-workspace-relocation') || !hasTexts(journal, 'workspaceId', 'stagingRoot', 'cleanupRoot')) return false
  const liesBeside = (path: string, root: string, prefix: string) => dirname(path) === dirname(root) && basename(path).startsWith(prefix)
  const isEntry = (entry: unknown) => {
    if (!hasTexts(entry, 'path') || !entry.path || isAbsolute(entry.path) || !isInside(sourceRoot, resolve(sourceRoot, entry.path)))
      return false
    const hasHash = typeof entry.hash === 'string' && /^[0-9a-f]{64}$/.test(entry.hash)
    return entry.kind === 'directory' || (entry.kind === 'file' && hasHash && Number.isSafeInteger(entry.size) && Number(entry.size) >= 0)
  }
  return (
    journal.sourceRoot === sourceRoot &&
    journal.targetRoot === targetRoot &&
    isOneOf(PHASES, journal.phase) &&
    isOneOf(['rename', 'copy'], journal.mode) &&
    liesBeside(journal.stagingRoot, targetRoot, STAGING_PREFIX) &&
    liesBeside(journal.cleanupRoot, sourceRoot, CLEANUP_PREFIX) &&
    Array.isArray(journal.entries) &&
    journal.entries.every(isEntry)
  )
}
