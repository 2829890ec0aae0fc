import type { SyncResolution } from '#bridge/sync'
import { failureMessage } from '#schema/generation/technical-message'
import type { LocalStoreScope } from '#schema/records/local-store-change'
import type { PersonalSyncConflict, SyncEntityStatus, SyncEntityType } from '#schema/records/sync-operation'
import type { PersonalSyncService } from './personal-sync-service'
import type { ReportActivity } from './push'
import { entityKey } from './sync-cloud'
import { findSyncUser, requireSyncUser, type SyncDeps } from './sync-run'

interface Deps extends SyncDeps {
  service: Pick<
    PersonalSyncService,
    'synchronizePersonalWorkspace' | 'countUnsent' | 'resolveConflict' | 'carryLateFiles' | 'isCarryingRestOf' | 'stopCarrying'
  >
  /** Any status may have changed. */
  notify: () => void
  mayRun: () => boolean
}

const LOCAL_CHANGE_DELAY_MS = 2000
const REMOTE_CHECK_INTERVAL_MS = 60_000
const FAILURE_RETRY_DELAY_MS = 30_000
/** A file that can't get through would use up the line, since its upload begins anew. */
const LONGEST_CARRY_PAUSE_MS = 60 * 60_000
const WATCHED_SCOPES: LocalStoreScope[] = ['worlds', 'picture_runs', 'projects', 'canvas', 'shows', 'episodes', 'shots', 'draft_assets']

/** Synchronises in the background, one run at a time: soon after local changes, once a minute, and when it is asked to. */
export class PersonalAutoSync {
  readonly #deps: Deps
  readonly #pushing = new Set<string>()
  #started: { interval: NodeJS.Timeout; unsubscribe: () => void } | undefined
  #pending: { timer: NodeJS.Timeout; pull: boolean } | undefined
  #running: Promise<void> | undefined
  readonly #carrying = new Set<Promise<void>>()
  #carryPauseMs = 0
  #carryPauseEnd = 0
  #pullRequested = true
  /** On the clock of `performance`, which nobody can set. */
  #backOffEnd = 0

  constructor(deps: Deps) {
    this.#deps = deps
  }

  start(): void {
    if (this.#started) return
    const unsubscribe = this.#deps.store.subscribe(({ scope }) => {
      if (!WATCHED_SCOPES.includes(scope)) return
      this.#deps.notify()
      this.schedule({ pull: false, delayMs: LOCAL_CHANGE_DELAY_MS })
    })
    this.#started = { unsubscribe, interval: setInterval(() => this.schedule({ pull: true }), REMOTE_CHECK_INTERVAL_MS) }
    this.schedule({ pull: true })
  }

  stop(): void {
    clearTimeout(this.#pending?.timer)
    clearInterval(this.#started?.interval)
    this.#started?.unsubscribe()
    this.#pending = undefined
    this.#started = undefined
  }

  /** Answers how many projects and worlds have changes that could not be sent. */
  async sendUnsent(): Promise<number> {
    const { service, mayRun, notify } = this.#deps
    await this.#running?.catch(() => {})
    if (findSyncUser(this.#deps) === null) return 0
    if (mayRun() && service.countUnsent() > 0) {
      const run = service.synchronizePersonalWorkspace(false, undefined, { isLast: true })
      this.#running = run.finally(() => (this.#running = undefined))
      await this.#running.catch((error) => console.warn('[personal-sync] The last changes could not be sent:', failureMessage(error)))
      notify()
    }
    return findSyncUser(this.#deps) === null ? 0 : service.countUnsent()
  }

  /** Before the program ends: who goes on at another computer finds all of it there. */
  async finish(): Promise<void> {
    await this.pauseAndDrain()
    if (!this.#deps.mayRun() || findSyncUser(this.#deps) === null) return
    await this.#deps.service.synchronizePersonalWorkspace(false, undefined, { isLast: true })
  }

  async pauseAndDrain(): Promise<void> {
    this.stop()
    this.#deps.service.stopCarrying()
    await this.#running?.catch(() => {})
    await Promise.all(this.#carrying)
  }

  onAccountChanged(): void {
    this.#backOffEnd = 0
    this.#carryPauseEnd = 0
    this.#deps.notify()
    this.schedule({ pull: true })
  }

  /** A stopped scheduler only remembers that a pull is wanted. */
  schedule({ pull, delayMs = 0 }: { pull: boolean; delayMs?: number }): void {
    this.#pullRequested ||= pull
    if (!this.#started || (this.#pending?.pull && !pull)) return
    clearTimeout(this.#pending?.timer)
    this.#pending = { pull, timer: setTimeout(() => void this.#run(), Math.max(delayMs, this.#backOffEnd - performance.now())) }
  }

  getEntityStatus(entityType: SyncEntityType, entityId: string): SyncEntityStatus {
    if (this.#pushing.has(entityKey({ entityType, entityId }))) return 'syncing'
    const status = this.#deps.store.sync.getPersonalSyncStatus(entityType, entityId)
    return status !== 'conflict' && this.#deps.service.isCarryingRestOf(entityType, entityId) ? 'syncing' : status
  }

  listConflicts(): PersonalSyncConflict[] {
    return this.#deps.store.sync.listPersonalSyncConflicts()
  }

  /** Answers the id of the world that is synced: for a world of the shared workspace, its personal copy. */
  async enableWorld(worldId: string): Promise<string> {
    const { store, notify } = this.#deps
    await this.#running
    requireSyncUser(this.#deps)
    const world = store.repositories.worlds.getWorldRecord(worldId)
    if (!world) throw new Error('World was not found.')
    if (!store.sync.isSharedWorkspace(world.workspaceId)) return worldId
    const copy = store.sync.createPersonalWorldFork(worldId)
    notify()
    this.schedule({ pull: false })
    return copy.world.id
  }

  /** Does nothing for a conflict that has been settled meanwhile. */
  async resolveConflict(conflictId: string, localOperationId: string, resolution: SyncResolution): Promise<void> {
    await this.#running
    const conflict = this.listConflicts().find(({ id }) => id === conflictId)
    if (!conflict) return
    if (conflict.localOperationId !== localOperationId) throw new Error('SYNC_CONFLICT_STALE')
    await this.#deps.service.resolveConflict(conflict, resolution)
    this.#deps.notify()
    this.schedule({ pull: true })
  }

  async #run(): Promise<void> {
    const { service, notify, mayRun } = this.#deps
    this.#pending = undefined
    if (!mayRun()) return
    if (this.#running) return this.schedule({ pull: this.#pullRequested, delayMs: LOCAL_CHANGE_DELAY_MS })
    if (findSyncUser(this.#deps) === null) return
    const pull = this.#pullRequested
    this.#pullRequested = false
    const onActivity: ReportActivity = (activity) => {
      if (activity.active) this.#pushing.add(entityKey(activity))
      else this.#pushing.delete(entityKey(activity))
      notify()
    }
    this.#running = service.synchronizePersonalWorkspace(pull, onActivity, { onProgress: notify })
    notify()
    try {
      await this.#running
      // The line is back.
      if (this.#backOffEnd > 0) this.#carryPauseEnd = 0
      this.#backOffEnd = 0
    } catch (error) {
      this.#retryAfter(error)
    } finally {
      this.#pushing.clear()
      this.#running = undefined
      notify()
    }
    if (!this.#started) return
    const carrying = this.#carryLateFiles().finally(() => this.#carrying.delete(carrying))
    this.#carrying.add(carrying)
  }

  /** Beside the next runs. What has arrived is made use of by one of them. */
  async #carryLateFiles(): Promise<void> {
    if (performance.now() < this.#carryPauseEnd || findSyncUser(this.#deps) === null) return
    try {
      if (!(await this.#deps.service.carryLateFiles())) return
      this.schedule({ pull: true })
      this.#carryPauseMs = 0
    } catch (error) {
      console.warn('[personal-sync] A file is still to come or to go:', failureMessage(error))
      this.#carryPauseMs = Math.min(Math.max(this.#carryPauseMs * 2, FAILURE_RETRY_DELAY_MS), LONGEST_CARRY_PAUSE_MS)
      this.#carryPauseEnd = performance.now() + this.#carryPauseMs
    }
  }

  #retryAfter(error: unknown): void {
    const isOtherAccount = failureMessage(error).includes('active account changed')
    if (!isOtherAccount) console.warn('[personal-sync] Background sync failed:', failureMessage(error))
    this.#backOffEnd = isOtherAccount ? 0 : performance.now() + FAILURE_RETRY_DELAY_MS
    this.schedule({ pull: true })
  }
}
