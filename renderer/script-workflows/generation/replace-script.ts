import type { CanvasDocument } from '#schema/canvas/canvas-document'
import type { JsonRecord } from '#schema/record-reading'
import { patchScriptNode } from '#interface-rules/script-assets/canvas-sync'
import { reconcileScriptShotDependentWindows, type ScriptChange } from '#interface-rules/script-generation/dependent-nodes'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { formatScriptVideoNodeTitle } from '../videos/video-node-title'

/** The canvas with a script whose shots were made anew, and the videos and guide boards of the old shots brought along. */
export function replaceScript(editor: CanvasEditor, change: ScriptChange, patch: JsonRecord): CanvasDocument {
  const { t } = editor.get()
  const document = editor.documentRef.current
  const windows = reconcileScriptShotDependentWindows(document.windows, change, {
    formatVideoTitle: (index) => formatScriptVideoNodeTitle(index, t),
    formatGuideBoardTitle: (shot) => interpolateMessage(t('canvas.scriptDialog.guideBoard.nodeTitle'), { shot }),
  })
  return { ...document, windows: patchScriptNode(windows, change.scriptWindowId, { ...patch, script: change.nextScript }) }
}
