/*
 * When a grown shot video overlaps another node, lays all the grown ones out again as if they were
 * new, continuing the grid of those that kept their size. The frames of the groups are fitted to
 * the result before the film is moved right, because it has to clear both.
 */
import { rectsIntersect } from '../canvas-bounds'
import type { CanvasDocument, CanvasWindow } from '../canvas-document'
import { listShotVideos } from '../script-video-lookups'
import { fitGroupFrame } from './group-frames'
import { arrangeNewScriptVideoWindows } from './script-batches'
import { findScriptComposition, moveRightPastWindows } from './script-composition'

/** Clips of a storyboard that have grown get places of their own where one of them covers something, and the film moves aside. */
export function makeRoomForClips(document: CanvasDocument, scriptWindow: CanvasWindow, grownIds: readonly string[]): CanvasDocument {
  const { windows } = document
  const covers = (window: CanvasWindow) => windows.some((other) => other !== window && rectsIntersect(window, other))
  if (!windows.some((window) => grownIds.includes(window.id) && covers(window))) return document
  const clipIds = listShotVideos(windows, scriptWindow.id).map(({ node }) => node.id)
  const holdsClip = ({ windowIds }: { windowIds: readonly string[] }) => windowIds.some((id) => clipIds.includes(id))
  // Groups that hold these clips are no obstacles: their old frames would block the places beside
  // the clips.
  const arranged = arrangeNewScriptVideoWindows({
    ...{ windows, scriptWindow, newWindowIds: grownIds },
    existingWindowIds: clipIds.filter((id) => !grownIds.includes(id)),
    otherGroups: document.groups.filter((group) => !holdsClip(group)),
  })
  const groups = document.groups.map((group) => (holdsClip(group) ? { ...group, ...fitGroupFrame(arranged, group.windowIds) } : group))
  const film = findScriptComposition(arranged, scriptWindow)
  // The film is left out, as it would otherwise be its own obstacle and be pushed right without
  // need.
  const others = [...arranged.filter((window) => window !== film), ...groups.filter(holdsClip)]
  const moveAside = (window: CanvasWindow) => (window === film ? { ...window, ...moveRightPastWindows(window, others) } : window)
  return { ...document, windows: arranged.map(moveAside), groups }
}
