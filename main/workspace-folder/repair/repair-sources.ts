import { join } from 'node:path'
import type { LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import type { WorldBundle } from '#schema/records/world'
import type { Row, WorkspaceScopeCache } from '../../store/folders/workspace-scope-cache'
import { readJson, readOptionalDirectoryEntries } from '../formats'
import { createPathCheck, errorCode } from '../paths'
import { type RecordedProject, verifyMediaFile } from '../recovery'
import type { MediaFile } from '../recycle-bin'

/** What one backup holds. */
export interface RepairSource {
  /** The path that names it. */
  sourceKey: string
  capturedAt: string
  projects: RepairProjectEntry[]
  worlds: WorldBundle[]
  /** Each was verified. */
  media: MediaFile[]
  worldDrafts: Row[]
}

export interface RepairProjectEntry extends RecordedProject {
  mediaVersions: LocalCanvasMediaVersion[]
  productionCache?: WorkspaceScopeCache
}

const PASSING_FAILURE = /^(EACCES|EPERM|EIO|EBUSY|EMFILE|ENFILE|ENOSPC|ENOENT|SQLITE_(BUSY|LOCKED|IOERR|CANTOPEN|READONLY)(_.+)?)$/

export const safePath = createPathCheck({
  escaped: 'Silent repair source escaped its authorized directory.',
  linked: () => 'Silent repair does not follow symbolic links.',
})

/** What could not be read: for good, or only this time. */
export class ReadReports {
  readonly skipped = new Set<string>()
  readonly retryable = new Set<string>()

  async attempt(path: string, read: () => Promise<unknown>): Promise<void> {
    try {
      await read()
    } catch (error) {
      const reports = PASSING_FAILURE.test(errorCode(error)) ? this.retryable : this.skipped
      reports.add(path)
    }
  }

  /** Adds the file to the source when it holds its blob. */
  verify(source: RepairSource, root: string, file: MediaFile): Promise<void> {
    return this.attempt(file.filePath, async () => (await verifyMediaFile(root, file, safePath)) && source.media.push(file))
  }
}

export function createSource(sourceKey: string, capturedAt: string): RepairSource {
  return { sourceKey, capturedAt, projects: [], worlds: [], media: [], worldDrafts: [] }
}

export async function readSafeJson(root: string, path: string): Promise<unknown> {
  return (await safePath(root, path)) ? readJson(path) : undefined
}

export async function listSafeDirectories(root: string, folder: string): Promise<string[]> {
  const entries = (await safePath(root, folder)) ? await readOptionalDirectoryEntries(folder) : []
  return entries.flatMap((entry) => (entry.isDirectory() ? join(folder, entry.name) : [])).sort()
}

/** A later one with the same id takes the earlier one's place. */
export function mergeById<Item extends { id?: unknown }>(earlier: readonly Item[], later: readonly Item[]): Item[] {
  return [...new Map([...earlier, ...later].map((item) => [item.id, item])).values()]
}
