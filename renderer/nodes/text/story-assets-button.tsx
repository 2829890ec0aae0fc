/*
 * Shows a button on a card that opens the novel assets dialog for one window. The function that
 * opens it comes from a slot of the current editor, and the button hands it the window's id.
 */
import { ScanText } from 'lucide-react'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { novelAssetsDialogSlot } from '../../workbench/features/workbench-slots'
import { cardControl } from '../cards/card-control'

export function StoryAssetsButton({ windowId }: { windowId: string }) {
  const { t } = useI18n()
  const open = novelAssetsDialogSlot.of(useCanvasEditor())
  // Nothing is drawn while the slot gives no function.
  if (!open) return null
  return (
    <Button
      type="button"
      variant="secondary"
      className="absolute bottom-2 left-2"
      iconLeft={<ScanText />}
      {...cardControl(() => open(windowId))}
    >
      {t('canvas.nodeCards.novelAssets.title')}
    </Button>
  )
}
