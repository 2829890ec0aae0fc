import type { GeneratedScript } from '#schema/production/generated-script'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { findScriptShot, isStoryboardGuideBoard, readGuideBoardBinding } from '#schema/canvas/script-shots'

/**
 * Tells the videos and guide boards of shots that an edit has removed. They would take up the next shot of their number. So would
 * older videos of the other shots, which know only a number, or an id that their shot had before: they get its new number.
 */
export function markNodesOfRemovedShots(
  windows: readonly CanvasWindow[],
  scriptWindowId: string,
  before: GeneratedScript,
  after: GeneratedScript,
): CanvasWindow[] {
  const numbers = new Map(after.shots.map(({ id, index }) => [id, index]))
  const findShot = (scriptId: unknown, shotId: unknown, shotIndex: unknown) =>
    scriptId === scriptWindowId ? findScriptShot(before, shotId, shotIndex) : undefined
  return windows.map((window) => {
    const { type, data } = window
    if (type === 'video-generation') {
      const { sourceScriptWindowId, sourceScriptShotId, sourceScriptShotIndex, sourceScriptShotMissing } = data
      const shot = findShot(sourceScriptWindowId, sourceScriptShotId, sourceScriptShotIndex)
      if (!shot || sourceScriptShotMissing) return window
      const number = numbers.get(shot.id)
      if (number === undefined) return { ...window, data: { ...data, sourceScriptShotMissing: true } }
      const isCurrent = shot.id === sourceScriptShotId || number === sourceScriptShotIndex
      return isCurrent ? window : { ...window, data: { ...data, sourceScriptShotIndex: number } }
    }
    const board = isStoryboardGuideBoard(window) ? readGuideBoardBinding(data) : undefined
    const shot = board && findShot(board.scriptWindowId, board.shotId, board.shotIndex)
    return shot && !numbers.has(shot.id) ? { ...window, data: { ...data, storyboardGuideSourceMissing: true } } : window
  })
}
