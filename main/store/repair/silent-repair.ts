import { type JsonRecord, toRecord } from '#schema/record-reading'
import type { WorldBundle } from '#schema/records/world'
import { RepairQueries } from '../../db'
import { RepairApplication, type WorkspaceSilentRepairPlan } from './silent-repair-application'
import type { StoreCore } from '../store-core'
import type { WorkspaceFolders } from '../folders/workspace-folders'
import { type RepairContext, silentWorkspaceRepairSettingKey } from '../folders/workspace-relocation'

export interface SilentWorkspaceRepairResult {
  insertedProjects: number
  insertedWorlds: number
  insertedMediaVersions: number
  alreadyApplied: boolean
}

export interface SilentRepairInput {
  receiptKey: string
  /** How the repair came to be complete. */
  receipt: JsonRecord
  /** What the caller has verified. */
  expected: RepairContext
  /** Without one, only the receipt is written. */
  plan?: WorkspaceSilentRepairPlan
}

const REPAIR_WORLD_ID = /^world_repair_[0-9a-f]{32}$/
const NOTHING_INSERTED = { insertedProjects: 0, insertedWorlds: 0, insertedMediaVersions: 0 }

/** The store's side of the repair that brings back, once, what an upgrade left only in backups. */
export class SilentRepair {
  readonly #core: StoreCore
  readonly #folders: WorkspaceFolders

  constructor(core: StoreCore, folders: WorkspaceFolders) {
    this.#core = core
    this.#folders = folders
  }

  /** The receipt is committed with the records, so that no second attempt can bring back what the user has deleted since. */
  applySilentWorkspaceRepair({ receiptKey, receipt, expected, plan }: SilentRepairInput): SilentWorkspaceRepairResult {
    const key = silentWorkspaceRepairSettingKey(receiptKey, expected)
    if (key !== silentWorkspaceRepairSettingKey(receiptKey, this.#context())) throw new Error('Silent repair Workspace context changed.')
    if (this.#core.isRecovering) throw new Error('Workspace recovery is already running.')
    if (this.#settings.getJson(key) !== null) return { ...NOTHING_INSERTED, alreadyApplied: true }
    return this.#core.write(() => {
      const result = { ...(plan ? new RepairApplication(this.#core).apply(plan) : NOTHING_INSERTED), alreadyApplied: false }
      this.#settings.setJson(key, { completed: true, result, source: receipt })
      return result
    }, 'none')
  }

  isRepairCompleted(receiptKey: string, context: RepairContext): boolean {
    return toRecord(this.#folders.getSilentWorkspaceRepairReceipt(receiptKey, context)).completed === true
  }

  /** The content that all accounts share is repaired by whichever comes first. */
  isSharedRepairCompleted(identity: string): boolean {
    return this.isRepairCompleted(`shared:${identity}`, { ...this.#context(), ownerId: null })
  }

  completeSharedSilentWorkspaceRepair(identity: string): void {
    const context = { ...this.#context(), ownerId: null }
    if (!context.rootPath || !context.localWorkspaceId) throw new Error('Shared repair requires a mounted Workspace.')
    this.#settings.setJson(silentWorkspaceRepairSettingKey(`shared:${identity}`, context), { completed: true })
  }

  /** Which of the entities are still alive in the local workspace in which an earlier plan was applied. */
  getAppliedSilentRepairLocalEntities(receiptKey: string, context: RepairContext, ids: { projectIds: string[]; worldIds: string[] }) {
    const { ownerId, rootPath } = this.#context()
    if (context.ownerId !== ownerId || context.rootPath !== rootPath || !this.isRepairCompleted(receiptKey, context)) {
      throw new Error('Unverified predecessor repair context.')
    }
    const queries = new RepairQueries(this.#core.db)
    const isAlive = (kind: 'project' | 'world') => (id: string) => {
      const row = queries.findEntity(kind, id)
      return row?.workspaceId === context.localWorkspaceId && row.deletedAt === null
    }
    return { projectIds: ids.projectIds.filter(isAlive('project')), worldIds: ids.worldIds.filter(isAlive('world')) }
  }

  /** Archives the account's worlds that a repair made and that nobody ever touched, each at most once. Answers their ids. */
  archiveProvablyEmptyRepairWorlds({ emitChanges = true } = {}): string[] {
    const { ownerId } = this.#context()
    if (ownerId === null || !this.#folders.hasCompletedSilentWorkspaceRepairIncident(ownerId)) return []
    const { worlds, workspaces } = this.#core.repositories
    const workspaceId = workspaces.ensurePersonal(ownerId).id
    const worldIds: string[] = []
    for (const { id } of worlds.listWorlds().filter((world) => world.workspaceId === workspaceId && world.ownerId === ownerId)) {
      const key = `local_workspace.safe_repair_cleanup.v1:${ownerId}:${id}`
      const bundle = REPAIR_WORLD_ID.test(id) && this.#settings.getJson(key) === null ? worlds.getWorld(id) : null
      if (!bundle || !isUntouched(bundle) || new RepairQueries(this.#core.db).wasWorldUsed(id, workspaceId)) continue
      this.#core.write(() => {
        this.#settings.setJson(key, { archivedAt: new Date().toISOString(), reason: 'provably_empty_repair_world', world: bundle.world })
        worlds.archiveWorld(id)
        this.#core.enqueueSyncDeletion('world', id, workspaceId)
      }, 'none')
      worldIds.push(id)
    }
    if (emitChanges && worldIds.length > 0) this.#core.emitChange('worlds', { worldIds })
    return worldIds
  }

  get #settings() {
    return this.#core.repositories.settings
  }

  #context(): RepairContext {
    return {
      ownerId: this.#core.getAccessContext().userId,
      rootPath: this.#folders.getLocalWorkspaceFolderPath(),
      localWorkspaceId: this.#core.getActiveLocalWorkspaceId(),
    }
  }
}

function isUntouched({ world, ...lists }: WorldBundle): boolean {
  const isNew = world.revision === 1 && world.status === 'draft' && world.createdAt === world.updatedAt
  return isNew && [world.lore, world.style, ...Object.values(lists)].every((content) => Object.keys(content).length === 0)
}
