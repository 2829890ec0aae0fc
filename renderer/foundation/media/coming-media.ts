import { useSyncExternalStore } from 'react'
import { blobHashOf } from './local-asset-url'

/** The files that are still on their way from the account's other devices. Asked for while anybody shows media. */
class ComingMedia {
  #blobHashes: ReadonlySet<string> = new Set()
  readonly #listeners = new Set<() => void>()
  #stop = () => {}

  readonly list = (): ReadonlySet<string> => this.#blobHashes

  readonly subscribe = (listener: () => void): (() => void) => {
    if (this.#listeners.size === 0) this.#watch()
    this.#listeners.add(listener)
    return () => {
      this.#listeners.delete(listener)
      if (this.#listeners.size === 0) this.#stop()
    }
  }

  #watch(): void {
    const { sync, localStore } = window.tovan ?? {}
    const ask = () =>
      void sync?.listComingFiles?.().then(
        (blobHashes) => this.#change(blobHashes),
        () => {},
      )
    const stopAsking = sync?.onDidChange?.(ask)
    const stopHearing = localStore?.onDidChange?.(({ scope, entityId }) => {
      if (scope === 'assets' && entityId && this.#blobHashes.has(entityId)) ask()
    })
    this.#stop = () => {
      stopAsking?.()
      stopHearing?.()
    }
    ask()
  }

  #change(blobHashes: readonly string[]): void {
    if (blobHashes.length === this.#blobHashes.size && blobHashes.every((blobHash) => this.#blobHashes.has(blobHash))) return
    this.#blobHashes = new Set(blobHashes)
    for (const listener of this.#listeners) listener()
  }
}

const comingMedia = new ComingMedia()

export function useComingMedia(): ReadonlySet<string> {
  return useSyncExternalStore(comingMedia.subscribe, comingMedia.list)
}

/** Whether the stored media at the address isn't here yet. It shows by itself once it is. */
export function useIsComing(source: string | null | undefined): boolean {
  const blobHash = source ? blobHashOf(source) : undefined
  return useSyncExternalStore(comingMedia.subscribe, () => blobHash !== undefined && comingMedia.list().has(blobHash))
}
