import type { WorldAssetKind } from '../../records/world'
import type { CanvasGroup, CanvasWindow } from '../canvas-document'
import {
  getMinimumCanvasGroupWindowCount,
  getScriptAssetGroupId,
  getScriptBatchGroupId,
  isAutomaticCanvasGroupId,
  normalizeCanvasGroupColor,
} from '../canvas-group-rules'
import { indexWindows } from '../canvas-index'
import { fitGroupFrame } from './group-frames'
import { SCRIPT_ASSET_GROUP_KINDS, type WindowIdsByAssetKind } from './script-batches'

interface CanvasContent {
  groups: readonly CanvasGroup[]
  windows: readonly CanvasWindow[]
  /** ISO-8601. */
  now: string
}

export interface AutomaticGroup {
  groupId: string
  title: string
  windowIds: readonly string[]
  /** With fewer members there is no group. */
  minimumWindowCount?: number
  /** Takes over a group of another id that has the same members. */
  reuseMatchingGroup?: boolean
}

/** A node that the user has put into a group of their own stays there. */
function excludeManuallyGroupedWindowIds(groups: readonly CanvasGroup[], automaticGroupId: string, windowIds: readonly string[]): string[] {
  const manual = groups.filter(({ id }) => id !== automaticGroupId && !isAutomaticCanvasGroupId(id))
  const grouped = new Set(manual.flatMap((group) => group.windowIds))
  return windowIds.filter((id) => !grouped.has(id))
}

/** Creates, updates or removes a group. Its members leave every other group. */
export function upsertAutomaticGroupForWindowIds({
  groups,
  windows,
  now,
  groupId,
  title,
  windowIds,
  minimumWindowCount = 2,
  reuseMatchingGroup = true,
}: CanvasContent & AutomaticGroup): CanvasGroup[] {
  const members = new Set(listExisting(windows, windowIds))
  const frame = fitGroupFrame(windows, [...members])
  if (!frame || members.size < minimumWindowCount) return groups.filter(({ id }) => id !== groupId)
  const holdsTheSame = (group: CanvasGroup) => group.windowIds.length === members.size && group.windowIds.every((id) => members.has(id))
  const existing = groups.find(({ id }) => id === groupId) ?? (reuseMatchingGroup ? groups.find(holdsTheSame) : undefined)
  const id = existing?.id ?? groupId
  return [
    ...groups.filter((group) => group.id !== id).flatMap((group) => withoutMembers(group, members, windows, now)),
    {
      ...{ id, title, windowIds: [...members], backgroundColor: normalizeCanvasGroupColor(existing?.backgroundColor), ...frame },
      createdAt: existing?.createdAt ?? now,
      updatedAt: now,
    },
  ]
}

/** One group for each kind of a script's assets. */
export function upsertAutomaticScriptAssetGroups({
  groups,
  scriptWindowId,
  windowIdsByKind,
  formatTitle,
  ...content
}: CanvasContent & {
  scriptWindowId: string
  windowIdsByKind: WindowIdsByAssetKind
  formatTitle: (kind: WorldAssetKind, count: number) => string
}): CanvasGroup[] {
  const combinedGroupId = getScriptBatchGroupId(scriptWindowId, 'assets')
  return SCRIPT_ASSET_GROUP_KINDS.reduce(
    (current, kind) =>
      upsertScriptGroup({
        ...content,
        groups: current,
        groupId: getScriptAssetGroupId(scriptWindowId, kind),
        windowIds: windowIdsByKind[kind],
        formatTitle: (count) => formatTitle(kind, count),
      }),
    groups.filter(({ id }) => id !== combinedGroupId),
  )
}

/** The group of the videos made from a script's shots. */
export function upsertAutomaticScriptVideoGroup({
  scriptWindowId,
  ...content
}: CanvasContent & { scriptWindowId: string; formatTitle: (count: number) => string }): CanvasGroup[] {
  const videos = content.windows.filter(({ type, data }) => type === 'video-generation' && data.sourceScriptWindowId === scriptWindowId)
  return upsertScriptGroup({
    ...content,
    groupId: getScriptBatchGroupId(scriptWindowId, 'videos'),
    windowIds: videos.map(({ id }) => id),
  })
}

function upsertScriptGroup({
  formatTitle,
  ...group
}: CanvasContent & { groupId: string; windowIds: readonly string[]; formatTitle: (count: number) => string }): CanvasGroup[] {
  const windowIds = listExisting(group.windows, excludeManuallyGroupedWindowIds(group.groups, group.groupId, group.windowIds))
  const title = formatTitle(windowIds.length)
  return upsertAutomaticGroupForWindowIds({ ...group, windowIds, title, minimumWindowCount: 1, reuseMatchingGroup: false })
}

/** The group with what remains of it; nothing when that is too little. */
export function withoutMembers(
  group: CanvasGroup,
  taken: ReadonlySet<string>,
  windows: readonly CanvasWindow[],
  now: string,
): CanvasGroup[] {
  const windowIds = group.windowIds.filter((id) => !taken.has(id))
  if (windowIds.length < getMinimumCanvasGroupWindowCount(group.id)) return []
  if (windowIds.length === group.windowIds.length) return [group]
  const frame = fitGroupFrame(windows, windowIds)
  return frame ? [{ ...group, windowIds, ...frame, updatedAt: now }] : []
}

function listExisting(windows: readonly CanvasWindow[], ids: readonly string[]): string[] {
  const byId = indexWindows(windows)
  return [...new Set(ids)].filter((id) => byId.has(id))
}
