import { toText } from '../../record-reading'
import { type CanvasBox, getBoundsForItems, rectsIntersect } from '../canvas-bounds'
import type { CanvasDocument, CanvasGroup, CanvasWindow } from '../canvas-document'
import { groupFramePadding } from '../canvas-group-rules'
import { indexWindows } from '../canvas-index'
import { TITLE_ROOM } from '../free-position'
import { listVideosInShotOrder } from '../script-video-lookups'
import { recalculateGroupBoundsForWindowResize } from './group-frames'
import { derivedModuleGap } from './layout-gaps'
import { arrangeInOrder } from './script-batches'
import { findScriptComposition, moveRightPastWindows } from './script-composition'

/** Clips that have taken another shape since `before` stand clear of each other again, unless somebody has moved one out of line. */
export function makeRoomForClips(document: CanvasDocument, before: CanvasDocument): CanvasDocument {
  const former = indexWindows(before.windows)
  const reshaped = document.windows.filter(({ id, type, width, height }) => {
    const known = type === 'video-generation' ? former.get(id) : undefined
    return known && (known.width !== width || known.height !== height)
  })
  if (reshaped.length === 0) return document
  const scriptIds = new Set(reshaped.flatMap(({ data }) => toText(data.sourceScriptWindowId) || []))
  const fitted = fitGroups(document, reshaped)
  return [...scriptIds].reduce((spread, scriptId) => spreadClips(spread, scriptId, former), fitted)
}

function fitGroups(document: CanvasDocument, members: readonly CanvasWindow[]): CanvasDocument {
  const now = new Date().toISOString()
  const fit = (groups: readonly CanvasGroup[], { id }: CanvasWindow) =>
    recalculateGroupBoundsForWindowResize(groups, document.windows, id, now)
  return { ...document, groups: members.reduce(fit, document.groups) }
}

function spreadClips(document: CanvasDocument, scriptId: string, former: ReadonlyMap<string, CanvasBox>): CanvasDocument {
  const { windows, groups } = document
  const script = indexWindows(windows).get(scriptId)
  const clips = listVideosInShotOrder(windows, scriptId)
  const covers = (one: CanvasBox, other: CanvasBox) =>
    rectsIntersect({ ...one, y: one.y - TITLE_ROOM, height: one.height + TITLE_ROOM }, other)
  if (!script || !clips.some((clip) => clips.some((other) => other !== clip && covers(clip, other)))) return document
  const film = findScriptComposition(windows, script)
  const clipIds = clips.map(({ id }) => id)
  const arranged = arrangeInOrder({
    ...{ windows, windowIds: clipIds },
    standing: clipIds.flatMap((id) => former.get(id) ?? []),
    obstacles: [
      ...windows.filter((window) => window !== film && !clipIds.includes(window.id)),
      ...groups.filter(({ windowIds }) => !windowIds.some((id) => clipIds.includes(id))),
    ],
  })
  if (!arranged) return document
  const frame = getBoundsForItems(
    arranged.filter(({ id }) => clipIds.includes(id)),
    groupFramePadding,
  )!
  const moveFilm = (window: CanvasWindow) => {
    const beside = { ...window, x: frame.x + frame.width + derivedModuleGap }
    const others = arranged.filter((other) => other !== window)
    return window === film && rectsIntersect(window, frame) ? { ...window, ...moveRightPastWindows(beside, others) } : window
  }
  return fitGroups({ ...document, windows: arranged.map(moveFilm) }, clips)
}
