/*
 * Stands in for the store of the main process by keeping one canvas in memory, and offers an
 * editor view made of stubs and mocks. A request travels to the store, may fail there, runs
 * against what is stored by then, and its copied result travels back. Whatever changes the canvas
 * goes through `write`, which raises the revision and announces the change. In slow mode these
 * journeys wait for `deliver`, so a test decides the order in which requests, answers and
 * announcements arrive.
 */
import { vi } from 'vitest'
import type { CanvasSaveOptions } from '#bridge/local-store/projects'
import { applyCanvasChanges, type CanvasChanges, type CanvasNews, findCanvasChanges } from '#schema/canvas/canvas-changes'
import { type CanvasDocument, createEmptyDocument } from '#schema/canvas/canvas-document'
import { mergeCanvasDocuments } from '#schema/canvas/merge-canvas-documents'
import type { JsonRecord } from '#schema/record-reading'
import type { VersionedCanvasDocument } from '#schema/records/canvas-document'
import type { LocalStoreChange } from '#schema/records/local-store-change'
import type { CanvasView } from './canvas-session'
import type { CanvasStore } from './store-canvas-adapter'

/** For tests: what the main process does with canvases. */
export class TestCanvasStore implements CanvasStore {
  stored: VersionedCanvasDocument | null
  /** Whether each save was to move the project up in the list. */
  readonly saves: (boolean | undefined)[] = []
  /** Asked before every request. */
  fail: () => string | undefined = () => undefined
  /** With this, requests, answers and news stay underway until a test delivers them. */
  isSlow = false
  /**
   * Filled only by `write`, so a document given to the constructor isn't in it.
   */
  readonly #versions = new Map<number, CanvasDocument>()
  /**
   * A request waits here twice, first on its way to the store and then with its answer.
   */
  readonly #underway: (() => void)[] = []
  readonly #listeners = new Set<(change: LocalStoreChange) => void>()

  constructor(document?: CanvasDocument) {
    this.stored = document ? { document: copy(document), revision: 1 } : null
  }

  get document(): CanvasDocument {
    return this.stored?.document as CanvasDocument
  }

  /** Lets one of them arrive; `random` picks it. False when nothing is underway. */
  async deliver(random: () => number): Promise<boolean> {
    // Expects `random` to give at least 0 and less than 1: with three underway, 0.5 picks index 1.
    // When nothing is underway, the splice takes nothing and `arrive` is undefined.
    const [arrive] = this.#underway.splice(Math.floor(random() * this.#underway.length), 1)
    arrive?.()
    // Long enough for everything that follows from it.
    for (let turn = 0; turn < 30; turn += 1) await Promise.resolve()
    return arrive !== undefined
  }

  /**
   * The function reads `stored` when the request arrives, not when it is sent, so writes that
   * overtake it are in the answer.
   */
  readonly getCanvasDocumentSnapshot = (): Promise<VersionedCanvasDocument | null> => this.#answer(() => this.stored)

  readonly getCanvasDocumentRevision = (): Promise<number> => this.#answer(() => this.stored?.revision ?? 0)

  /** Knows every other revision, as the store forgets its changes when it writes the whole text. */
  readonly getCanvasNews = (_: string, since: number) => this.#answer(() => this.#findNews(since))

  readonly saveCanvasChanges = (_: string, changes: CanvasChanges, revision: number, options?: CanvasSaveOptions) => {
    // Copied at the call, since the caller may go on changing its object while the request is
    // underway.
    const sent = copy(changes)
    return this.#answer(() => {
      const document = revision === this.stored?.revision ? applyCanvasChanges(this.document, sent) : undefined
      if (document) this.write(document, options)
      // At the stored revision, changes that don't fit get the snapshot and no news, after which
      // the adapter sends the whole document. At another revision they get news if that one is
      // known, else the snapshot. With 5 stored, changes based on 4 get news, those based on 3 the
      // snapshot.
      const news = document || revision === this.stored?.revision ? undefined : (this.#findNews(revision) ?? undefined)
      return { saved: document !== undefined, snapshot: document || news ? null : this.stored, news }
    })
  }

  readonly saveCanvasDocumentIfRevision = (_: string, document: JsonRecord, revision: number, options?: CanvasSaveOptions) => {
    const sent = copy(document)
    return this.#answer(() => {
      // No canvas counts as revision 0, so a first save based on 0 creates it.
      const saved = revision === (this.stored?.revision ?? 0)
      if (saved) this.write(sent, options)
      return { saved, snapshot: this.stored }
    })
  }

  readonly mergeCanvasDocument = (_: string, document: JsonRecord, base: JsonRecord | null, options?: CanvasSaveOptions) => {
    const sent = copy([base, document]) as [CanvasDocument, CanvasDocument]
    return this.#answer(() => {
      // What is stored is read on arrival, so this merges with writes that came in between and is
      // never refused because of a revision.
      this.write(mergeCanvasDocuments(...sent, this.stored?.document as CanvasDocument | undefined), options)
      return this.stored!
    })
  }

  readonly onDidChange = (listener: (change: LocalStoreChange) => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** As an agent or the workspace folder does. */
  write(document: JsonRecord, options?: CanvasSaveOptions): void {
    this.stored = { document, revision: (this.stored?.revision ?? 0) + 1 }
    // Comes after the line above, because `document` reads from `stored`.
    this.#versions.set(this.stored.revision, this.document)
    this.saves.push(options?.updateProjectModifiedAt)
    // Names no project, so the adapter takes it as concerning its own.
    const change: LocalStoreChange = { scope: 'canvas', occurredAt: new Date().toISOString() }
    // Travels separately for each listener, so it can arrive before or after the answer to the
    // save that caused it.
    for (const listener of this.#listeners) void this.#travel().then(() => listener(change))
  }

  #findNews(since: number): CanvasNews | null {
    // After writes up to revision 4, asking since 2 gives the changes from 2 to 4 in one go, and
    // asking since 3 gives null.
    const before = since % 2 === 0 ? this.#versions.get(since) : undefined
    return before ? { changes: findCanvasChanges(before, this.document), revision: this.stored!.revision } : null
  }

  async #answer<Result>(run: () => Result): Promise<Result> {
    await this.#travel()
    const failure = this.fail()
    // After a failure nothing has run, so nothing is stored. The copy keeps later writes out of an
    // answer that is still underway.
    const result = failure ? undefined : copy(run())
    await this.#travel()
    // Electron puts such a prefix before errors from the main process, so code that reads messages
    // has to cope with it.
    if (failure) throw new Error(`Error invoking remote method 'localStore.canvas': Error: ${failure}`)
    return result as Result
  }

  #travel(): Promise<void> {
    return this.isSlow ? new Promise((arrive) => this.#underway.push(arrive)) : Promise.resolve()
  }
}

/** For tests: an editor that may always write and repairs nothing. */
export function createTestView() {
  return {
    document: createEmptyDocument('solo'),
    show: vi.fn<CanvasView['show']>(),
    synchronize: (document: CanvasDocument) => document,
    normalize: (document: CanvasDocument) => document,
    readProjectName: () => 'Rainy Night',
    canWrite: () => true,
    requestWrite: () => true,
    onSaveFailed: vi.fn<CanvasView['onSaveFailed']>(),
    onSaveRecovered: vi.fn<CanvasView['onSaveRecovered']>(),
    onClosingUnsaved: vi.fn<CanvasView['onClosingUnsaved']>(),
    onReplaced: vi.fn<CanvasView['onReplaced']>(),
    onCanvasReplaced: vi.fn<CanvasView['onCanvasReplaced']>(),
    onStored: vi.fn<CanvasView['onStored']>(),
  }
}

/** What a value is once it was stored. */
export function copy<Value>(value: Value): Value {
  // `JSON.parse` would throw on undefined. Fields that are undefined disappear, so `{ news:
  // undefined }` arrives as `{}`.
  return value === undefined ? value : JSON.parse(JSON.stringify(value))
}
