/*
 * Translates a repair plan made under a workspace's former identity into one for its isolated
 * identity. The store says which of the plan's projects and worlds count as applied for the former
 * repair, and these form the active set. The replacement map is then completed with their ids and
 * cleared of those of dropped worlds. Last, each list of the plan goes through the same choice:
 * rewrite what is active, keep what belongs elsewhere, drop the rest.
 */
import { PROJECT_DOCUMENT_STORAGE_PREFIX } from '#schema/records/project'
import { rewriteJsonValue } from '#schema/worlds/reference-rewriting'
import type { LocalStore } from '../../store'
import type { WorkspaceSilentRepairPlan } from '../../store/repair/silent-repair-application'
import { createWorkspaceScopeCache, rewriteWorkspaceScopeCache } from '../../store/folders/workspace-scope-cache'
import { type RepairIdentity, repairReceiptKey } from '../recovery'
import { findLiveEntity } from '../recycle-bin'
import { addIsolatedIds, listBundleIds, type PreviousIdentity } from './isolation-journal'

/** The plan that was applied before an isolation, under the new ids and without what the user has deleted since. */
export function continueIsolatedSilentRepair(
  store: LocalStore,
  plan: WorkspaceSilentRepairPlan,
  repair: RepairIdentity,
  { replacements, ...former }: PreviousIdentity,
): WorkspaceSilentRepairPlan {
  // The repair as it was known before: the former identity's fields override the current ones, so
  // the store finds the entry under its old key.
  const predecessor = { ...repair, ...former }
  // Also the worlds that projects or drafts merely point to, as they needn't be in the plan
  // themselves. Projects without an active world add null, which is filtered out below.
  const worldIds = [
    ...plan.worlds.map(({ world }) => world.id),
    ...plan.projects.map(({ project }) => project.activeWorldId),
    ...plan.worldDrafts.map(({ world_id }) => world_id),
  ]
  const applied = store.silentRepair.getAppliedSilentRepairLocalEntities(repairReceiptKey(predecessor), predecessor, {
    projectIds: [...plan.projects.map(({ project }) => project.id), ...plan.mediaVersions.map(({ projectId }) => projectId)],
    worldIds: worldIds.filter((id) => typeof id === 'string'),
  })
  // Holds former ids. Comparisons with it must use entries of the plan before they are rewritten.
  const active = new Set<unknown>([...applied.projectIds, ...applied.worldIds])
  const isFormer = ({ workspaceId }: { workspaceId: string }) => workspaceId === former.localWorkspaceId

  // A copy, because ids are added and deleted below and the caller's replacements must stay as
  // they are.
  const ids = new Map(replacements)
  const remember = (oldIds: Iterable<unknown>) => addIsolatedIds(ids, repair.localWorkspaceId, oldIds)
  remember(active)
  // A former world that is no longer active loses its replacements, so that nothing gets a new id
  // for content that isn't carried over.
  for (const bundle of plan.worlds.filter(({ world }) => isFormer(world))) {
    if (active.has(bundle.world.id)) remember(listBundleIds(bundle))
    else for (const id of listBundleIds(bundle)) ids.delete(id)
  }
  // Rows inside a project's cache have ids of their own, which must be in the map before the cache
  // is rewritten.
  for (const { projectId, cache } of plan.productionCaches) {
    if (active.has(projectId)) remember(Object.values(cache).flatMap((rows) => rows.map(({ id }) => id)))
  }
  remember(plan.worldDrafts.flatMap(({ id, world_id }) => (active.has(world_id) ? [id] : [])))

  /** What is alive in the former workspace is carried over; of the rest, only what lies elsewhere stays. */
  const carry = <Item>(items: Item[], idOf: (item: Item) => unknown, stays: (item: Item) => unknown, rewrite: (item: Item) => Item[]) =>
    items.flatMap((item) => (active.has(idOf(item)) ? rewrite(item) : stays(item) ? [item] : []))
  // Runs after the map is complete, as all rewriting reads it. Projects, worlds and caches name
  // their workspace, which tells whether they lie elsewhere. Media versions and drafts are judged
  // by whether their project or world is still alive in the store.
  return {
    projects: carry(
      plan.projects,
      ({ project }) => project.id,
      ({ project }) => !isFormer(project),
      (entry) => {
        const { project, document } = rewriteJsonValue(entry, ids)
        // Tested with the former id, returned with the new one. A world that wasn't carried over
        // leaves the project without an active world instead of a dangling reference.
        const activeWorldId = active.has(entry.project.activeWorldId) ? project.activeWorldId : null
        // Built from the new id, so the project doesn't share a document key with its predecessor.
        return [{ project: { ...project, activeWorldId, documentStorageKey: PROJECT_DOCUMENT_STORAGE_PREFIX + project.id }, document }]
      },
    ),
    worlds: carry(
      plan.worlds,
      ({ world }) => world.id,
      ({ world }) => !isFormer(world),
      (bundle) => [rewriteJsonValue(bundle, ids)],
    ),
    productionCaches: carry(
      plan.productionCaches,
      ({ projectId }) => projectId,
      (production) => !isFormer(production),
      ({ cache, ...owner }) => [{ ...rewriteJsonValue(owner, ids), cache: rewriteWorkspaceScopeCache(cache, ids) }],
    ),
    mediaVersions: carry(
      plan.mediaVersions,
      ({ projectId }) => projectId,
      ({ projectId }) => findLiveEntity(store, 'project', projectId),
      (version) => [rewriteJsonValue(version, ids)],
    ),
    worldDrafts: carry(
      plan.worldDrafts,
      ({ world_id }) => world_id,
      ({ world_id }) => findLiveEntity(store, 'world', String(world_id)),
      (draft) => rewriteWorkspaceScopeCache(createWorkspaceScopeCache({ world_draft_assets: [draft] }), ids).world_draft_assets,
    ),
  }
}
