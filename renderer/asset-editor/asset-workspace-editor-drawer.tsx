import { InspectorDrawer } from '../foundation/page-chrome'
import { useI18n } from '../foundation/texts/i18n'
import { EditorFields } from './editor-fields'
import { EditorHeaderActions } from './editor-header-actions'
import { EditorMedia } from './editor-media'
import type { AssetWorkspaceEditorDrawerProps } from './editor-props'
import { RemoveFromScriptDialog, UnsavedChangesDialog } from './editor-questions'
import { AssetImageHistoryPanel } from './frame/asset-image-history-panel'
import { GenerationFooter } from './generation/generation-footer'
import { useAssetEditor } from './use-asset-editor'

/** The editor of one character, scene or prop. */
export function AssetWorkspaceEditorDrawer(props: AssetWorkspaceEditorDrawerProps) {
  const { t } = useI18n()
  const editor = useAssetEditor(props)
  const { imageVersions = [], historyOpen = false, historyLoading = false, onActivateImageVersion } = props
  return (
    <>
      <InspectorDrawer
        layout="media-details"
        presentation={props.presentation}
        open={props.open}
        title={props.isCreateMode ? t(`worlds.assetDialog.newTitle.${props.kind}`) : (props.asset?.name ?? editor.assetName)}
        description={t('worlds.assetDialog.description')}
        closeLabel={t('common.actions.close')}
        headerActions={<EditorHeaderActions editor={editor} />}
        leadingPanel={
          onActivateImageVersion && (
            <AssetImageHistoryPanel
              versions={imageVersions}
              // Going back replaces the form, and the panel may have been opened before anything was typed.
              loading={historyLoading || editor.isLocked || editor.isDirty}
              onActivate={onActivateImageVersion}
            />
          )
        }
        leadingPanelOpen={historyOpen}
        image={<EditorMedia editor={editor} />}
        fields={<EditorFields editor={editor} />}
        footerActions={<GenerationFooter editor={editor} />}
        onOpenChange={(open) => (open ? props.onOpenChange(true) : editor.requestClose())}
      />
      <UnsavedChangesDialog editor={editor} />
      <RemoveFromScriptDialog editor={editor} />
    </>
  )
}
