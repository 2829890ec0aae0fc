import { useEffect } from 'react'
import { useCanvasEditor } from '../workbench/editor/editor-context'
import { followScriptRuns } from './generation/script-recovery'
import { ScriptRegenerationConfirmDialog } from './generation/script-regeneration-confirm-dialog'
import { PromptReplacementDialog } from './prompts/prompt-replacement-dialog'
import { followImportJobs } from './spreadsheet-import/import-jobs'
import { PendingSpreadsheetDialog } from './spreadsheet-import/pending-spreadsheet-dialog'

export function ScriptLayer() {
  const editor = useCanvasEditor()
  useEffect(() => followScriptRuns(editor), [editor])
  useEffect(() => followImportJobs(editor), [editor])
  return (
    <>
      <ScriptRegenerationConfirmDialog />
      <PromptReplacementDialog />
      <PendingSpreadsheetDialog />
    </>
  )
}
