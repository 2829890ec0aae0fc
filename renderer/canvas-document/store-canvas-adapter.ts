import type { CanvasSaveOptions } from '#bridge/local-store/projects'
import { applyCanvasChanges, type CanvasChangesResult, type CanvasNews, findShortCanvasChanges } from '#schema/canvas/canvas-changes'
import { type CanvasDocument, type CanvasMode, createEmptyDocument } from '#schema/canvas/canvas-document'
import type { CanvasPresence, CanvasSnapshot } from '#schema/canvas/canvas-snapshot'
import { readLegacyDocument } from '#interface-rules/canvas/legacy-document'
import { mergeCanvasDocuments, omitUnchangedEntities } from '#schema/canvas/merge-canvas-documents'
import type { VersionedCanvasDocument } from '#schema/records/canvas-document'
import type { LocalStoreChange } from '#schema/records/local-store-change'
import { type LocalStore, localStore } from '../library/local-store'
import { offerStoredCanvas } from '../library/projects/stored-canvas-documents'
import { type CanvasAdapter, replacePresence } from './canvas-adapter'
import { type StoredCanvas, shareUnchanged, toVersionedCanvasDocument } from './versioned-canvas-document'

export type CanvasStore = Pick<
  LocalStore,
  | 'getCanvasDocumentSnapshot'
  | 'getCanvasDocumentRevision'
  | 'getCanvasNews'
  | 'saveCanvasChanges'
  | 'saveCanvasDocumentIfRevision'
  | 'mergeCanvasDocument'
  | 'onDidChange'
>

export interface CanvasAdapterOptions {
  projectId: string
  mode: CanvasMode
  currentUser: CanvasPresence
  /** Where the browser's storage has the canvas, when the store has none. */
  storageKey: string
}

const ATTEMPTS = 5
/** Whoever writes is announced; looking also without that is a precaution. */
const LOOK_EVERY_MS = 1500

/** Keeps the canvas of a project in the store, where agents, the workspace folder and sync write it too. */
export function createSqliteCanvasAdapter(options: CanvasAdapterOptions): CanvasAdapter {
  const store = localStore()
  if (!store) throw new Error('Local canvas storage requires the desktop storage bridge.')
  return new StoreCanvasAdapter(store, options)
}

export class StoreCanvasAdapter implements CanvasAdapter {
  readonly #store: CanvasStore
  readonly #options: CanvasAdapterOptions
  readonly #listeners = new Set<(snapshot: CanvasSnapshot) => void>()
  #snapshot: CanvasSnapshot
  /**
   * The stored version that all unsaved edits go back to. It only changes together with the shown document, which has then
   * taken over what is new in it; any other base would make a merge believe that the user has deleted that.
   */
  #stored: StoredCanvas | undefined
  #isOpen = false
  #opening: Promise<void> | undefined
  /** The document that is being saved. */
  #saving: CanvasDocument | undefined
  #isReading = false
  /** Whether to look again for what others have stored. */
  #isLookDue = false
  #stopFollowing = () => {}

  constructor(store: CanvasStore, options: CanvasAdapterOptions) {
    this.#store = store
    this.#options = options
    this.#snapshot = { document: createEmptyDocument(options.mode), presence: [options.currentUser] }
  }

  async load(): Promise<CanvasSnapshot> {
    if (!this.#isOpen) {
      this.#opening ??= this.#open().finally(() => {
        this.#opening = undefined
      })
      await this.#opening
    }
    return this.#snapshot
  }

  stage(document: CanvasDocument): void {
    this.#snapshot = { ...this.#snapshot, document }
  }

  save(document: CanvasDocument, options?: CanvasSaveOptions): Promise<void> {
    return this.#save(document, () => this.#send(document, options))
  }

  /** One message, which needs no answer: the store merges in what others have saved meanwhile. */
  async saveLast(document: CanvasDocument, options?: CanvasSaveOptions): Promise<void> {
    const { document: base } = this.#stored ?? {}
    const saving = this.#saving
    if (!saving) return this.#save(document, () => this.#merge(document, base, options))
    // That one may be refused or fail yet. Sent like this it is stored in any case, and the edits since then go back to it.
    const merges = [this.#merge(saving, base, options)]
    if (document !== saving) merges.push(this.#merge(document, saving, options))
    await Promise.all(merges)
  }

  subscribe(listener: (snapshot: CanvasSnapshot) => void): () => void {
    if (this.#listeners.size === 0) this.#stopFollowing = this.#follow()
    this.#listeners.add(listener)
    return () => {
      if (this.#listeners.delete(listener) && this.#listeners.size === 0) this.#stopFollowing()
    }
  }

  updatePresence(entry: CanvasPresence): void {
    this.#snapshot = { ...this.#snapshot, presence: replacePresence(this.#snapshot.presence, entry) }
    this.#tell()
  }

  async #save(document: CanvasDocument, send: () => Promise<StoredCanvas>): Promise<void> {
    this.stage(document)
    this.#saving = document
    try {
      const saved = await send()
      this.#stored = saved
      // The page may have gone on meanwhile. As always, what others have stored counts where it has changed the same.
      this.#show(mergeCanvasDocuments(document, this.#snapshot.document, saved.document))
    } finally {
      this.#saving = undefined
      void this.#look()
    }
  }

  get #revision(): number {
    return this.#stored?.revision ?? 0
  }

  async #open(): Promise<void> {
    const { mode, storageKey } = this.#options
    this.#stored = await this.#read()
    const document = this.#stored?.document ?? readLegacyDocument(mode, storageKey, (key) => localStorage.getItem(key))
    if (document) this.stage(document)
    this.#isOpen = true
  }

  /** Whoever has saved meanwhile is merged in. */
  async #send(document: CanvasDocument, options?: CanvasSaveOptions): Promise<StoredCanvas> {
    const { projectId } = this.#options
    let remote = this.#stored
    let refusedRevision: number | undefined
    for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
      const merged = mergeCanvasDocuments(this.#stored?.document, document, remote?.document)
      const revision = remote?.revision ?? 0
      // Changes that don't fit the stored document although it is that revision: then the whole one goes.
      const { saved, snapshot, news }: CanvasChangesResult =
        remote && revision !== refusedRevision
          ? await this.#store.saveCanvasChanges(projectId, findShortCanvasChanges(remote.document, merged), revision, options)
          : await this.#store.saveCanvasDocumentIfRevision(projectId, merged, revision, options)
      if (remote && news) remote = this.#applyNews(remote, news, merged) ?? (await this.#read())
      else remote = snapshot ? this.#receive(snapshot, merged) : undefined
      if (saved) return remote ?? { document: merged, revision: revision + 1 }
      refusedRevision = revision
    }
    // Somebody else is first each time, such as an agent at work: then the store unites both.
    return this.#merge(document, this.#stored?.document, options)
  }

  async #merge(document: CanvasDocument, base: CanvasDocument | undefined, options?: CanvasSaveOptions): Promise<StoredCanvas> {
    const edits = base ? omitUnchangedEntities(base, document) : ([null, document] as const)
    const stored = await this.#store.mergeCanvasDocument(this.#options.projectId, edits[1], edits[0], options)
    return this.#receive(stored, document)!
  }

  #follow(): () => void {
    const stopListening = this.#store.onDidChange((change) => {
      if (this.#isConcerned(change)) void this.#look()
    })
    const timer = setInterval(() => void this.#look(), LOOK_EVERY_MS)
    const stopOffering = offerStoredCanvas(this.#options.projectId, () => this.#stored)
    void this.#look()
    return () => {
      stopListening()
      stopOffering()
      clearInterval(timer)
    }
  }

  #isConcerned({ scope, projectId, projectIds }: LocalStoreChange): boolean {
    if (scope !== 'canvas') return false
    return projectIds ? projectIds.includes(this.#options.projectId) : !projectId || projectId === this.#options.projectId
  }

  /** Takes over what others have stored. */
  async #look(): Promise<void> {
    this.#isLookDue = true
    if (this.#isReading) return
    this.#isReading = true
    try {
      while (this.#isLookDue && this.#isOpen && !this.#saving) {
        this.#isLookDue = false
        const revision = await this.#store.getCanvasDocumentRevision(this.#options.projectId)
        if (this.#saving || revision <= this.#revision) continue
        const stored = (await this.#readNews()) ?? (await this.#read())
        if (!this.#saving && stored && stored.revision > this.#revision) this.#takeOver(stored)
      }
    } catch {
      // The next time is soon.
    } finally {
      this.#isReading = false
    }
  }

  /** What a save would make of it, so that the user's edits stay and are still to be saved. */
  #takeOver(stored: StoredCanvas): void {
    const document = mergeCanvasDocuments(this.#stored?.document, this.#snapshot.document, stored.document)
    this.#stored = stored
    this.#show(document)
  }

  /** Only what has changed: a large canvas takes seconds to travel, and an agent at work changes it all the time. */
  async #readNews(): Promise<StoredCanvas | undefined> {
    const stored = this.#stored
    const news = stored && (await this.#store.getCanvasNews(this.#options.projectId, stored.revision))
    return news ? this.#applyNews(stored, news, this.#snapshot.document) : undefined
  }

  #applyNews(stored: StoredCanvas, { changes, revision }: CanvasNews, known: CanvasDocument): StoredCanvas | undefined {
    const document = applyCanvasChanges(stored.document, changes)
    return document && this.#receive({ document, revision }, known)
  }

  async #read(): Promise<StoredCanvas | undefined> {
    return this.#receive(await this.#store.getCanvasDocumentSnapshot(this.#options.projectId), this.#snapshot.document)
  }

  #receive(stored: VersionedCanvasDocument | null, known: CanvasDocument): StoredCanvas | undefined {
    if (!stored) return undefined
    const view = { width: innerWidth, height: innerHeight }
    const canvas = toVersionedCanvasDocument(stored, this.#options.mode, known.viewport, view)
    // An empty canvas in its place would be written over it.
    if (!canvas) throw new Error(`[CANVAS_DOCUMENT_UNREADABLE] What is stored for project ${this.#options.projectId} is no canvas.`)
    return { ...canvas, document: shareUnchanged(canvas.document, known) }
  }

  #show(document: CanvasDocument): void {
    if (document === this.#snapshot.document) return
    this.stage(document)
    this.#tell()
  }

  #tell(): void {
    for (const listener of [...this.#listeners]) listener(this.#snapshot)
  }
}
