import { FileUp, Focus, Pencil, ScanText } from 'lucide-react'
import type { ScriptData, TextEditorData } from '#schema/canvas/node-data'
import { toText } from '#schema/record-reading'
import { resolveCanvasWorldAssetEditorTarget } from '#interface-rules/image-editing/image-management'
import { hasFinishedScript } from '#interface-rules/canvas/is-canvas-node-workflow-active'
import { useI18n } from '../foundation/texts/i18n'
import { NodeBarButton } from '../generation-controls'
import { NovelDocumentImportConfirmDialog } from '../nodes/text/novel-document-import-confirm-dialog'
import { putDocument } from '../nodes/text/text-node-patches'
import { useNovelDocumentImport } from '../nodes/text/use-novel-document-import'
import { useCanvasEditor, useEditorState } from '../workbench/editor/editor-context'
import { scriptFromTextBarSlot, scriptStepsBarSlot, scriptVideosBarSlot } from '../workbench/features/node-bar-slots'
import { novelAssetsDialogSlot, worldAssetEditorSlot } from '../workbench/features/workbench-slots'
import { productionFocus, productionFocusActions } from '../workbench/production-focus/production-focus'
import { SlotControls } from './slot-controls'

export function TextControls({ windowId, data }: { windowId: string; data: TextEditorData }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const openAssets = novelAssetsDialogSlot.of(editor)
  const hasText = toText(data.text) !== ''
  const novel = useNovelDocumentImport({
    hasText,
    onImported(document) {
      putDocument(editor, windowId, document)
      editor.handleWindowFocusAction(windowId, { preserveViewport: editor.get().projectView === 'folder' })
    },
  })
  // Until then the card itself offers the ways to begin.
  if (!hasText && data.editorMode !== 'editing' && !data.sourceDocument) return null
  return (
    <>
      {hasText && <SlotControls slot={scriptFromTextBarSlot} windowId={windowId} />}
      {hasText && openAssets && (
        <NodeBarButton icon={<ScanText />} label={t('canvas.nodeCards.novelAssets.title')} onClick={() => openAssets(windowId)} />
      )}
      <NodeBarButton
        icon={<FileUp />}
        label={t('canvas.nodeCards.textImport.uploadFile')}
        tooltip={t('canvas.nodeCards.textImport.uploadFileDescription')}
        loading={novel.importing}
        onClick={novel.requestImport}
      />
      <NovelDocumentImportConfirmDialog open={novel.replaceOpen} onOpenChange={novel.setReplaceOpen} onConfirm={novel.confirmImport} />
    </>
  )
}

export function ScriptControls({ windowId, data }: { windowId: string; data: ScriptData }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const isImmersed = productionFocus.useValue()?.heldBy === 'immersion'
  return (
    <>
      <NodeBarButton
        iconOnly
        icon={<Focus />}
        label={t('canvas.productionFocus.enter')}
        disabled={isImmersed}
        onClick={() => productionFocusActions(editor).enterProductionImmersion(windowId)}
      />
      <SlotControls slot={scriptStepsBarSlot} windowId={windowId} />
      {hasFinishedScript(data) && <SlotControls slot={scriptVideosBarSlot} windowId={windowId} />}
    </>
  )
}

export function WorldAssetControls({ windowId }: { windowId: string }) {
  const { t } = useI18n()
  const openEditor = worldAssetEditorSlot.of(useCanvasEditor())
  const target = useEditorState(({ document, project }) => {
    const node = document.windows.find(({ id }) => id === windowId)
    return node?.data.availability === 'unavailable' ? undefined : node && resolveCanvasWorldAssetEditorTarget(node, project.activeWorldId)
  })
  if (!openEditor) return null
  return (
    <NodeBarButton
      icon={<Pencil />}
      label={t('common.actions.edit')}
      tooltip={target ? undefined : t('canvas.nodeTopBar.disabled.worldAssetUnavailable')}
      disabled={!target}
      onClick={() => target && openEditor(target)}
    />
  )
}
