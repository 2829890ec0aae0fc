import { formatScriptDurationSeconds } from '#schema/scripts/craft/script-duration'
import { MAX_MERGED_SHOT_DURATION_SECONDS } from '#schema/scripts/shots/shot-merging'
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { type DialogText, useDialogText } from '../use-dialog-text'
import type { ShotOperations, TableQuestion } from './use-shot-operations'

export interface TableConfirmationProps {
  question: Exclude<TableQuestion, { kind: 'prompt' }>
  /** The unit in question can't be deleted now. */
  deleteDisabled: boolean
  operations: ShotOperations
}

export function TableConfirmation({ question, deleteDisabled, operations }: TableConfirmationProps) {
  const { t } = useI18n()
  const text = useDialogText()
  const { title, description, warnings } = describe(question, text)
  return (
    <AlertDialog open onOpenChange={operations.closeQuestion}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>{title}</AlertDialogTitle>
          <AlertDialogDescription>{description}</AlertDialogDescription>
          {warnings.map((warning) => (
            <p key={warning} className="text-sm text-fg-warn">
              {warning}
            </p>
          ))}
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel>{t(question.kind === 'mergeRejected' ? 'common.actions.close' : 'common.actions.cancel')}</AlertDialogCancel>
          {question.kind === 'merge' && (
            <AlertDialogAction variant="default" onClick={() => operations.confirmMerge(question.request)}>
              {text('prompts.mergeConfirm')}
            </AlertDialogAction>
          )}
          {question.kind === 'followStoryboard' && (
            <AlertDialogAction onClick={() => operations.followStoryboard(question.shotId)}>
              {text('prompts.followStoryboard')}
            </AlertDialogAction>
          )}
          {question.kind === 'delete' && (
            <AlertDialogAction disabled={deleteDisabled} onClick={() => operations.deleteShot(question.shotId)}>
              {t('common.actions.delete')}
            </AlertDialogAction>
          )}
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}

const WARNING_TEXTS = {
  exceeds_max_duration: 'prompts.mergeWarningTooLong',
  requires_extended_duration_model: 'prompts.mergeWarningExtendedModel',
  mixed_scene_locations: 'prompts.mergeWarningMixedScenes',
} as const

function describe(question: TableConfirmationProps['question'], text: DialogText) {
  if (question.kind === 'delete') {
    return { title: text('prompts.deleteShotConfirmTitle'), description: text('prompts.deleteShotConfirmDescription'), warnings: [] }
  }
  if (question.kind === 'followStoryboard') {
    return { title: text('prompts.followStoryboardTitle'), description: text('prompts.followStoryboardDescription'), warnings: [] }
  }
  const { totalDurationSeconds, segmentCount, warnings } = question.merge
  const duration = formatScriptDurationSeconds(totalDurationSeconds)
  const values = { shots: segmentCount, groups: 1, duration, max: MAX_MERGED_SHOT_DURATION_SECONDS }
  const isRejected = question.kind === 'mergeRejected'
  return {
    title: text(isRejected ? 'prompts.mergeRejectedTitle' : 'prompts.mergeConfirmTitle'),
    description: text(isRejected ? 'prompts.mergeRejectedDescription' : 'prompts.mergeConfirmDescription', values),
    warnings: (isRejected ? warnings.slice(0, 1) : warnings).map((warning) => text(WARNING_TEXTS[warning], values)),
  }
}
