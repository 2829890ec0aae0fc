import type { GeneratedScript } from '#schema/production/generated-script'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { findScriptShot, isStoryboardGuideBoard, readGuideBoardBinding } from '#schema/canvas/script-shots'

/** Tells the videos and guide boards of shots that an edit has removed. They would take up the next shot of their number. */
export function markNodesOfRemovedShots(
  windows: readonly CanvasWindow[],
  scriptWindowId: string,
  before: GeneratedScript,
  after: GeneratedScript,
): CanvasWindow[] {
  const keptIds = new Set(after.shots.map(({ id }) => id))
  function wasRemoved(scriptId: unknown, shotId: unknown, shotIndex: unknown) {
    const shot = scriptId === scriptWindowId ? findScriptShot(before, shotId, shotIndex) : undefined
    return shot !== undefined && !keptIds.has(shot.id)
  }
  return windows.map((window) => {
    const { type, data } = window
    if (type === 'video-generation' && wasRemoved(data.sourceScriptWindowId, data.sourceScriptShotId, data.sourceScriptShotIndex)) {
      return { ...window, data: { ...data, sourceScriptShotMissing: true } }
    }
    const board = isStoryboardGuideBoard(window) ? readGuideBoardBinding(data) : undefined
    const hasLostShot = board && wasRemoved(board.scriptWindowId, board.shotId, board.shotIndex)
    return hasLostShot ? { ...window, data: { ...data, storyboardGuideSourceMissing: true } } : window
  })
}
