import type { RecycleBinItem } from '#bridge/local-store/workspace-folder'

const isParent = ({ kind }: RecycleBinItem) => kind === 'project' || kind === 'world'

/** Whether the child was deleted out of the parent, which lies in the bin, too. */
function belongsTo(child: RecycleBinItem, parent: RecycleBinItem): boolean {
  const childKind = parent.kind === 'project' ? 'node' : 'asset'
  return isParent(parent) && child.kind === childKind && child.parentId === parent.entityId && child.scope === parent.scope
}

/** What has to go so that the requested items can go: children before their parents. */
export function expandRecycleBinRemoval(items: readonly RecycleBinItem[], requestedIds: readonly string[]): RecycleBinItem[] {
  const ids = new Set(requestedIds)
  const requested = items.filter(({ id }) => ids.has(id))
  const all = items.filter((item) => ids.has(item.id) || requested.some((parent) => belongsTo(item, parent)))
  return [...all.filter((item) => !isParent(item)), ...all.filter(isParent)]
}

/** The requested items that are listed, parents before their children. */
export function orderRecycleBinRestore(items: readonly RecycleBinItem[], requestedIds: readonly string[]): RecycleBinItem[] {
  const ids = new Set(requestedIds)
  const all = items.filter(({ id }) => ids.has(id))
  return [...all.filter(isParent), ...all.filter((item) => !isParent(item))]
}

export interface RestoreParents {
  /** What lies in the bin, too, and has to come back first. */
  parents: RecycleBinItem[]
  /** Items whose project or World is gone for good. */
  missing: RecycleBinItem[]
}

export function findRecycleBinRestoreParents(
  items: readonly RecycleBinItem[],
  requestedIds: readonly string[],
  activeProjectIds: ReadonlySet<string>,
  activeWorldIds: ReadonlySet<string>,
): RestoreParents {
  const ids = new Set(requestedIds)
  const parents = new Set<RecycleBinItem>()
  const missing: RecycleBinItem[] = []
  for (const item of items) {
    if (!ids.has(item.id) || isParent(item)) continue
    for (const home of items) if (item.homeItemIds?.includes(home.id) && !ids.has(home.id)) parents.add(home)
    const active = item.kind === 'node' ? activeProjectIds : activeWorldIds
    if (item.parentId !== null && active.has(item.parentId)) continue
    const parent = items.find((candidate) => belongsTo(item, candidate))
    if (!parent) missing.push(item)
    else if (!ids.has(parent.id)) parents.add(parent)
  }
  return { parents: [...parents], missing }
}
