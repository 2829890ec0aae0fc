import { useRef } from 'react'
import { classNames } from '../foundation/controls'
import { useI18n } from '../foundation/texts/i18n'
import { GenerationCancelButton } from '../generation-controls'
import { cancelScriptBatchById, type ScriptBatchKind } from '../generation-queue'
import { useDoubleClickShield } from '../workbench/chrome/use-double-click-shield'
import { useCanvasEditor } from '../workbench/editor/editor-context'

interface BatchCancelButtonProps {
  windowId: string
  batch: ScriptBatchKind
  className?: string
}

/** Takes the place of the button that has started the batch, and lets the second press of a double click pass. */
export function BatchCancelButton({ windowId, batch, className }: BatchCancelButtonProps) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const ref = useRef<HTMLSpanElement>(null)
  useDoubleClickShield(ref)
  return (
    <span ref={ref} className={classNames('inline-flex', className)}>
      <GenerationCancelButton
        batch
        labelOverride={t('canvas.generationTasks.cancelAll')}
        onCancel={() => cancelScriptBatchById(editor, windowId, batch)}
      />
    </span>
  )
}
