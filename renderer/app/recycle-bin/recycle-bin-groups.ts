/*
 * Sorts the deleted items and gathers them under translated headings. The sort comes first and the
 * gathering relies on it: a group takes its place from the first of its items met.
 */
import type { RecycleBinItem } from '#bridge/local-store/workspace-folder'
import type { Translate } from '../../foundation/texts/i18n'

export interface RecycleBinGroup {
  id: string
  label: string
  items: readonly RecycleBinItem[]
}

/**
 * The position in this list is the rank of a kind in the sort.
 */
const KINDS: readonly RecycleBinItem['kind'][] = ['project', 'node', 'world', 'asset']

/** Projects, the nodes of each project, Worlds, the assets of each World; in all of them the latest deletion first. */
export function createRecycleBinGroups(items: readonly RecycleBinItem[], t: Translate): RecycleBinGroup[] {
  // toSorted leaves the caller's list alone. The dates are swapped in the comparison to put the
  // latest first; they are compared as text, which fits ISO dates of one format.
  const ordered = items.toSorted(
    (one, other) => KINDS.indexOf(one.kind) - KINDS.indexOf(other.kind) || compare(other.deletedAt, one.deletedAt),
  )
  const groups = new Map<string, { id: string; label: string; items: RecycleBinItem[] }>()
  for (const item of ordered) {
    const id = groupIdOf(item)
    const group = groups.get(id) ?? { id, label: labelOf(item, t), items: [] }
    group.items.push(item)
    groups.set(id, group)
  }
  return [...groups.values()]
}

const compare = (one: string, other: string) => (one < other ? -1 : Number(one > other))

/**
 * Projects and Worlds share a group each across workspaces; the rest is split by workspace and
 * parent, as in 'node:personal:Film'. Items without a parent id meet under 'unknown'.
 */
function groupIdOf({ kind, scope, parentId }: RecycleBinItem): string {
  return kind === 'project' || kind === 'world' ? kind : `${kind}:${scope}:${parentId ?? 'unknown'}`
}

function labelOf({ kind, parentName }: RecycleBinItem, t: Translate): string {
  if (kind === 'project') return t('recycleBin.groups.projects')
  if (kind === 'world') return t('recycleBin.groups.worlds')
  return (
    t(kind === 'node' ? 'recycleBin.groups.projectPrefix' : 'recycleBin.groups.worldPrefix') +
    (parentName ?? t('recycleBin.groups.unknown'))
  )
}
