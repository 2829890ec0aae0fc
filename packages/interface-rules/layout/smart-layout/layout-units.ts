import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import type { CanvasConnection, CanvasDocument } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'

export type SmartLayoutScope = { kind: 'canvas' } | { kind: 'selection'; windowIds: readonly string[] }

/** What is placed as a whole: a group with its members, or a node. */
export interface LayoutUnit extends CanvasBox {
  id: string
  groupId?: string
  /** The nodes that move with it. */
  windowIds: string[]
  /** Its place in the production, from text to finished video. */
  stage: number
  /** Units of one category that belong to no production are gathered. */
  category: string
  memberTypes: string[]
}

/** A connection between two units. */
export interface UnitLink {
  from: LayoutUnit
  to: LayoutUnit
  fromWindowId: string
  toWindowId: string
}

const TEXT_STAGE = 0
export const SCRIPT_STAGE = 1
export const REFERENCE_STAGE = 2
const IMAGE_STAGE = 3
const VIDEO_STAGE = 4
const OTHER_STAGE = 5

const NODE_KINDS: Readonly<Record<string, { stage: number; category: string }>> = {
  'text-editor': { stage: TEXT_STAGE, category: 'text' },
  script: { stage: SCRIPT_STAGE, category: 'text' },
  'world-asset': { stage: REFERENCE_STAGE, category: 'world-asset' },
  audio: { stage: REFERENCE_STAGE, category: 'audio' },
  'director-stage': { stage: IMAGE_STAGE, category: 'director-stage' },
  'image-generation': { stage: IMAGE_STAGE, category: 'image' },
  'storyboard-guide-board': { stage: IMAGE_STAGE, category: 'image' },
  'video-generation': { stage: VIDEO_STAGE, category: 'video' },
  composition: { stage: VIDEO_STAGE, category: 'video' },
}

/** The pictures and clips taken on a director stage are derived from it like those that are made from other media. */
const MEDIA_CATEGORIES = ['image', 'video', 'director-stage']

/** The nodes that may move. A selection never moves grouped nodes. */
export function resolveTargetWindowIds({ windows, groups }: CanvasDocument, scope: SmartLayoutScope): Set<string> {
  if (scope.kind === 'canvas') return new Set(windows.map(({ id }) => id))
  const selected = new Set(scope.windowIds)
  const grouped = new Set(groups.flatMap((group) => group.windowIds))
  return new Set(windows.map(({ id }) => id).filter((id) => selected.has(id) && !grouped.has(id)))
}

export function createLayoutUnits({ windows, groups }: CanvasDocument, targets: ReadonlySet<string>, withGroups: boolean): LayoutUnit[] {
  const byId = indexWindows(windows)
  const grouped = new Set<string>()
  const units = (withGroups ? groups : []).flatMap((group) => {
    const members = group.windowIds.filter((id) => targets.has(id)).flatMap((id) => byId.get(id) ?? [])
    for (const { id } of members) grouped.add(id)
    const types = members.map(({ type }) => type)
    return members.length > 0
      ? createUnit(
          `group:${group.id}`,
          group,
          members.map(({ id }) => id),
          types,
          group.id,
        )
      : []
  })
  for (const window of windows) {
    if (targets.has(window.id) && !grouped.has(window.id)) units.push(createUnit(`window:${window.id}`, window, [window.id], [window.type]))
  }
  return units
}

/** The connections that say something about how units belong together. */
export function listUnitLinks(units: readonly LayoutUnit[], connections: readonly CanvasConnection[]): UnitLink[] {
  const unitByWindowId = new Map(units.flatMap((unit) => unit.windowIds.map((id) => [id, unit])))
  return connections.flatMap(({ fromWindowId, toWindowId }) => {
    const from = unitByWindowId.get(fromWindowId)
    const to = unitByWindowId.get(toWindowId)
    return from && to && from !== to ? [{ from, to, fromWindowId, toWindowId }] : []
  })
}

/** Stands for something of the world that productions refer to. */
export function isReferenceUnit({ memberTypes }: LayoutUnit): boolean {
  return memberTypes.every((type) => type === 'world-asset')
}

export function isMediaUnit({ memberTypes }: LayoutUnit): boolean {
  return memberTypes.every((type) => MEDIA_CATEGORIES.includes(getWindowCategory(type)))
}

function getWindowStage(type: string): number {
  return NODE_KINDS[type]?.stage ?? OTHER_STAGE
}

function getWindowCategory(type: string): string {
  return NODE_KINDS[type]?.category ?? `other:${type}`
}

/** Of an even number the later one of the two in the middle: a group of a text and its script counts as a script. */
export function medianStage(stages: readonly number[]): number {
  return stages.toSorted((first, second) => first - second)[stages.length >> 1] ?? OTHER_STAGE
}

function createUnit(id: string, box: CanvasBox, windowIds: string[], memberTypes: string[], groupId?: string): LayoutUnit {
  const category = getWindowCategory(memberTypes[0]!)
  return {
    id,
    groupId,
    windowIds,
    memberTypes,
    x: box.x,
    y: box.y,
    width: box.width,
    height: box.height,
    stage: medianStage(memberTypes.map(getWindowStage)),
    category: memberTypes.every((type) => getWindowCategory(type) === category) ? category : 'mixed',
  }
}
