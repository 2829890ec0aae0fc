import type { MediaGenerationState } from '#schema/canvas/node-data'
import { GenerationCancelButton } from '../../generation-controls'

interface NodeCancelButtonProps {
  run: Pick<MediaGenerationState, 'status' | 'generationRunId' | 'generationCancellationMode' | 'generationRefundableCredits'>
  /** The provider doesn't have the task yet. */
  beforeSubmission: boolean
  isScript?: boolean
  onCancel: (runId: string | undefined) => Promise<unknown>
}

/** Belongs to one run: a question that was asked about it is not taken over by the next. */
export function NodeCancelButton({ run, beforeSubmission, isScript = false, onCancel }: NodeCancelButtonProps) {
  return (
    <GenerationCancelButton
      key={run.generationRunId ?? 'queued'}
      textOnly
      beforeSubmission={beforeSubmission}
      queued={run.status === 'queued'}
      isScript={isScript}
      cancellationMode={run.generationCancellationMode}
      refundableCredits={run.generationRefundableCredits}
      onCancel={() => onCancel(run.generationRunId)}
    />
  )
}
