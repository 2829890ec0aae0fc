/*
 * Asks the user to confirm before a script is written anew, with the price after the confirm
 * label. It is open exactly while pendingScriptRegeneration holds a value, and closing sets that
 * back to null.
 */
import { Confirmation } from '../../foundation/overlays/confirmation'
import { useI18n } from '../../foundation/texts/i18n'
import { useScriptPrice } from '../../nodes/script/use-text-price'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { pendingScriptRegeneration, scriptGeneration } from './script-generation'

export function ScriptRegenerationConfirmDialog() {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const pending = pendingScriptRegeneration.useValue()
  // With nothing pending the id is undefined; the hook is still called, as hooks must run on each
  // render.
  const price = useScriptPrice(pending?.windowId)
  return (
    <Confirmation
      open={pending !== null}
      title={t('canvas.scriptDialog.regeneration.title')}
      description={t('canvas.scriptDialog.regeneration.description')}
      action={t('canvas.scriptDialog.regeneration.confirm') + price}
      variant="danger"
      busy={false}
      onConfirm={scriptGeneration(editor).confirmScriptRegeneration}
      onClose={() => pendingScriptRegeneration.set(editor, null)}
    />
  )
}
