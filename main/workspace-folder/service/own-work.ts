import { AsyncLocalStorage } from 'node:async_hooks'
import type { LocalStore } from '../../store'
import { workspaceFailure } from '../../store/folders/workspace-failure'

interface Permit {
  userId: string | null
  /** Whoever makes the store's changes sees to the folder too. */
  mirrorsItself: boolean
  validate?: () => void
  /** Timers, watchers and listeners inherit the permit of the work that set them up, and must not use it later. */
  ended: boolean
}

/** Tells the service's own work from everybody else's, across all its waits. */
export class OwnWork {
  readonly #store: LocalStore
  readonly #permits = new AsyncLocalStorage<Permit | null>()

  constructor(store: LocalStore) {
    this.#store = store
  }

  /** The work may write while the folder takes no changes from others, for as long as the account stays and `validate` passes. */
  async run<Result>(work: () => Promise<Result>, options: Pick<Permit, 'mirrorsItself' | 'validate'>): Promise<Result> {
    const permit = { ...options, userId: this.#store.getAccessContext().userId, ended: false }
    try {
      return await this.#permits.run(permit, work)
    } finally {
      permit.ended = true
    }
  }

  /** For calling listeners, whose writes are their own. */
  outside(work: () => void): void {
    this.#permits.run(null, work)
  }

  get mirrorsItself(): boolean {
    return this.#permit?.mirrorsItself === true
  }

  /** False without a permit. Fails when there is one that no longer holds. */
  permitsWrite(): boolean {
    const permit = this.#permit
    if (!permit) return false
    if (permit.userId !== this.#store.getAccessContext().userId)
      throw workspaceFailure('WORKSPACE_ACCOUNT_CHANGED', 'The active account changed during Workspace initialization.')
    permit.validate?.()
    return true
  }

  get #permit(): Permit | undefined {
    const permit = this.#permits.getStore()
    return permit && !permit.ended ? permit : undefined
  }
}
