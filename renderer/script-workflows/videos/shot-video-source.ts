import { indexWindows } from '#schema/canvas/canvas-index'
import { asNode } from '#schema/canvas/node-data'
import type { ShotVideoBatch } from '#schema/canvas/script-videos/shot-video-batch'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'

export type ShotVideoSource = Omit<ShotVideoBatch, 'productionShots' | 'options'>

/** What the open project gives to the videos of a script, as it is now. Nothing without the script, or once the project is left. */
export function readShotVideoSource(editor: CanvasEditor, windowId: string): ShotVideoSource | undefined {
  const document = editor.documentRef.current
  const { project, activeWorld, generationModeDefault, locale } = editor.get()
  const scriptWindow = asNode(indexWindows(document.windows).get(windowId), 'script')
  const script = scriptWindow?.data.script
  if (!scriptWindow || !script || !editor.isOpen()) return undefined
  return {
    ...{ document, scriptWindow, script },
    worldId: project.activeWorldId,
    world: activeWorld,
    defaultMode: generationModeDefault,
    language: locale,
    now: new Date().toISOString(),
  }
}
