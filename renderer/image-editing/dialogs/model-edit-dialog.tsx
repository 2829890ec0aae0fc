import type { ComponentProps, ReactNode } from 'react'
import type { ImageEdit } from '#schema/generation/image-edits'
import { useI18n } from '../../foundation/texts/i18n'
import { EditOfferControls, ImageEditingCreditCost, MissingImageKey } from './edit-generation-controls'
import type { Saving } from './use-saving'
import { ImageEditingWorkbenchDialog } from './workbench-dialog'

interface ModelEditDialogProps extends Omit<ComponentProps<typeof EditOfferControls>, 'disabled'> {
  operation: ImageEdit['operation']
  contentWidth: number
  /** The dialog has all that it needs of the user. */
  isReady: boolean
  saving: Saving
  holdsWork?: boolean
  children: ReactNode
}

/** The dialog of an edit that a model makes: mode and model above its own controls, and the price below. */
export function ModelEditDialog({
  operation,
  contentWidth,
  isReady,
  saving,
  holdsWork = false,
  children,
  ...controls
}: ModelEditDialogProps) {
  const { t } = useI18n()
  const { price, canOrder, lacksKey, needsOtherProvider } = controls.offer
  // An erase on a plain backdrop needs no model, and shows only when it is tried.
  const canTry = canOrder || (lacksKey && operation === 'erase')
  return (
    <ImageEditingWorkbenchDialog
      title={t(`canvas.imageEditor.actions.${operation}`)}
      description={t(`canvas.imageEditor.${operation}.description`)}
      saveLabel={t(`canvas.imageEditor.${operation}.save`)}
      saveDisabled={!isReady || !canTry}
      cost={lacksKey ? <MissingImageKey needsOtherProvider={needsOtherProvider} /> : <ImageEditingCreditCost price={price} />}
      {...{ contentWidth, saving, holdsWork }}
    >
      <EditOfferControls {...controls} disabled={saving.busyMode !== null} />
      {children}
    </ImageEditingWorkbenchDialog>
  )
}
