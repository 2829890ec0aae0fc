/*
 * Shows a confirmation or an enlarged capture over the workspace, depending on two fields of the
 * workspace state. Other panels fill those fields, and this component acts on the answer and
 * empties them again.
 */
import { Confirmation } from '../../foundation/overlays/confirmation'
import { FullscreenImageOverlay } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { useStageSession, useWorkspaceState } from './session-context'
import type { StageQuestion } from './workspace-state'

/** What lies over the whole workspace: the question before something is deleted, and an enlarged capture. */
export function StageQuestions() {
  const { t } = useI18n()
  const session = useStageSession()
  const question = useWorkspaceState((state) => state.question)
  const preview = useWorkspaceState((state) => state.capturePreview)
  // One way to close serves both overlays, so closing either clears both fields.
  const close = () => session.set({ question: undefined, capturePreview: undefined })

  // A capture question carries its camera id and time. The others act on whatever is selected at
  // the moment of confirming, so the selection must not change while the question is open.
  function confirm(asked: StageQuestion) {
    if (asked.kind === 'deleteCapture') session.deleteCapture(asked.cameraId, asked.capturedAt)
    else if (asked.kind === 'clearPath') session.clearSelectedTargetPath()
    else session.deleteSelected()
    // The question has to be cleared here, or the confirmation would stay after the deletion.
    close()
  }

  return (
    <>
      {question && (
        <Confirmation
          open
          variant="danger"
          busy={false}
          title={t(`directorStage.questions.${question.kind}.title`)}
          description={t(`directorStage.questions.${question.kind}.description`)}
          action={t(`directorStage.questions.${question.kind}.action`)}
          onConfirm={() => confirm(question)}
          onClose={close}
        />
      )}
      {preview && (
        <FullscreenImageOverlay
          open
          src={preview.imageUrl}
          alt={preview.label}
          closeLabel={t('common.actions.close')}
          onOpenChange={close}
        />
      )}
    </>
  )
}
