import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { replacingCanvasCommit } from '#schema/canvas/canvas-history-commit'
import { titleClip } from '#schema/canvas/script-videos/film-nodes'
import type { JsonRecord } from '#schema/record-reading'
import { patchScriptNode } from '#interface-rules/script-assets/canvas-sync'
import { reconcileScriptShotDependentWindows, type ScriptChange } from '#interface-rules/script-generation/dependent-nodes'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'

/** The canvas with a script whose shots were made anew, and the videos and guide boards of the old shots brought along. */
export function replaceScript(editor: CanvasEditor, change: ScriptChange, patch: JsonRecord): CanvasDocument {
  const { locale, t } = editor.get()
  const document = editor.documentRef.current
  const windows = reconcileScriptShotDependentWindows(document.windows, change, {
    formatVideoTitle: (index) => titleClip(index, locale),
    formatGuideBoardTitle: (shot) => interpolateMessage(t('canvas.scriptDialog.guideBoard.nodeTitle'), { shot }),
  })
  return { ...document, windows: patchScriptNode(windows, change.scriptWindowId, { ...patch, script: change.nextScript }) }
}

/**
 * Takes a canvas with another script. The storyboard that it replaces is one undo step with its nodes, however many saves share its id;
 * how far the run is, is no part of that.
 */
export function saveReplacedScript(
  editor: CanvasEditor,
  scriptWindowId: string,
  document: CanvasDocument,
  undoStepId: string | undefined,
): void {
  const find = (windows: CanvasDocument['windows']) => windows.find(({ id }) => id === scriptWindowId)
  const [now, next] = [find(editor.documentRef.current.windows), find(document.windows)]
  if (!now || !next) return
  const { script, assetSourceSignature, ...runState } = next.data
  const windows = document.windows.map((window) =>
    window === next ? { ...next, data: { ...now.data, script, assetSourceSignature } } : window,
  )
  editor.saveDocument(
    { ...document, windows },
    undoStepId === undefined ? undefined : replacingCanvasCommit('script.replace', { transactionId: undoStepId, screen: scriptWindowId }),
  )
  editor.updateWindowDataWithoutHistory(scriptWindowId, runState)
}
