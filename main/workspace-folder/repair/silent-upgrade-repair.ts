import type { LocalStore } from '../../store'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import { accessibleScopes, type EntityKind, indexEntityDirectories } from '../formats'
import {
  completeSharedSilentRepair,
  identityText,
  isActiveIdentity,
  ownerReceiptPath,
  readReceipt,
  type RecoveryHost,
  type RepairIdentity,
  repairReceiptKey,
  writeOwnerReceipt,
} from '../recovery'
import { findLiveEntity, listTrashedEntityIds } from '../recycle-bin'
import { silentRepairPreviousIdentity } from './isolation-journal'
import { inheritCompletion, isReceiptOf, type PendingRepair, readPendingRepair, silentRepairCompletionBoundary } from './repair-completion'
import { continueIsolatedSilentRepair } from './repair-continuation'
import { placeRestoredMedia, recoverMedia } from './repair-media'
import { entityKey, planWorkspaceSilentRepair } from './repair-plan'
import type { RepairSource } from './repair-sources'
import { discoverWorkspaceSilentRepairSources } from './source-discovery'

export interface RepairHost extends Pick<RecoveryHost, 'store' | 'getState' | 'updateState' | 'assertMountedRoot'> {
  isStopping(): boolean
  /** Has the entity's folder written by the scan that follows. */
  markDirty(kind: EntityKind, entityId: string): void
}

/**
 * Brings back, once for each account, the projects, worlds and media that an upgrade left only in backups. What it answers
 * records the repair as complete, and is to be called when a full scan has succeeded after it.
 */
export async function runSilentUpgradeRepair(host: RepairHost, rootPath: string): Promise<(() => Promise<void>) | undefined> {
  const { store } = host
  const [rootWorkspaceId, localWorkspaceId] = [host.getState().workspaceId, store.getActiveLocalWorkspaceId()]
  if (!rootWorkspaceId || !localWorkspaceId) throw new Error('Workspace repair requires a verified mount.')
  const repair: RepairIdentity = { rootPath, rootWorkspaceId, localWorkspaceId, ownerId: store.getAccessContext().userId }
  const guard = async () => {
    if (host.isStopping() || !isActiveIdentity(store, repair))
      throw workspaceFailure('WORKSPACE_CONTENT_CHANGED', 'Workspace changed during repair.')
    await host.assertMountedRoot(rootPath, rootWorkspaceId)
  }

  const receipt = await readReceipt(rootPath, ownerReceiptPath(repair))
  if (receipt !== undefined && !isReceiptOf(receipt, repair))
    throw new Error('Workspace repair receipt identity is invalid. Original data was retained.')
  await guard()
  const previous = await silentRepairPreviousIdentity(store, repair)
  const { sharedComplete, ownerComplete, pendingPredecessor } = await silentRepairCompletionBoundary(store, repair, previous, guard)
  if (ownerComplete || store.workspaces.hasCompletedSilentWorkspaceRepairIncident(repair.ownerId)) {
    await inheritCompletion(store, repair, guard)
    store.workspaces.completeSilentWorkspaceRepairIncident(repair.ownerId)
    return undefined
  }

  let pending = readPendingRepair(receipt)
  if (!pending && pendingPredecessor && previous) {
    pending = { ...pendingPredecessor, plan: continueIsolatedSilentRepair(store, pendingPredecessor.plan, repair, previous) }
  }
  const initializationProgress = { phase: 'scanning_local', percent: 10, completed: null, total: null } as const
  host.updateState({ initializing: true, backgroundInitialization: false, initializationProgress })
  const skipLocalShared = sharedComplete && !pending
  const { sources, reports } = await discoverWorkspaceSilentRepairSources(store, repair, {
    previous,
    skipLocalShared,
    sourceKeys: pending?.sourceKeys,
  })
  if (reports.skipped.size > 0) console.warn('[workspace-silent-repair] Unreadable recovery items retained:', [...reports.skipped])
  if (reports.retryable.size > 0)
    throw new Error('Workspace recovery sources are temporarily inaccessible. Repair will retry on the next load.')
  pending ??= await planRepair(store, repair, sources)
  await guard()
  await writeOwnerReceipt(repair, pending)

  const { plan } = pending
  const isApplied = store.silentRepair.isRepairCompleted(repairReceiptKey(repair), repair)
  const media = { planned: pending.media, verified: sources.flatMap((source) => source.media), isApplied }
  const restored = await recoverMedia(store, rootPath, media, guard)
  await guard()
  store.silentRepair.applySilentWorkspaceRepair({
    receiptKey: repairReceiptKey(repair),
    receipt: { applied: true },
    expected: repair,
    plan,
  })
  if (restored.size > 0) await placeRestoredMedia(store, rootPath, restored, guard)
  const worldIds = (restored.size > 0 ? store.worlds.listWorlds() : plan.worlds.map(({ world }) => world)).map(({ id }) => id)
  const projectIds = (restored.size > 0 ? store.projects.listProjects() : plan.projects.map(({ project }) => project)).map(({ id }) => id)
  for (const id of worldIds) if (findLiveEntity(store, 'world', id)) host.markDirty('world', id)
  for (const id of projectIds) if (findLiveEntity(store, 'project', id)) host.markDirty('project', id)

  return async () => {
    await guard()
    if (!skipLocalShared) await completeSharedSilentRepair(store, repair, guard)
    await writeOwnerReceipt(repair)
    await guard()
    store.workspaces.completeSilentWorkspaceRepairIncident(repair.ownerId)
  }
}

async function planRepair(store: LocalStore, repair: RepairIdentity, sources: readonly RepairSource[]): Promise<PendingRepair> {
  const hasSources = sources.length > 0
  const present = hasSources ? await listPresentEntities(store, repair.rootPath) : new Set<string>()
  const worlds = hasSources ? store.worlds.listWorlds().flatMap(({ id }) => store.worlds.getWorld(id) ?? []) : []
  return {
    plan: planWorkspaceSilentRepair({ identity: identityText(repair), sources, present, worlds }),
    sourceKeys: sources.map(({ sourceKey }) => sourceKey),
    media: sources.flatMap(({ media }) => media),
  }
}

/** The repair comes before the first scan, so a new store doesn't know yet what the folder holds. */
async function listPresentEntities(store: LocalStore, rootPath: string): Promise<Set<string>> {
  const present = new Set([...store.projects.listProjects(), ...store.worlds.listWorlds()].map(entityKey))
  for (const scope of accessibleScopes(store, rootPath)) {
    for (const kind of ['project', 'world'] as const) {
      const ids = [...(await indexEntityDirectories(scope.rootPath, kind)).keys(), ...(await listTrashedEntityIds(scope, kind))]
      for (const id of ids) present.add(entityKey({ workspaceId: scope.workspace.id, id }))
    }
  }
  return present
}
