import { isEqual } from '#schema/is-equal'
import { isRecord } from '#schema/record-reading'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import type { CanvasHistoryCommit, OutsideChange } from '#schema/canvas/canvas-history-commit'
import {
  applyCanvasHistoryPatch,
  type CanvasHistoryPatch,
  createCanvasHistoryPatch,
  exchangeProperties,
  isEmptyHistoryPatch,
  listNodesWithNewResults,
  refreshRemovedEntities,
  spareWorkingNodes,
} from './canvas-history-patch'
import { rebaseAssetPatch } from './asset-history'
import { rebaseFilmPatch } from './composition-history'
import { rebaseMediaPatch } from './media-history'
import { rebaseStoryboardPatch } from './storyboard-history'
import { rebaseStagePatch } from './stage-history'
import { rebaseTextPatch } from './text-history'

export interface CanvasHistoryState {
  canUndo: boolean
  canRedo: boolean
  undoCount: number
  redoCount: number
  /** The nodes whose own screens have something to undo and redo. */
  undoScreens: readonly string[]
  redoScreens: readonly string[]
}

export interface CanvasHistoryLimits {
  maxEntries?: number
  maxBytes?: number
  mergeWindowMs?: number
}

interface HistoryEntry {
  patch: CanvasHistoryPatch
  source: CanvasHistoryCommit['source']
  screen: string | undefined
  transactionId: string | undefined
  mergeKey: string | undefined
  mergeWindowMs: number
  /** Milliseconds since 1970. */
  committedAt: number
  estimatedBytes: number
  /** In the order in which it was done. */
  outside: readonly OutsideChange[]
  /** Nodes that it added, and that undo has taken away with more than it had added. */
  takenWithResults?: readonly string[]
}

/** What the user can undo and redo on one canvas. Works on the documents it is given and keeps only differences. */
export class CanvasHistoryManager {
  readonly #maxEntries: number
  readonly #maxBytes: number
  readonly #mergeWindowMs: number
  #undo: HistoryEntry[] = []
  #redo: HistoryEntry[] = []
  #state: CanvasHistoryState = { canUndo: false, canRedo: false, undoCount: 0, redoCount: 0, undoScreens: [], redoScreens: [] }

  constructor({ maxEntries = 200, maxBytes = 64 * 1024 * 1024, mergeWindowMs = 1000 }: CanvasHistoryLimits = {}) {
    this.#maxEntries = Math.max(1, maxEntries)
    this.#maxBytes = Math.max(1, maxBytes)
    this.#mergeWindowMs = Math.max(0, mergeWindowMs)
  }

  /** The very object as long as it says the same: most edits are no steps, and buttons are drawn anew with each other object. */
  getState(): CanvasHistoryState {
    const state = {
      canUndo: this.#undo.length > 0,
      canRedo: this.#redo.length > 0,
      undoCount: this.#undo.length,
      redoCount: this.#redo.length,
      undoScreens: listScreens(this.#undo),
      redoScreens: listScreens(this.#redo),
    }
    if (!isEqual(state, this.#state)) this.#state = state
    return this.#state
  }

  clear(): void {
    this.#undo = []
    this.#redo = []
  }

  /** Takes note of a change that is being committed. */
  record(before: CanvasDocument, after: CanvasDocument, commit: CanvasHistoryCommit): void {
    if (commit.history !== 'record') return
    const now = Date.now()
    const joined = this.#findJoined(commit, now)
    const patch = createCanvasHistoryPatch(
      joined ? applyCanvasHistoryPatch(before, fitPatch(joined, before, 'undo'), 'undo') : before,
      after,
    )
    if (!commit.outside && (joined ? isEqual(patch, joined.patch) : isEmptyHistoryPatch(patch))) return
    // What comes by itself must not take away what the user was about to redo.
    if (commit.source === 'user') this.#redo = []
    if (joined) this.#undo = this.#undo.filter((entry) => entry !== joined)
    const screen = !joined || joined.screen === commit.screen ? commit.screen : undefined
    const outside = [...(joined?.outside ?? []), ...(commit.outside ? [commit.outside] : [])]
    if (!isEmptyHistoryPatch(patch) || outside.length > 0) this.#undo.push(this.#createEntry(patch, { ...commit, screen }, now, outside))
    this.trim()
  }

  /**
   * The document without the last change; nothing when there is none to undo. On the screen of a node, it is the last change that was
   * made there: what was done to the canvas since is out of sight, and stays.
   */
  undo(document: CanvasDocument, screen?: string): CanvasDocument | undefined {
    return step(this.#undo, this.#redo, document, 'undo', screen)
  }

  /** The nodes that the undos in a row took away with results which no step holds: only redo and the recycle bin still have them. */
  get takenWithResults(): readonly string[] {
    return this.#redo.flatMap(({ takenWithResults = [] }) => takenWithResults)
  }

  redo(document: CanvasDocument, screen?: string): CanvasDocument | undefined {
    return step(this.#redo, this.#undo, document, 'redo', screen)
  }

  /** Forgets the oldest steps beyond the limits; the last one stays, however large. */
  trim(): void {
    const count = () => this.#undo.length + this.#redo.length
    let bytes = [...this.#undo, ...this.#redo].reduce((sum, entry) => sum + entry.estimatedBytes, 0)
    while (count() > this.#maxEntries || (bytes > this.#maxBytes && count() > 1)) {
      const dropped = this.#undo.shift() ?? this.#redo.shift()
      bytes -= dropped?.estimatedBytes ?? 0
    }
  }

  #findJoined(commit: CanvasHistoryCommit, now: number): HistoryEntry | undefined {
    if (commit.source === 'user' || commit.mergeKey) return this.#undo.slice(-1).find((last) => canMergeHistoryEntry(last, commit, now))
    return this.#undo.findLast(({ transactionId }) => transactionId !== undefined && transactionId === commit.transactionId)
  }

  #createEntry(
    patch: CanvasHistoryPatch,
    commit: CanvasHistoryCommit,
    committedAt: number,
    outside: readonly OutsideChange[],
  ): HistoryEntry {
    const { source, screen, transactionId, mergeKey, mergeWindowMs = this.#mergeWindowMs } = commit
    const entry = { patch, source, screen, transactionId, mergeKey, mergeWindowMs, committedAt }
    return { ...entry, outside, estimatedBytes: 2 * estimateLength(entry) }
  }
}

/** About the length of its JSON text. Writing that out would take longer than the whole edit of a long storyboard. */
function estimateLength(value: unknown): number {
  if (typeof value === 'string') return value.length + 2
  if (Array.isArray(value)) return value.reduce((length: number, item) => length + estimateLength(item) + 1, 2)
  if (!isRecord(value)) return 4
  let length = 2
  for (const key in value) length += key.length + 4 + estimateLength(value[key])
  return length
}

/** A step of which nothing is left, because others have changed the same since, is passed over. */
function step(
  from: HistoryEntry[],
  to: HistoryEntry[],
  document: CanvasDocument,
  direction: 'undo' | 'redo',
  screen: string | undefined,
): CanvasDocument | undefined {
  const place = screen === undefined ? from.length - 1 : from.findLastIndex((entry) => `${entry.screen}/`.startsWith(`${screen}/`))
  const [entry] = place < 0 ? [] : from.splice(place, 1)
  if (!entry) return undefined
  const patch = fitPatch(entry, document, direction)
  const spared = spareWorkingNodes(patch, document, direction)
  // Redo brings them back whole, so that the next undo would find nothing new in them.
  const found = direction === 'undo' ? listNodesWithNewResults(spared, document) : []
  const takenWithResults = [...new Set([...(entry.takenWithResults ?? []), ...found])]
  to.push({ ...entry, patch: refreshRemovedEntities(patch, document, direction), takenWithResults })
  const next = applyCanvasHistoryPatch(document, spared, direction)
  const outside = direction === 'undo' ? entry.outside.toReversed() : entry.outside
  const isDoneOutside = outside.map((change) => change[direction]()).includes(true)
  return next === document && spared === patch && !isDoneOutside ? (step(from, to, document, direction, screen) ?? document) : next
}

/** To what has happened since to what it changes. */
function fitPatch({ patch, source }: HistoryEntry, document: CanvasDocument, direction: 'undo' | 'redo'): CanvasHistoryPatch {
  if (source === 'system') return exchangeProperties(rebaseStoryboardPatch(patch, document, direction, true), document, direction)
  const rebases = [rebaseMediaPatch, rebaseAssetPatch, rebaseStoryboardPatch, rebaseFilmPatch, rebaseStagePatch, rebaseTextPatch]
  return rebases.reduce((fitted, rebase) => rebase(fitted, document, direction), patch)
}

const listScreens = (entries: readonly HistoryEntry[]) => [...new Set(entries.flatMap(({ screen }) => screen ?? []))]

function canMergeHistoryEntry(entry: HistoryEntry, commit: CanvasHistoryCommit, now: number): boolean {
  if (entry.transactionId && commit.transactionId) return entry.transactionId === commit.transactionId
  const sameKey = Boolean(entry.mergeKey) && entry.mergeKey === commit.mergeKey
  return sameKey && now - entry.committedAt <= (commit.mergeWindowMs ?? entry.mergeWindowMs)
}
