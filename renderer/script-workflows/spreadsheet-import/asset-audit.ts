import { resolveGeneratedScriptEditorialShots } from '#schema/production/shots/editorial-shots'
import {
  createScriptSpreadsheetAssetAuditRequest,
  createScriptSpreadsheetAssetAuditRunId,
  mergeScriptSpreadsheetAssetAudit,
  removeLegacyScriptSpreadsheetAssetCandidates,
} from '#schema/scripts/spreadsheets/import-asset-audit'
import { describeTaskEnd, describeTaskStart, describeTaskSuccess } from '#interface-rules/script-generation/run-state'
import { getAllScriptAssets } from '#interface-rules/script-state/index'
import { localizeUserError } from '../../foundation/errors'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { perEditor } from '../../workbench/features/per-editor'
import { describeScriptModel, findScriptNode, savePaidWork, whileRunIsLive } from '../generation/script-requests'
import { guardScriptTask, recoverScriptTask, requestScriptTask, type ScriptTaskRun } from '../generation/script-tasks'

const task = 'spreadsheetAssetAudit'
const FAILED = 'canvas.scriptDialog.spreadsheet.errors.assetAuditFailed'

/** A text model finds the characters, scenes and props of an imported storyboard. */
export const assetAudit = perEditor((editor) => {
  async function audit(run: ScriptTaskRun) {
    const guard = guardScriptTask(editor, run)
    const data = guard.read()
    if (!data?.script) return
    try {
      const model = describeScriptModel(editor, data)
      const answer = await requestScriptTask(editor, run, {
        ...model,
        ...createScriptSpreadsheetAssetAuditRequest(data.script, model.locale),
      })
      const current = guard.read()
      if (!current?.script) return
      const script = mergeScriptSpreadsheetAssetAudit(current.script, answer.script)
      guard.write({ ...describeTaskSuccess(task, current), script, assetPreparationStatus: 'idle' })
      savePaidWork(editor)
      const assets = getAllScriptAssets(script).length
      appToast.success(interpolateMessage(editor.get().t('canvas.scriptDialog.spreadsheet.audit.success'), { assets }))
    } catch (error) {
      const text = localizeUserError(error, editor.get().t, FAILED)
      if (guard.write(describeTaskEnd(task, 'failed', text))) appToast.errorFrom(error, text)
    }
  }

  return {
    /** Tells the user itself how it went. */
    async start(windowId: string): Promise<void> {
      const data = findScriptNode(editor, windowId)?.data
      if (!data?.script || data.spreadsheetAssetAuditStatus === 'processing') return
      const runId = createScriptSpreadsheetAssetAuditRunId(windowId)
      const spreadsheetAssetAuditShotCount = resolveGeneratedScriptEditorialShots(data.script).length
      await whileRunIsLive(editor, runId, () => {
        editor.updateWindowDataWithoutHistory(windowId, { ...describeTaskStart(task, runId), spreadsheetAssetAuditShotCount })
        return audit({ task, windowId, runId })
      })
    },

    recover(windowId: string) {
      recoverScriptTask(editor, windowId, task, {
        resume: audit,
        settle({ script }) {
          editor.updateWindowDataWithoutHistory(windowId, {
            ...describeTaskEnd(task, 'failed', editor.get().t(FAILED)),
            script: script && removeLegacyScriptSpreadsheetAssetCandidates(script),
          })
        },
      })
    },
  }
})
