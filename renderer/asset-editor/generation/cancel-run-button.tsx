/*
 * Offers to cancel the run under way, with what the editor knows of its state and refund.
 */
import { GenerationCancelButton } from '../../generation-controls'
import type { AssetEditor } from '../use-asset-editor'

export function CancelRunButton({ editor, textOnly = false }: { editor: AssetEditor; textOnly?: boolean }) {
  // A host that can't cancel gets no button.
  if (!editor.onCancelGeneration) return null
  const queued = editor.generationStatus === 'queued'
  // A queued run without a task id counts as not submitted yet.
  return (
    <GenerationCancelButton
      textOnly={textOnly}
      queued={queued}
      beforeSubmission={queued && !editor.generationTaskId}
      cancellationMode={editor.generationCancellationMode}
      refundableCredits={editor.generationRefundableCredits}
      onCancel={editor.onCancelGeneration}
    />
  )
}
