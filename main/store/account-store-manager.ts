/*
 * Switches a single open store between accounts instead of opening one for each. An activation
 * withdraws access, takes over what an earlier store left, and only then grants access to the new
 * account. Switches are chained, so two of them don't overlap, and each carries the epoch it was
 * asked for in. It compares that epoch with the current one after every wait and stops quietly
 * when a later request has overtaken it.
 */
import type { Database } from 'better-sqlite3'
import { LocalStore } from './local-store'
import { enqueuePersonalWorkspaceSnapshot } from './synced/sync-queue'

/** What earlier versions of the program left of each account, and how the one store takes it over. */
export interface EarlierAccountStores {
  /**
   * Only an adoption with the key of the account being activated is finalized. Null or another key
   * leads to an import.
   */
  readUnifiedAdoption(userDataFolder: string): Promise<{ accountKey: string; sourceSnapshotSha256?: string } | null>
  legacyAccountPaths(userDataFolder: string, userId: string): { accountKey: string; databasePath: string }
  finalizeAdoptedAccountStore(adoption: {
    db: Database
    userId: string
    accountKey: string
    sourceDatabasePath: string
    sourceSnapshotSha256?: string
  }): boolean | Promise<boolean>
  importLegacyAccountStore(account: { db: Database; userDataDir: string; userId: string }): Promise<boolean>
  quarantineAdoptedAccountStore(adoption: { db: Database; accountKey: string }): void
}

/**
 * The latest switch that is still pending. Its promise is shared by all who ask for the same user
 * meanwhile.
 */
interface Activation {
  userId: string
  done: Promise<void>
}

/** Owns the one store of the program and moves it from account to account. Only the last account that was asked for gets it. */
export class AccountLocalStoreManager {
  readonly store: LocalStore
  readonly #earlierStores: EarlierAccountStores | undefined
  #activeUserId: string | null = null
  #activation: Activation | null = null
  /**
   * The end of the chain of switches. It doesn't reject, so a failed switch can't block the ones
   * after it.
   */
  #lastDone: Promise<void> = Promise.resolve()
  /** Raised by everything that overtakes the activations asked for before. */
  #epoch = 0

  constructor({ userDataFolder, earlierStores }: { userDataFolder: string; earlierStores?: EarlierAccountStores }) {
    this.store = new LocalStore({ userDataFolder, schemaMode: 'require-current' })
    this.#earlierStores = earlierStores
  }

  /** Null while an account is being activated. */
  getActiveUserId(): string | null {
    return this.#activeUserId
  }

  quarantineAdoptedAccountStore(accountKey: string | undefined): void {
    if (accountKey) this.#earlierStores?.quarantineAdoptedAccountStore({ db: this.store.db, accountKey })
  }

  activate(userId: string): Promise<void> {
    if (this.#activation?.userId === userId) return this.#activation.done
    // The old account stays active until the next switch begins. If Mei is active and Lan is
    // pending, asking for Mei must overtake Lan, so a pending activation rules this shortcut out.
    if (!this.#activation && this.#activeUserId === userId) return Promise.resolve()
    this.#epoch += 1
    const epoch = this.#epoch
    const done = this.#lastDone
      .then(() => this.#switchTo(userId, epoch))
      .finally(() => {
        // A later request may have put its own activation here, which must stay. The constant is
        // set by the time this runs, since promise callbacks wait for the current code to end.
        if (this.#activation === activation) this.#activation = null
      })
    const activation = { userId, done }
    this.#activation = activation
    // The caller gets the error from `done`; the chain only needs to know that the switch is over.
    this.#lastDone = done.catch(() => {})
    return done
  }

  deactivate(): void {
    this.#epoch += 1
    // Otherwise asking for the same account again would return the promise of the switch that was
    // just overtaken.
    this.#activation = null
    this.#withdraw()
  }

  close(): void {
    // A switch that is still waiting then stops at its next check instead of granting access on a
    // closed store.
    this.#epoch += 1
    this.store.close()
  }

  prepareForAppUpdate(): void {
    this.store.prepareForAppUpdate()
  }

  async #switchTo(userId: string, epoch: number): Promise<void> {
    // This comes before the withdrawal, so an overtaken switch doesn't sign anyone out.
    if (epoch !== this.#epoch) return
    this.#withdraw()
    const moved = await this.#takeOverEarlierStore(userId, epoch)
    if (epoch !== this.#epoch) return
    // Access is granted before the write, so the repair and the snapshot run with the account in
    // place.
    this.store.setAccessContext(userId)
    this.#activeUserId = userId
    this.store.write(() => {
      this.store.characters.repairAutomaticVoiceProfiles()
      if (moved) enqueuePersonalWorkspaceSnapshot(this.store, userId)
    }, 'none')
  }

  #withdraw(): void {
    this.#activeUserId = null
    this.store.setAccessContext(null)
  }

  /** Tells whether the account had content in it. */
  async #takeOverEarlierStore(userId: string, epoch: number): Promise<boolean> {
    const earlier = this.#earlierStores
    if (!earlier) return false
    const { db, userDataFolder } = this.store
    const adoption = await earlier.readUnifiedAdoption(userDataFolder)
    // Keeps an import from starting for an account that is no longer wanted. The false has no
    // effect, because the caller makes the same check.
    if (epoch !== this.#epoch) return false
    const { accountKey, databasePath } = earlier.legacyAccountPaths(userDataFolder, userId)
    if (adoption?.accountKey !== accountKey) return earlier.importLegacyAccountStore({ db, userDataDir: userDataFolder, userId })
    const { sourceSnapshotSha256 } = adoption
    return earlier.finalizeAdoptedAccountStore({ db, userId, accountKey, sourceDatabasePath: databasePath, sourceSnapshotSha256 })
  }
}
