import { asNode } from '#schema/canvas/node-data'
import { isScriptNodeGenerationActive } from '#interface-rules/script-state/index'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { shotGrouping } from '../grouping/shot-grouping'
import { assetAudit } from '../spreadsheet-import/asset-audit'
import { recoverScriptGeneration } from './script-run'

/** Takes up or ends whatever work the script nodes name and nobody here is waiting for. */
export function followScriptRuns(editor: CanvasEditor): () => void {
  let isDue = false

  function recover() {
    isDue = false
    if (!editor.isOpen() || editor.get().canvasLoad.status !== 'ready') return
    for (const window of editor.documentRef.current.windows) {
      const node = asNode(window, 'script')
      if (!node) continue
      recoverScriptGeneration(editor, node)
      // A generation and an import job do their own grouping and audit.
      if (isScriptNodeGenerationActive(node.data)) continue
      shotGrouping(editor).recover(node.id)
      assetAudit(editor).recover(node.id)
    }
  }

  /** Once the change that is under way is whole. */
  function review() {
    if (!isDue) queueMicrotask(recover)
    isDue = true
  }

  review()
  return editor.store.subscribe(({ document, canvasLoad }, before) => {
    if (document.windows !== before.document.windows || canvasLoad !== before.canvasLoad) review()
  })
}
