import { unwatchFile, watchFile } from 'node:fs'
import { join } from 'node:path'
import type { LocalWorkspaceState } from '#bridge/local-store/workspace-folder'
import { workspaceMarkerName } from '../formats'

const LOOK_EVERY_MS = 2000

/** Looks for a folder that went with its drive until it is back, since no watcher outlasts that. */
export class ReturnWatch {
  readonly #onReturn: () => void
  #marker: string | undefined

  constructor(onReturn: () => void) {
    this.#onReturn = onReturn
  }

  /** To be told of every state. */
  follow({ status, rootPath }: Pick<LocalWorkspaceState, 'status' | 'rootPath'>): void {
    const marker = status === 'unavailable' && rootPath ? join(rootPath, workspaceMarkerName) : undefined
    if (marker === this.#marker) return
    this.close()
    this.#marker = marker
    if (!marker) return
    let isAway = false
    watchFile(marker, { persistent: false, interval: LOOK_EVERY_MS }, ({ nlink }) => {
      if (isAway && nlink > 0) this.#onReturn()
      isAway = nlink === 0
    })
  }

  close(): void {
    if (this.#marker) unwatchFile(this.#marker)
    this.#marker = undefined
  }
}
