/*
 * Asks before edits are dropped or the asset leaves the script. Both dialogs hang on the single
 * editor.question, so no more than one is open at a time, and ask(null) puts either away. The
 * answers are passed on to the editor, which does the work.
 */
import { Button } from '../foundation/controls'
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '../foundation/overlays'
import { Confirmation } from '../foundation/overlays/confirmation'
import { useI18n } from '../foundation/texts/i18n'
import type { AssetEditor } from './use-asset-editor'

/**
 * Saving needs a name, so without one the user can only go on or discard. The extra hint appears
 * when a refinement has not been sent yet.
 */
export function UnsavedChangesDialog({ editor }: { editor: AssetEditor }) {
  const { t } = useI18n()
  const { isSubmitting, refinement } = editor
  // The guard is needed besides the disabled button, because the dialog can report a close that
  // did not come from that button. The question is cleared before the host hears of it.
  function goOnEditing() {
    if (isSubmitting) return
    editor.ask(null)
    editor.onCloseRequestCanceled?.()
  }
  // Only a close is acted on here; opening follows from the question alone.
  return (
    <AlertDialog open={editor.question === 'unsaved'} onOpenChange={(open) => !open && goOnEditing()}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>{t('worlds.assetDialog.unsaved.title')}</AlertDialogTitle>
          <AlertDialogDescription>
            {t('worlds.assetDialog.unsaved.description')}
            {refinement.isUnsent && ` ${t('worlds.assetDialog.unsaved.refinementHint')}`}
          </AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel disabled={isSubmitting}>{t('worlds.assetDialog.unsaved.continue')}</AlertDialogCancel>
          <Button type="button" variant="danger" disabled={isSubmitting} onClick={editor.close}>
            {t('worlds.assetDialog.unsaved.discard')}
          </Button>
          <Button type="button" disabled={!editor.name} loading={isSubmitting} onClick={() => void editor.save()}>
            {t('worlds.assetDialog.unsaved.save')}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}

export function RemoveFromScriptDialog({ editor }: { editor: AssetEditor }) {
  const { t } = useI18n()
  return (
    <Confirmation
      open={editor.question === 'removeFromScript'}
      title={t('canvas.scriptDialog.assetEditor.removeFromScriptTitle')}
      description={t('canvas.scriptDialog.assetEditor.deleteDescription')}
      action={t('canvas.scriptDialog.assetEditor.removeFromScript')}
      variant="danger"
      busy={false}
      onClose={() => editor.ask(null)}
      onConfirm={() => {
        // The question is withdrawn first and the removal is not waited for, which is why the
        // dialog is never busy.
        editor.ask(null)
        editor.onRemoveFromScript?.()
      }}
    />
  )
}
