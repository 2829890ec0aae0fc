import type { LocalStoreChangeDetails, LocalStoreScope } from '#schema/records/local-store-change'

export interface AnnouncedChange extends LocalStoreChangeDetails {
  scope: LocalStoreScope
}

/** One change a scope, in the order in which the scopes were first touched. */
export function mergeChanges(changes: readonly AnnouncedChange[]): AnnouncedChange[] {
  const merged = new Map<LocalStoreScope, AnnouncedChange>()
  for (const change of changes) {
    const earlier = merged.get(change.scope)
    merged.set(change.scope, earlier ? mergeTwo(earlier, change) : change)
  }
  return [...merged.values()]
}

function mergeTwo(one: AnnouncedChange, other: AnnouncedChange): AnnouncedChange {
  const projectIds = mergeIds(one.projectId, one.projectIds, other.projectId, other.projectIds)
  const worldIds = mergeIds(one.worldId, one.worldIds, other.worldId, other.worldIds)
  return {
    scope: one.scope,
    ...(projectIds && (projectIds.length === 1 ? { projectId: projectIds[0] } : { projectIds })),
    ...(worldIds && (worldIds.length === 1 ? { worldId: worldIds[0] } : { worldIds })),
    ...(one.entityId !== undefined && one.entityId === other.entityId && { entityId: one.entityId }),
  }
}

/** Nothing when either side leaves its ids out, since that stands for all of them. */
function mergeIds(oneId: string | undefined, oneIds = oneId ? [oneId] : [], otherId?: string, otherIds = otherId ? [otherId] : []) {
  return oneIds.length > 0 && otherIds.length > 0 ? [...new Set([...oneIds, ...otherIds])] : undefined
}
