import { isEqual } from '../../is-equal'
import { toList, toText, toTexts } from '../../record-reading'
import { type CanvasBox, type CanvasSize, rectsIntersect } from '../canvas-bounds'
import type { CanvasGroup, CanvasWindow } from '../canvas-document'
import { indexWindows } from '../canvas-index'
import { readCompositionClips } from '../composition/composition-clip'
import { getScriptBatchGroupId, groupFramePadding } from '../canvas-group-rules'
import { createWindowFromModule, type WindowModule } from '../create-window-from-module'
import { episodeIds } from '../episode-ids'
import { asNode } from '../node-data'
import { normalizeWorkbenchWindow } from '../normalize-canvas-window'
import type { CanvasPosition } from './arrange-boxes'
import { derivedModuleGap } from './layout-gaps'

export interface ScriptComposition {
  windows: readonly CanvasWindow[]
  compositionWindowId?: string
  created: boolean
}

/** Gives the group of a script's videos the one composition that cuts them together, or brings it up to date. */
export function ensureAutomaticScriptComposition({
  windows,
  groups,
  scriptWindow,
  compositionDefinition,
  aspectRatioId,
  plannedAspectRatioId,
  expectedShotCount,
  wantedShotIds = [],
  now,
}: {
  windows: readonly CanvasWindow[]
  groups: readonly CanvasGroup[]
  scriptWindow: CanvasWindow
  compositionDefinition: WindowModule
  /** Of a film that has none yet. */
  aspectRatioId: string
  plannedAspectRatioId?: string
  expectedShotCount: number
  /** Production shots that the user is having made anew. They are in the film again, also when they had been taken out. */
  wantedShotIds?: readonly string[]
  /** ISO-8601. */
  now: string
}): ScriptComposition {
  const videoGroupId = getScriptBatchGroupId(scriptWindow.id, 'videos')
  const videoGroup = groups.find(({ id }) => id === videoGroupId)
  if (!videoGroup) return { windows, created: false }

  const format = { aspectRatioId, ...(plannedAspectRatioId && { plannedAspectRatioId }) }
  const existing = findScriptComposition(windows, scriptWindow)
  if (existing) {
    const sourceGroupIds = [...new Set([...toList(existing.data.sourceGroupIds), videoGroupId])]
    const excludedShotIds = toTexts(existing.data.excludedShotIds)
    const data = {
      ...existing.data,
      sourceGroupIds,
      ...(excludedShotIds.some((id) => wantedShotIds.includes(id)) && {
        excludedShotIds: excludedShotIds.filter((id) => !wantedShotIds.includes(id)),
      }),
      ...(!toText(existing.data.aspectRatioId) && format),
      expectedShotCount,
    }
    const others = windows.filter((window) => window !== existing)
    // New videos may have extended their group to where it stands.
    const position = rectsIntersect(existing, videoGroup) ? findCompositionPosition(videoGroup, existing, others) : undefined
    const isCurrent = !position && isEqual(data, existing.data)
    const updated = windows.map((window) => (window === existing ? { ...window, ...position, data, updatedAt: now } : window))
    return { windows: isCurrent ? windows : updated, compositionWindowId: existing.id, created: false }
  }

  const position = findCompositionPosition(videoGroup, compositionDefinition.defaultSize, windows)
  const zIndex = windows.reduce((highest, window) => Math.max(highest, window.zIndex), 0) + 1
  const created = createWindowFromModule(compositionDefinition, position, zIndex)
  const composition = normalizeWorkbenchWindow({
    ...created,
    title: createUniqueCompositionTitle(compositionDefinition.title, windows),
    data: { ...created.data, sourceGroupIds: [videoGroupId], ...format, expectedShotCount },
    updatedAt: now,
  })
  return { windows: [...windows, composition], compositionWindowId: composition.id, created: true }
}

/** The one that follows the group of the script's videos. */
export function findScriptComposition(windows: readonly CanvasWindow[], scriptWindow: CanvasWindow): CanvasWindow | undefined {
  const videoGroupId = getScriptBatchGroupId(scriptWindow.id, 'videos')
  const following = windows.find(({ type, data }) => type === 'composition' && toList(data.sourceGroupIds).includes(videoGroupId))
  // An episode that an agent laid out has its cut already.
  const laidOut = episodeIds(toText(scriptWindow.data.episodeId))
  return following ?? windows.find(({ id }) => id === laidOut.composition && scriptWindow.id === laidOut.script)
}

/** The shots that the user has taken out of the script's film, which goes on without them. None that another film plays, or waits for. */
export function listShotsOutOfFilm(windows: readonly CanvasWindow[], scriptWindowId: string): string[] {
  const byId = indexWindows(windows)
  const scriptWindow = asNode(byId.get(scriptWindowId), 'script')
  const films = windows.filter(({ type }) => type === 'composition')
  const following = films.filter(({ data }) => toList(data.sourceGroupIds).includes(getScriptBatchGroupId(scriptWindowId, 'videos')))
  const excluded = toTexts(scriptWindow && findScriptComposition(windows, scriptWindow)?.data.excludedShotIds)
  const clips = films.flatMap(({ data }) => readCompositionClips(data.clips))
  // In films of earlier versions, a clip that was put back belongs to no node.
  const isPlayed = ({ id, data }: CanvasWindow) => clips.some((clip) => clip.sourceWindowId === id || clip.blobHash === data.videoBlobHash)
  const played = windows.filter((window) => window.type === 'video-generation' && isPlayed(window)).map(({ data }) => data.shotId)
  const isOut = (id: string) =>
    excluded.includes(id) && !played.includes(id) && following.every(({ data }) => toTexts(data.excludedShotIds).includes(id))
  const shots = scriptWindow?.data.script?.shots ?? []
  return shots.flatMap(({ id, productionShotId = '' }) => (isOut(productionShotId) ? id : []))
}

/** To the right of the videos and level with them, past whatever stands there. */
function findCompositionPosition(videoGroup: CanvasBox, { width, height }: CanvasSize, windows: readonly CanvasBox[]): CanvasPosition {
  const [x, y] = [videoGroup.x + videoGroup.width + derivedModuleGap, videoGroup.y + groupFramePadding]
  return moveRightPastWindows({ x, y, width, height }, windows)
}

/** Where the box is, or else the next place to its right at which it covers nothing. */
export function moveRightPastWindows({ x, y, width, height }: CanvasBox, windows: readonly CanvasBox[]): CanvasPosition {
  for (let tries = 0; tries <= windows.length; tries += 1) {
    const obstacle = windows.find((window) => rectsIntersect(window, { x, y, width, height }))
    if (!obstacle) break
    x = Math.max(x, obstacle.x + obstacle.width + derivedModuleGap)
  }
  return { x, y }
}

/** "Composition 3". Stored films may have no space before their number. */
export function createUniqueCompositionTitle(baseTitle: string, windows: readonly CanvasWindow[]): string {
  const taken = new Set(windows.filter(({ type }) => type === 'composition').map(({ title }) => title))
  let number = taken.size + 1
  while (taken.has(`${baseTitle} ${number}`) || taken.has(`${baseTitle}${number}`)) number += 1
  return `${baseTitle} ${number}`
}
