import type { EntityKind } from '../formats'

/** Long enough for an editor that saves by deleting a file and putting another in its place. */
export const SCAN_DELAY_MS = 400
/** For a drive that was full or away, or that brings a file in parts: it tells of no change, or of the last one too early. */
const RETRY_DELAY_MS = 15_000
/** How much longer than the last write of its document an entity is to be left alone before the next one. */
const PAUSE_PER_WRITE = 5
const LONGEST_PAUSE_MS = 60_000
/** What a large document may write in a day of edits with short pauses, or it would wear out the drive. */
const MOST_BYTES_PER_MS = 2000
/** How many pauses an entity waits at most while one edit follows the other. */
const MOST_PAUSES = 10

export interface ScanRequest {
  full: boolean
  /** What the store has changed. */
  dirty: Record<EntityKind, Set<string>>
  /** Entity folders in which something has happened. */
  changedFolders: Set<string>
  /** Entity folders that may have come or gone. */
  namedFolders: Set<string>
  /** Whether the store has changed more, which is still waiting for a pause. */
  isPartial: boolean
}

interface Edits {
  firstAt: number
  dueAt: number
}

/**
 * Collects the work for the next scan, which is due when nothing was added for a moment. What takes long to write waits for a
 * longer pause in its edits, so that a large canvas isn't written again for every word.
 */
export class PendingChanges {
  readonly #onDue: () => void
  readonly #edits: Record<EntityKind, Map<string, Edits>> = { project: new Map(), world: new Map() }
  /** By entity, its document's size and how long the last write took. */
  readonly #documents = new Map<string, { sizeBytes: number; writeMs: number }>()
  #request = emptyRequest()
  #timer: NodeJS.Timeout | undefined
  #retryTimer: NodeJS.Timeout | undefined

  constructor(onDue: () => void) {
    this.#onDue = onDue
  }

  /** What `canWait` waits for a pause in the edits. Otherwise other files have changed already, and the document must follow them. */
  markDirty(kind: EntityKind, id: string, { canWait = false } = {}): void {
    const now = Date.now()
    const sizeBytes = this.#documents.get(id)?.sizeBytes ?? 0
    const pause = Math.min(Math.max(this.getWriteMs(id) * PAUSE_PER_WRITE, sizeBytes / MOST_BYTES_PER_MS), LONGEST_PAUSE_MS)
    const { firstAt, dueAt } = this.#edits[kind].get(id) ?? { firstAt: now, dueAt: Number.POSITIVE_INFINITY }
    const isDue = !canWait || dueAt <= now
    this.#edits[kind].set(id, { firstAt, dueAt: isDue ? now : Math.min(now + pause, firstAt + pause * MOST_PAUSES) })
    this.#schedule()
  }

  noteChangeIn(directory: string): void {
    this.#request.changedFolders.add(directory)
    this.#schedule()
  }

  noteFolderName(directory: string): void {
    this.#request.namedFolders.add(directory)
    this.#schedule()
  }

  requestFullScan(): void {
    this.#request.full = true
    this.#schedule()
  }

  /** Without a duration for one that was only looked at. */
  noteDocument(id: string, sizeBytes: number, writeMs = this.getWriteMs(id)): void {
    this.#documents.set(id, { sizeBytes, writeMs })
  }

  getWriteMs(id: string): number {
    return this.#documents.get(id)?.writeMs ?? 0
  }

  /** Whether the store has changed it, and its pause isn't over. */
  isWaiting(kind: EntityKind, id: string): boolean {
    return (this.#edits[kind].get(id)?.dueAt ?? 0) > Date.now()
  }

  /** With `onlyDue`, what is waiting for its pause goes on waiting. */
  take({ onlyDue = false } = {}): ScanRequest {
    const request = this.#request
    this.#request = emptyRequest()
    this.cancelScan()
    for (const kind of ['project', 'world'] as const) {
      for (const id of this.#edits[kind].keys()) {
        if (onlyDue && !request.full && this.isWaiting(kind, id)) request.isPartial = true
        else if (this.#edits[kind].delete(id)) request.dirty[kind].add(id)
      }
    }
    if (request.isPartial) this.#schedule()
    return request
  }

  /** What a scan didn't get done waits for the next one, and causes none. */
  putBack({ full = false, dirty, changedFolders = new Set() }: Partial<ScanRequest>): void {
    this.#request.full ||= full
    for (const kind of ['project', 'world'] as const) for (const id of dirty?.[kind] ?? []) this.#request.dirty[kind].add(id)
    for (const directory of changedFolders) this.#request.changedFolders.add(directory)
  }

  /** Has what was put back tried again by itself. */
  retryLater(): void {
    clearTimeout(this.#retryTimer)
    this.#retryTimer = setTimeout(this.#onDue, RETRY_DELAY_MS).unref()
  }

  /** Has what was put back followed up at once. */
  goOn(): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(this.#onDue, 0).unref()
  }

  cancelScan(): void {
    clearTimeout(this.#timer)
    clearTimeout(this.#retryTimer)
    this.#timer = undefined
  }

  #schedule(): void {
    const { full, changedFolders, namedFolders } = this.#request
    const isDue = full || changedFolders.size > 0 || namedFolders.size > 0
    const dueTimes = [...this.#edits.project.values(), ...this.#edits.world.values()].map(({ dueAt }) => dueAt)
    const pause = isDue ? 0 : Math.min(...dueTimes) - Date.now()
    clearTimeout(this.#timer)
    this.#timer = setTimeout(this.#onDue, Math.max(SCAN_DELAY_MS, pause)).unref()
  }
}

export function emptyRequest(): ScanRequest {
  return {
    full: false,
    dirty: { project: new Set(), world: new Set() },
    changedFolders: new Set(),
    namedFolders: new Set(),
    isPartial: false,
  }
}
