/*
 * Keeps a canvas document in browser storage and, in collaboration, passes documents and presence
 * between tabs over a BroadcastChannel. The latest snapshot is the shared state: local saves and
 * incoming messages both go through the same private steps, which update it and tell the
 * listeners. The channel lives from the first subscription to the last unsubscription, and without
 * a listener nothing is sent or received.
 */
import { type CanvasDocument, createEmptyDocument } from '#schema/canvas/canvas-document'
import type { CanvasPresence, CanvasSnapshot } from '#schema/canvas/canvas-snapshot'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import { StoredValue } from '../library/browser-store/stored-value'
import { type CanvasAdapter, replacePresence } from './canvas-adapter'
import type { CanvasAdapterOptions } from './store-canvas-adapter'

type BrowserCanvasOptions = Omit<CanvasAdapterOptions, 'projectId'>

type Message = { type: 'document'; document: CanvasDocument } | { type: 'presence'; presence: CanvasPresence }

const CHANNEL = 'tovan-studio-canvas'

/** Keeps the canvas in the browser's storage. */
export function createSoloCanvasAdapter(options: BrowserCanvasOptions): CanvasAdapter {
  return new BrowserCanvasAdapter({ ...options, mode: 'solo' }, false)
}

/** The same, and every tab with the project shows what the others do. */
export function createCollaborationCanvasAdapter(options: BrowserCanvasOptions): CanvasAdapter {
  // Where the browser has no BroadcastChannel, the adapter still stores the document but keeps to
  // its own tab.
  return new BrowserCanvasAdapter({ ...options, mode: 'collaboration' }, 'BroadcastChannel' in globalThis)
}

class BrowserCanvasAdapter implements CanvasAdapter {
  readonly #storage: StoredValue<CanvasDocument>
  readonly #channelName: string | undefined
  readonly #listeners = new Set<(snapshot: CanvasSnapshot) => void>()
  #channel: BroadcastChannel | undefined
  #snapshot: CanvasSnapshot

  constructor({ mode, storageKey, currentUser }: BrowserCanvasOptions, isShared: boolean) {
    this.#storage = new StoredValue(storageKey, (value) => readCanvasDocument(value, mode))
    // The storage key is part of the name, so tabs with different projects don't hear each other.
    this.#channelName = isShared ? `${CHANNEL}:${storageKey}` : undefined
    this.#snapshot = { document: createEmptyDocument(mode), presence: [currentUser] }
  }

  async load(): Promise<CanvasSnapshot> {
    // With nothing to read in storage, the document of the current snapshot stays, which at first
    // is an empty one.
    this.#snapshot = { ...this.#snapshot, document: this.#storage.get() ?? this.#snapshot.document }
    return this.#snapshot
  }

  async save(document: CanvasDocument): Promise<void> {
    // Storage comes first, so the document is kept before other tabs hear of it. The tab's own
    // listeners are told as well.
    this.#keep(document)
    this.#post({ type: 'document', document })
  }

  /** Storage is written at once. */
  saveLast(document: CanvasDocument): Promise<void> {
    return this.save(document)
  }

  subscribe(listener: (snapshot: CanvasSnapshot) => void): () => void {
    if (this.#listeners.size === 0 && this.#channelName) {
      this.#channel = new BroadcastChannel(this.#channelName)
      this.#channel.onmessage = ({ data }: MessageEvent<Message>) => {
        // Goes to #keep and not to save, which would post the document again and send it back and
        // forth between the tabs.
        if (data.type === 'document') this.#keep(data.document)
        else this.#meet(data.presence)
      }
    }
    this.#listeners.add(listener)
    return () => {
      if (this.#listeners.delete(listener) && this.#listeners.size === 0) this.#channel?.close()
    }
  }

  updatePresence(presence: CanvasPresence): void {
    if (!this.#channelName) return
    this.#meet(presence)
    this.#post({ type: 'presence', presence })
  }

  #keep(document: CanvasDocument): void {
    this.#storage.set(document)
    this.#tell({ document })
  }

  #meet(entry: CanvasPresence): void {
    // Presence is told but not stored. From [mei], a sign from ben makes [mei, ben]; a later one
    // from mei makes [ben, mei].
    this.#tell({ presence: replacePresence(this.#snapshot.presence, entry) })
  }

  #post(message: Message): void {
    // After the last listener has gone, #channel still holds the closed channel, and posting to
    // that would throw.
    if (this.#listeners.size > 0) this.#channel?.postMessage(message)
  }

  #tell(change: Partial<CanvasSnapshot>): void {
    this.#snapshot = { ...this.#snapshot, ...change }
    // Goes through a copy, so a listener may subscribe or unsubscribe while it is being called.
    for (const listener of [...this.#listeners]) listener(this.#snapshot)
  }
}
