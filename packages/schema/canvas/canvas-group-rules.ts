import { isOneOf, toTexts } from '../record-reading'
import type { WorldAssetKind } from '../records/world'
import { type CanvasBox, getBoundsForItems } from './canvas-bounds'
import { CANVAS_GROUP_COLORS, type CanvasGroup, type CanvasGroupColor } from './canvas-document'

/** Between a group's frame and its members. */
export const groupFramePadding = 36

/** Groups that the system keeps up to date by itself have ids that no user's group has. */
const AUTOMATIC = 'automatic-group:'

/** The group of a script's shot videos. "assets" names the one group that older scripts had for all their assets. */
export function getScriptBatchGroupId(scriptWindowId: string, batch: 'videos' | 'assets'): string {
  return `${AUTOMATIC}${batch}:${scriptWindowId}`
}

export function getScriptAssetGroupId(scriptWindowId: string, kind: WorldAssetKind): string {
  return `${AUTOMATIC}${kind}:${scriptWindowId}`
}

export function isAutomaticCanvasGroupId(groupId: string): boolean {
  return groupId.startsWith(AUTOMATIC)
}

export function isScriptVideoGroupId(groupId: string): boolean {
  return groupId.startsWith(getScriptBatchGroupId('', 'videos'))
}

/** The fewest members with which a group stays on the canvas. */
export function getMinimumCanvasGroupWindowCount(groupId: string): number {
  return isAutomaticCanvasGroupId(groupId) ? 1 : 2
}

/** The frame around a group's members. */
export function getBoundsForWindows(windows: readonly CanvasBox[], padding = 0): CanvasBox | undefined {
  return getBoundsForItems(windows, padding)
}

export function normalizeCanvasGroupColor(value: unknown): CanvasGroupColor {
  return isOneOf(CANVAS_GROUP_COLORS, value) ? value : 'gray'
}

/**
 * The groups that survive, each around members that exist. A frame that the user made larger stays, unless one of the
 * group's members is among `relaidWindowIds`, the nodes whose place or size the caller has changed.
 */
export function normalizeWorkbenchGroups(
  groups: readonly CanvasGroup[],
  windows: readonly (CanvasBox & { id: string })[],
  relaidWindowIds: ReadonlySet<string> = new Set(),
): CanvasGroup[] {
  const byId = new Map(windows.map((window) => [window.id, window]))
  return groups.flatMap((group) => {
    const windowIds = toTexts(group.windowIds).filter((id) => byId.has(id))
    if (windowIds.length < getMinimumCanvasGroupWindowCount(group.id)) return []
    const frame = getBoundsForItems(
      windowIds.map((id) => byId.get(id)!),
      groupFramePadding,
    )
    if (!frame) return []
    const keepsFrame =
      !isAutomaticCanvasGroupId(group.id) &&
      !windowIds.some((id) => relaidWindowIds.has(id)) &&
      isUsableFrame(group) &&
      contains(group, frame)
    return [{ ...group, ...(keepsFrame ? {} : frame), windowIds, backgroundColor: normalizeCanvasGroupColor(group.backgroundColor) }]
  })
}

function isUsableFrame({ x, y, width, height }: CanvasBox): boolean {
  return [x, y, width, height].every(Number.isFinite) && width > 0 && height > 0
}

function contains(outer: CanvasBox, inner: CanvasBox): boolean {
  return (
    outer.x <= inner.x &&
    outer.y <= inner.y &&
    outer.x + outer.width >= inner.x + inner.width &&
    outer.y + outer.height >= inner.y + inner.height
  )
}
