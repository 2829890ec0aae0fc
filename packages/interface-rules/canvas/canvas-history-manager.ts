import { isRecord } from '#schema/record-reading'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import type { CanvasCommitKind, CanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import {
  applyCanvasHistoryPatch,
  type CanvasHistoryPatch,
  createCanvasHistoryPatch,
  isEmptyHistoryPatch,
  refreshRemovedEntities,
  spareWorkingNodes,
} from './canvas-history-patch'
import { rebaseStoryboardPatch } from './storyboard-history'

export interface CanvasHistoryState {
  canUndo: boolean
  canRedo: boolean
  undoCount: number
  redoCount: number
  /** What the next undo or redo is about. */
  undoKind: CanvasCommitKind | undefined
  redoKind: CanvasCommitKind | undefined
}

export interface CanvasHistoryLimits {
  maxEntries?: number
  maxBytes?: number
  mergeWindowMs?: number
}

interface HistoryEntry {
  patch: CanvasHistoryPatch
  kind: CanvasCommitKind
  transactionId: string | undefined
  mergeKey: string | undefined
  mergeWindowMs: number
  /** Milliseconds since 1970. */
  committedAt: number
  estimatedBytes: number
}

/** What the user can undo and redo on one canvas. Works on the documents it is given and keeps only differences. */
export class CanvasHistoryManager {
  readonly #maxEntries: number
  readonly #maxBytes: number
  readonly #mergeWindowMs: number
  #undo: HistoryEntry[] = []
  #redo: HistoryEntry[] = []

  constructor({ maxEntries = 200, maxBytes = 64 * 1024 * 1024, mergeWindowMs = 1000 }: CanvasHistoryLimits = {}) {
    this.#maxEntries = Math.max(1, maxEntries)
    this.#maxBytes = Math.max(1, maxBytes)
    this.#mergeWindowMs = Math.max(0, mergeWindowMs)
  }

  getState(): CanvasHistoryState {
    return {
      canUndo: this.#undo.length > 0,
      canRedo: this.#redo.length > 0,
      undoCount: this.#undo.length,
      redoCount: this.#redo.length,
      undoKind: this.#undo.at(-1)?.kind,
      redoKind: this.#redo.at(-1)?.kind,
    }
  }

  clear(): void {
    this.#undo = []
    this.#redo = []
  }

  /** Takes note of a change that is being committed. */
  record(before: CanvasDocument, after: CanvasDocument, commit: CanvasHistoryCommit): void {
    if (commit.history !== 'record' || commit.source !== 'user') return
    const now = Date.now()
    const last = this.#undo.at(-1)
    const joined = last && canMergeHistoryEntry(last, commit, now) ? last : undefined
    const patch = createCanvasHistoryPatch(joined ? applyCanvasHistoryPatch(before, joined.patch, 'undo') : before, after)
    if (isEmptyHistoryPatch(patch) && !joined) return
    this.#redo = []
    if (joined) this.#undo.pop()
    if (!isEmptyHistoryPatch(patch)) this.#undo.push(this.#createEntry(patch, commit, now))
    this.trim()
  }

  /** The document without the last change; nothing when there is none to undo. */
  undo(document: CanvasDocument): CanvasDocument | undefined {
    return step(this.#undo, this.#redo, document, 'undo')
  }

  redo(document: CanvasDocument): CanvasDocument | undefined {
    return step(this.#redo, this.#undo, document, 'redo')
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

  #createEntry(patch: CanvasHistoryPatch, commit: CanvasHistoryCommit, committedAt: number): HistoryEntry {
    const { kind, transactionId, mergeKey, mergeWindowMs = this.#mergeWindowMs } = commit
    const entry = { patch, kind, transactionId, mergeKey, mergeWindowMs, committedAt }
    return { ...entry, estimatedBytes: 2 * estimateLength(entry) }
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

function step(from: HistoryEntry[], to: HistoryEntry[], document: CanvasDocument, direction: 'undo' | 'redo'): CanvasDocument | undefined {
  const entry = from.pop()
  if (!entry) return undefined
  const patch = entry.kind === 'script.update' ? rebaseStoryboardPatch(entry.patch, document, direction) : entry.patch
  to.push({ ...entry, patch: refreshRemovedEntities(patch, document, direction) })
  return applyCanvasHistoryPatch(document, spareWorkingNodes(patch, document, direction), direction)
}

function canMergeHistoryEntry(entry: HistoryEntry, commit: CanvasHistoryCommit, now: number): boolean {
  if (entry.transactionId && commit.transactionId) return entry.transactionId === commit.transactionId
  const sameKey = Boolean(entry.mergeKey) && entry.mergeKey === commit.mergeKey
  return sameKey && now - entry.committedAt <= (commit.mergeWindowMs ?? entry.mergeWindowMs)
}
