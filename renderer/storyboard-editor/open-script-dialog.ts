import { indexWindows } from '#schema/canvas/canvas-index'
import { TEXT_ORDERED_ELSEWHERE } from '#schema/canvas/generation-state/index'
import { asNode, type ScriptData } from '#schema/canvas/node-data'
import { getAllScriptAssets, getScriptWorkflowActionState } from '#interface-rules/script-state/index'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'
import type { ScriptWorkspace } from '../workbench/node-types/module-definition'
import { operationNotice } from './operation-notice'
import { scriptDialog } from './script-dialog-state'

/** Without a workspace, the dialog opens on the assets for as long as some of them lack a picture. */
export function openScriptDialog(editor: CanvasEditor, windowId: string, workspace?: ScriptWorkspace): void {
  const data = asNode(indexWindows(editor.documentRef.current.windows).get(windowId), 'script')?.data
  if (!data) return
  if (data.script) editor.updateWindowDataWithoutHistory(windowId, describeSeen(data))
  operationNotice.set(editor, null)
  scriptDialog.set(editor, { windowId, workspace: workspace ?? (lacksAssetPictures(data) ? 'assets' : 'prompts') })
}

/**
 * Whoever goes on with the script that is there has no more use for the failure of another one. That of its import is still open, and
 * what another device is writing will take its place.
 * Nothing is written when the script was seen before: its node, and the clips that are made from it, would be judged and saved anew.
 */
function describeSeen({
  scriptOpenedAt = new Date().toISOString(),
  spreadsheetImportJob,
  error,
  generationErrorCode,
}: ScriptData): ScriptData {
  const isOpen = spreadsheetImportJob?.status === 'failed' || error === TEXT_ORDERED_ELSEWHERE
  const hasOldFailure = !isOpen && (error !== undefined || generationErrorCode !== undefined)
  return { scriptOpenedAt, ...(hasOldFailure && { error: undefined, generationErrorCode: undefined }) }
}

function lacksAssetPictures(data: ScriptData): boolean {
  return data.script !== undefined && getAllScriptAssets(data.script).length > 0 && !getScriptWorkflowActionState(data).allAssetsGenerated
}
