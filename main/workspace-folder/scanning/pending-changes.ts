import type { EntityKind } from '../formats'

/** Long enough for an editor that saves by deleting a file and putting another in its place. */
export const SCAN_DELAY_MS = 400

export interface ScanRequest {
  full: boolean
  /** What the store has changed. */
  dirty: Record<EntityKind, Set<string>>
  /** Entity folders in which something has happened. */
  changedFolders: Set<string>
  /** Entity folders that may have come or gone. */
  namedFolders: Set<string>
}

/** Collects the work for the next scan, which is due when nothing was added for a moment. */
export class PendingChanges {
  readonly #onDue: () => void
  #request = emptyRequest()
  #timer: NodeJS.Timeout | undefined

  constructor(onDue: () => void) {
    this.#onDue = onDue
  }

  markDirty(kind: EntityKind, id: string): void {
    this.#request.dirty[kind].add(id)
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

  take(): ScanRequest {
    const request = this.#request
    this.#request = emptyRequest()
    this.cancelScan()
    return request
  }

  /** What a scan didn't get done waits for the next one, and causes none. */
  putBack({ full = false, dirty, changedFolders = new Set() }: Partial<ScanRequest>): void {
    this.#request.full ||= full
    for (const kind of ['project', 'world'] as const) for (const id of dirty?.[kind] ?? []) this.#request.dirty[kind].add(id)
    for (const directory of changedFolders) this.#request.changedFolders.add(directory)
  }

  cancelScan(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }

  #schedule(): void {
    if (this.#timer) this.#timer.refresh()
    else this.#timer = setTimeout(this.#onDue, SCAN_DELAY_MS).unref()
  }
}

export function emptyRequest(): ScanRequest {
  return { full: false, dirty: { project: new Set(), world: new Set() }, changedFolders: new Set(), namedFolders: new Set() }
}
