import { showWithOthers } from './shared-redraws'

/** A picture in memory. */
export interface Picture {
  /** The cache revokes it. */
  objectUrl: string
  /** Of the decoded picture: 4 a pixel. */
  bytes: number
  /** Keeps the decoded picture alive, so that it shows at once. */
  decoded?: HTMLImageElement | undefined
}

/** The place of one picture, from the moment in which somebody first wants it. */
export interface CachedPicture {
  readonly key: string
  readonly topic: string
  /** How many show the picture or wait for it. */
  users: number
  isGone: boolean
  picture?: Picture
  /** Resolves with whether the picture came. */
  loading?: Promise<boolean>
}

/** Fails once nobody wants the picture any more. To be called after every wait. */
export type CheckWanted = () => void

interface Limits {
  maxEntries: number
  maxBytes: number
  /** Of the decoded pictures that are kept alive. */
  maxDecodedBytes?: number
}

/** Pictures under object URLs. A picture in use always stays; of the others the longest unused give way. */
export class PictureCache {
  /** Goes up when all pictures are thrown away at once. */
  generation = 0
  readonly #limits: Limits
  /** The longest unused first. */
  readonly #entries = new Map<string, CachedPicture>()
  readonly #listeners = new Map<string, Set<() => void>>()
  #bytes = 0
  #decodedBytes = 0
  #willPrune = false

  constructor(limits: Limits) {
    this.#limits = limits
  }

  /** Nothing while the picture is on its way. */
  find(key: string): CachedPicture | undefined {
    const entry = this.#entries.get(key)
    return entry?.picture && entry
  }

  /** Hears when a picture of the topic has come or gone. */
  subscribe(topic: string, listener: () => void): () => void {
    const listeners = this.#listeners.get(topic) ?? new Set()
    this.#listeners.set(topic, listeners.add(listener))
    return () => {
      listeners.delete(listener)
      if (listeners.size === 0 && this.#listeners.get(topic) === listeners) this.#listeners.delete(topic)
    }
  }

  /** Loads the picture unless it is here or on its way. It stays until it is released. */
  want(key: string, topic: string, load: (checkWanted: CheckWanted) => Promise<Picture>) {
    const entry = this.#entries.get(key) ?? { key, topic, users: 0, isGone: false }
    const release = this.use(entry)
    entry.loading ??= this.#fill(entry, load)
    return { loading: entry.loading, release }
  }

  /** The picture stays until it is released. */
  use(entry: CachedPicture): () => void {
    let isUsed = true
    entry.users++
    this.#touch(entry)
    return () => {
      if (!isUsed) return
      isUsed = false
      entry.users--
      this.#touch(entry)
      if (entry.isGone) revokeUnused(entry)
      else this.#pruneSoon()
    }
  }

  clear(): void {
    this.generation++
    for (const entry of this.#entries.values()) this.#drop(entry)
  }

  async #fill(entry: CachedPicture, load: (checkWanted: CheckWanted) => Promise<Picture>): Promise<boolean> {
    try {
      const picture = await load(() => {
        if (!this.#isWanted(entry)) throw new Error('The image is no longer visible.')
      })
      if (!this.#isWanted(entry)) {
        URL.revokeObjectURL(picture.objectUrl)
        return false
      }
      entry.picture = picture
      this.#bytes += picture.bytes
      if (picture.decoded) this.#decodedBytes += picture.bytes
      this.#touch(entry)
      showWithOthers(() => this.#tell(entry))
      return true
    } catch {
      this.#drop(entry)
      return false
    } finally {
      this.#prune()
    }
  }

  /** Whoever comes after a picture was given up finds an empty place, not a failure. */
  #isWanted(entry: CachedPicture): boolean {
    if (entry.users === 0) this.#drop(entry)
    return !entry.isGone
  }

  #touch(entry: CachedPicture) {
    if (entry.isGone) return
    this.#entries.delete(entry.key)
    this.#entries.set(entry.key, entry)
  }

  /** Once for all pictures that a view releases together. */
  #pruneSoon() {
    if (this.#willPrune) return
    this.#willPrune = true
    queueMicrotask(() => {
      this.#willPrune = false
      this.#prune()
    })
  }

  #prune() {
    const { maxEntries, maxBytes, maxDecodedBytes = 0 } = this.#limits
    for (const entry of this.#entries.values()) {
      if (this.#entries.size <= maxEntries && this.#bytes <= maxBytes) break
      if (entry.users === 0) this.#drop(entry)
    }
    for (const entry of this.#entries.values()) {
      if (this.#decodedBytes <= maxDecodedBytes) break
      this.#forgetDecoded(entry)
    }
  }

  #drop(entry: CachedPicture) {
    if (entry.isGone) return
    entry.isGone = true
    this.#entries.delete(entry.key)
    this.#forgetDecoded(entry)
    this.#bytes -= entry.picture?.bytes ?? 0
    revokeUnused(entry)
    this.#tell(entry)
  }

  #forgetDecoded({ picture }: CachedPicture) {
    if (!picture?.decoded) return
    picture.decoded = undefined
    this.#decodedBytes -= picture.bytes
  }

  #tell({ topic }: CachedPicture) {
    for (const listener of this.#listeners.get(topic) ?? []) listener()
  }
}

function revokeUnused({ users, picture }: CachedPicture) {
  if (users === 0 && picture) URL.revokeObjectURL(picture.objectUrl)
}
