import { useSyncExternalStore } from 'react'
import { isEqual } from '#schema/is-equal'
import type { FileAbsence } from '#schema/records/sync-operation'
import { blobHashOf } from './local-asset-url'

export type AbsentFiles = Readonly<Record<string, FileAbsence>>

/** The files that the account's other devices have and this one hasn't yet. Asked for while anybody shows media. */
class AbsentMedia {
  #files: AbsentFiles = {}
  readonly #listeners = new Set<() => void>()
  #stop = () => {}

  readonly list = (): AbsentFiles => this.#files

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
      void sync?.listAbsentFiles?.().then(
        (files) => this.#change(files),
        () => {},
      )
    const stopAsking = sync?.onDidChange?.(ask)
    const stopHearing = localStore?.onDidChange?.(({ scope, entityId }) => {
      if (scope === 'assets' && entityId && this.#files[entityId]) ask()
    })
    this.#stop = () => {
      stopAsking?.()
      stopHearing?.()
    }
    ask()
  }

  #change(files: AbsentFiles): void {
    if (isEqual(files, this.#files)) return
    this.#files = files
    for (const listener of this.#listeners) listener()
  }
}

const absentMedia = new AbsentMedia()

/** As it was told last, while anybody shows media. */
export const listAbsentMedia = (): AbsentFiles => absentMedia.list()

export function useAbsentMedia(): AbsentFiles {
  return useSyncExternalStore(absentMedia.subscribe, absentMedia.list)
}

/** Why the stored media at the address isn't here yet. It shows by itself once it is. */
export function useAbsence(source: string | null | undefined): FileAbsence | undefined {
  const blobHash = source ? blobHashOf(source) : undefined
  return useSyncExternalStore(absentMedia.subscribe, () => (blobHash === undefined ? undefined : absentMedia.list()[blobHash]))
}
