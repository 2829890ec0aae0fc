/*
 * Draws the row of buttons that act on the asset as a whole: its history, download, delete,
 * removal from the script, a canvas node and save. Nothing is held here: the state comes from the
 * editor object, and a click calls back into it. Removing from the script and adding to the canvas
 * are drawn only when the editor has a callback for them, and save makes way while an image is
 * being refined.
 */
import { Download, History, Link2, ListX, Trash2 } from 'lucide-react'
import { Button } from '../foundation/controls'
import { useI18n } from '../foundation/texts/i18n'
import { useMediaDownload } from '../library/asset-files/use-media-download'
import { IconAction } from './frame/icon-action'
import type { AssetEditor } from './use-asset-editor'

/**
 * Delete goes straight to the host, while removal from the script only raises the question that
 * RemoveFromScriptDialog then shows.
 */
export function EditorHeaderActions({ editor }: { editor: AssetEditor }) {
  const { t } = useI18n()
  // Without the default, an absent historyOpen would drop aria-pressed, and the button would no
  // longer be announced as a toggle.
  const { isCreateMode, isBusy, historyOpen = false, onCreateCanvasNode } = editor
  // Holds back history, download and the canvas node. Delete, removal and save go by isBusy
  // instead.
  const imageActionsDisabled = editor.assetActionsDisabled === true || editor.actionBusy || editor.isGenerating
  // An open history can be closed in any state; the limits on its button count only for opening,
  // which needs a version and no unsaved edits. In create mode, removal and save still work for an
  // asset that the script has, save even without changes, since the World may lack it.
  return (
    <>
      <Button
        type="button"
        variant="ghost"
        iconLeft={<History />}
        aria-pressed={historyOpen}
        className={historyOpen ? 'bg-card4 text-accent' : undefined}
        disabled={!historyOpen && (isCreateMode || !editor.imageVersions?.length || imageActionsDisabled || editor.isDirty)}
        onClick={() => editor.onHistoryOpenChange?.(!historyOpen)}
      >
        {t(historyOpen ? 'worlds.assetDialog.history.close' : 'worlds.assetDialog.history.action')}
      </Button>
      <DownloadButton editor={editor} disabled={imageActionsDisabled} />
      <IconAction
        label={editor.deleteLabel ?? t('common.actions.delete')}
        icon={<Trash2 />}
        disabled={isCreateMode || isBusy}
        loading={editor.deleteLoading}
        onClick={() => editor.onDelete()}
      />
      {editor.onRemoveFromScript && (
        <IconAction
          label={t('canvas.scriptDialog.assetEditor.removeFromScript')}
          icon={<ListX />}
          disabled={(isCreateMode && !editor.isInScript) || isBusy}
          onClick={() => editor.ask('removeFromScript')}
        />
      )}
      {editor.canCreateCanvasNode && onCreateCanvasNode && (
        <Button
          type="button"
          variant="secondary"
          iconLeft={<Link2 />}
          disabled={isCreateMode || !editor.asset || imageActionsDisabled}
          onClick={() => onCreateCanvasNode()}
        >
          {t('worlds.actions.addToCanvas')}
        </Button>
      )}
      {!editor.refinement.current && (
        <Button
          type="button"
          variant="secondary"
          disabled={!editor.name || !(editor.hasUnsavedChanges || (isCreateMode && editor.isInScript)) || isBusy}
          loading={editor.isSaving}
          onClick={() => void editor.save()}
        >
          {t('common.actions.save')}
        </Button>
      )}
    </>
  )
}

function DownloadButton({ editor, disabled }: { editor: AssetEditor; disabled: boolean }) {
  const { t } = useI18n()
  // One of the two is enough to download, so the button is disabled only when both are missing.
  const { previewImageBlobHash: blobHash, previewImageUrl: sourceUrl } = editor
  const { isDownloading, download } = useMediaDownload()
  return (
    <IconAction
      label={t('canvas.nodeTopBar.download')}
      icon={<Download />}
      disabled={disabled || (!blobHash && !sourceUrl)}
      loading={isDownloading}
      onClick={() => void download({ blobHash, sourceUrl, kind: 'image', fileName: editor.assetName })}
    />
  )
}
