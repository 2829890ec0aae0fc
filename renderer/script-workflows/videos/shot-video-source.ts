import { indexWindows } from '#schema/canvas/canvas-index'
import { asNode } from '#schema/canvas/node-data'
import type { ShotVideoBatch } from '#schema/canvas/script-videos/shot-video-batch'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { formatScriptVideoNodeTitle } from './video-node-title'

export type ShotVideoSource = Omit<ShotVideoBatch, 'productionShots' | 'options'>

/** What the open project gives to the videos of a script, as it is now. Nothing without the script, or once the project is left. */
export function readShotVideoSource(editor: CanvasEditor, windowId: string): ShotVideoSource | undefined {
  const document = editor.documentRef.current
  const { project, activeWorld, generationModeDefault, moduleDefinitionMap, t } = editor.get()
  const scriptWindow = asNode(indexWindows(document.windows).get(windowId), 'script')
  const [script, videoModule] = [scriptWindow?.data.script, moduleDefinitionMap.get('video-generation')]
  if (!scriptWindow || !script || !videoModule || !editor.isOpen()) return undefined
  return {
    ...{ document, scriptWindow, script, videoModule },
    worldId: project.activeWorldId,
    world: activeWorld,
    defaultMode: generationModeDefault,
    formatTitle: (index) => formatScriptVideoNodeTitle(index, t),
    now: new Date().toISOString(),
  }
}
