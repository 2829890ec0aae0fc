import { Confirmation } from '../../foundation/overlays/confirmation'
import { useI18n } from '../../foundation/texts/i18n'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { pendingScriptRegeneration, scriptGeneration } from './script-generation'

export function ScriptRegenerationConfirmDialog() {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  return (
    <Confirmation
      open={pendingScriptRegeneration.useValue() !== null}
      title={t('canvas.scriptDialog.regeneration.title')}
      description={t('canvas.scriptDialog.regeneration.description')}
      action={t('canvas.scriptDialog.regeneration.confirm')}
      variant="danger"
      busy={false}
      onConfirm={scriptGeneration(editor).confirmScriptRegeneration}
      onClose={() => pendingScriptRegeneration.set(editor, null)}
    />
  )
}
