import type { JsonRecord } from '../record-reading'
import type { CanvasDocument, CanvasWindow } from './canvas-document'
import { type CanvasHistoryCommit, ignoredCanvasHistoryCommit, recordedCanvasHistoryCommit } from './canvas-history-commit'
import type { Entity } from './merge-json-value'
import { createSampleConnection, createSampleGroup, createSampleWindow } from './sample-canvas'

export interface SampleEdit {
  document: CanvasDocument
  commit: CanvasHistoryCommit
}

/** For tests: edits a canvas as its users and other writers do. The same seed always makes the same edits. */
export class SampleEditor {
  readonly #name: string
  readonly #random: () => number
  #count = 0

  /** New ids begin with the name, so that several editors never make the same one. */
  constructor(name: string, seed: number) {
    this.#name = name
    this.#random = createSeededRandom(seed)
  }

  edit(document: CanvasDocument): SampleEdit {
    this.#count += 1
    const { windows } = document
    const target = this.pick(windows)
    if (!target || this.#random() < 0.2) return this.#addWindow(document)
    const edits = [
      () => this.#change(document, target, 'node.move', { x: this.#random() * 4000 - 2000, y: Math.round(this.#random() * 10 - 5) }),
      () => this.#change(document, target, 'node.rename', { title: this.#newId('title') }),
      () => this.#change(document, target, 'node.data', { data: this.#editData(target.data) }),
      () => this.#change(document, target, 'node.data', { data: this.#editClips(target.data) }),
      () => this.#connect(document, target),
      () => this.#disconnect(document),
      () => this.#group(document),
      () => this.#changeGroup(document),
      () => this.#ungroup(document),
      () => this.#bringToFront(document, target),
      () => deleteWindows(document, [target]),
      () => deleteWindows(document, [target, this.pick(windows)!]),
    ]
    return this.pick(edits)!()
  }

  pick<T>(items: readonly T[]): T | undefined {
    return items[Math.floor(this.#random() * items.length)]
  }

  #newId(kind: string): string {
    return `${kind}-${this.#name}-${this.#count}`
  }

  #addWindow(document: CanvasDocument): SampleEdit {
    const window = createSampleWindow({ id: this.#newId('window'), x: this.#random() * 4000, data: { text: '', clips: [] } })
    return commit({ ...document, windows: [...document.windows, window] }, 'node.add')
  }

  #change(document: CanvasDocument, target: CanvasWindow, kind: 'node.move' | 'node.rename' | 'node.data', change: Partial<CanvasWindow>) {
    const windows = document.windows.map((window) => (window === target ? { ...window, ...change } : window))
    // Dragging and typing save many times, and are undone at once.
    const mergeKey = this.#random() < 0.5 ? `node:${target.id}:${kind}` : undefined
    return { document: { ...document, windows }, commit: recordedCanvasHistoryCommit(kind, { mergeKey }) }
  }

  /** One key of every edit says that it happened; the others are written over and cleared again. */
  #editData(data: JsonRecord): JsonRecord {
    const value = this.pick([undefined, null, this.#count, { text: this.#newId('text') }, [this.#count]])
    return { ...data, [this.#newId('note')]: this.#count, [`field-${this.#count % 4}`]: value }
  }

  #editClips(data: JsonRecord): JsonRecord {
    const clips = [...((data.clips as Entity[] | undefined) ?? [])]
    const position = Math.floor(this.#random() * (clips.length + 1))
    const choice = this.#random()
    if (choice < 0.5 || clips.length === 0) clips.splice(position, 0, { id: this.#newId('clip') })
    else if (choice < 0.7) clips.splice(position, 1)
    else clips.splice(position, 0, clips.pop()!)
    return { ...data, clips }
  }

  #connect(document: CanvasDocument, target: CanvasWindow): SampleEdit {
    const source = this.pick(document.windows) ?? target
    const connection = createSampleConnection(source.id, target.id, { id: this.#newId('connection') })
    return commit({ ...document, connections: [...document.connections, connection] }, 'connection.add')
  }

  #disconnect(document: CanvasDocument): SampleEdit {
    const removed = this.pick(document.connections)
    return commit({ ...document, connections: document.connections.filter((connection) => connection !== removed) }, 'connection.delete')
  }

  #group(document: CanvasDocument): SampleEdit {
    const members = document.windows.filter(() => this.#random() < 0.3)
    return commit({ ...document, groups: [...document.groups, createSampleGroup(this.#newId('group'), members)] }, 'group.create')
  }

  #changeGroup(document: CanvasDocument): SampleEdit {
    const target = this.pick(document.groups)
    const windowIds = document.windows.filter(() => this.#random() < 0.5).map(({ id }) => id)
    const change = this.pick([
      { title: this.#newId('title') },
      { windowIds },
      { backgroundColor: 'blue' as const, x: this.#random() * 100 },
    ])
    const groups = document.groups.map((group) => (group === target ? { ...group, ...change } : group))
    return commit({ ...document, groups }, 'group.arrange')
  }

  #ungroup(document: CanvasDocument): SampleEdit {
    const target = this.pick(document.groups)
    return commit({ ...document, groups: document.groups.filter((group) => group !== target) }, 'group.ungroup')
  }

  /** No step of its own: it belongs to the click. */
  #bringToFront(document: CanvasDocument, target: CanvasWindow): SampleEdit {
    const zIndex = Math.max(...document.windows.map((window) => window.zIndex)) + 1
    const windows = document.windows.map((window) => (window === target ? { ...window, zIndex } : window))
    return { document: { ...document, windows }, commit: ignoredCanvasHistoryCommit('selection.bring-to-front') }
  }
}

/** For tests. */
export function createSeededRandom(seed: number): () => number {
  let state = seed
  return () => {
    state = (Math.imul(state, 1664525) + 1013904223) | 0
    return (state >>> 8) / 2 ** 24
  }
}

function commit(document: CanvasDocument, kind: Parameters<typeof recordedCanvasHistoryCommit>[0]): SampleEdit {
  return { document, commit: recordedCanvasHistoryCommit(kind) }
}

function deleteWindows(document: CanvasDocument, deleted: readonly CanvasWindow[]): SampleEdit {
  const ids = new Set(deleted.map(({ id }) => id))
  const groups = document.groups.map((group) => ({ ...group, windowIds: group.windowIds.filter((id) => !ids.has(id)) }))
  const next = {
    ...document,
    windows: document.windows.filter(({ id }) => !ids.has(id)),
    connections: document.connections.filter(({ fromWindowId, toWindowId }) => !ids.has(fromWindowId) && !ids.has(toWindowId)),
    groups: groups.filter(({ windowIds }) => windowIds.length > 0),
  }
  return commit(next, 'node.delete')
}
