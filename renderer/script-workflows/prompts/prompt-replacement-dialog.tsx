import { Confirmation } from '../../foundation/overlays/confirmation'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { pendingPromptReplacement, scriptPromptActions } from './prompt-actions'

export function PromptReplacementDialog() {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const pending = pendingPromptReplacement.useValue()
  const clips = pending?.clips.join(', ') ?? ''
  return (
    <Confirmation
      open={pending !== null}
      title={t('canvas.scriptDialog.prompts.replacement.title')}
      description={interpolateMessage(t('canvas.scriptDialog.prompts.replacement.description'), { clips })}
      action={t('canvas.scriptDialog.prompts.replacement.confirm')}
      variant="default"
      busy={false}
      onConfirm={scriptPromptActions(editor).confirmPromptReplacement}
      onClose={() => pendingPromptReplacement.set(editor, null)}
    />
  )
}
