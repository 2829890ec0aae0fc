import { Images, RefreshCw, Sparkles, WandSparkles } from 'lucide-react'
import { useMemo } from 'react'
import { indexWindows } from '#schema/canvas/canvas-index'
import { getScriptSourceRefs } from '#schema/canvas/generation-inputs/index'
import { canGenerateScriptNode, hasFinishedScript } from '#interface-rules/canvas/is-canvas-node-workflow-active'
import { asNode } from '#schema/canvas/node-data'
import { hasActiveScriptVideoGeneration } from '#interface-rules/canvas/production-scope'
import { getScriptWorkflowActionState } from '#interface-rules/script-state/index'
import { useI18n } from '../../foundation/texts/i18n'
import type { MessageKey } from '../../foundation/texts/messages'
import { ControlSeparator, NodeBarButton } from '../../generation-controls'
import { useScriptAssetPreparationActive } from '../../script-workflows/assets/preparation-registry'
import { scriptAssetActions } from '../../script-workflows/assets/script-asset-actions'
import { useAssetImageOffer } from '../../script-workflows/assets/use-asset-image-offer'
import { scriptGeneration } from '../../script-workflows/generation/script-generation'
import { useScriptPrice } from '../../nodes/script/use-text-price'
import { scriptPromptActions } from '../../script-workflows/prompts/prompt-actions'
import { usePromptsPrice, useShotsToCompose } from '../../script-workflows/prompts/use-prompts-price'
import { activeScriptVideoWindowIds } from '../../script-workflows/videos/video-workflow'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { readNodeText } from '../../workbench/node-actions/change-node-text'
import { findConnected } from '../../workbench/node-actions/story-script-actions'
import { BatchCancelButton } from '../batch-cancel-button'
import { findAssetsObstacle, findPromptsObstacle, findRegenerationObstacle } from './script-step-obstacles'

/** The steps of a script up to its prompts. */
export function ScriptStepsBar({ windowId }: { windowId: string }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const { data, canGenerate, hasRunningVideos } = useEditorState(({ document }) => {
    const node = asNode(indexWindows(document.windows).get(windowId), 'script')
    return {
      data: node?.data,
      canGenerate: node !== undefined && canGenerateScriptNode(node.data, getScriptSourceRefs(node, document)),
      hasRunningVideos: hasActiveScriptVideoGeneration(document.windows, windowId),
    }
  })
  const isCreatingVideos = activeScriptVideoWindowIds.useValue().has(windowId)
  const isPreparingAssets = useScriptAssetPreparationActive(windowId)
  const uncomposed = useShotsToCompose(windowId)
  const isUncomposed = uncomposed.length > 0
  const workflow = useMemo(
    () => getScriptWorkflowActionState(data, isPreparingAssets, isUncomposed),
    [data, isPreparingAssets, isUncomposed],
  )
  const assetImages = useAssetImageOffer(windowId, data)
  const promptsPrice = usePromptsPrice(data, uncomposed)
  const generate = () => scriptGeneration(editor).requestScriptGeneration(windowId)
  if (!data || !hasFinishedScript(data)) return canGenerate && <GenerateScriptButton windowId={windowId} onClick={generate} />

  const hinder = (obstacle: MessageKey | undefined) => obstacle && { disabled: true, tooltip: t(obstacle) }
  return (
    <>
      <NodeBarButton
        iconOnly
        icon={<RefreshCw />}
        label={t('canvas.scriptDialog.footer.regenerateScript')}
        loading={workflow.scriptGenerationActive}
        {...hinder(findRegenerationObstacle(workflow, canGenerate, hasRunningVideos || isCreatingVideos))}
        onClick={generate}
      />
      <ControlSeparator />
      {workflow.assetGenerationActive ? (
        <BatchCancelButton className="mx-2" windowId={windowId} batch="assets" />
      ) : (
        <NodeBarButton
          icon={<Images />}
          label={assetImages.label}
          tooltip={assetImages.description}
          {...hinder(findAssetsObstacle(workflow))}
          onClick={() => void scriptAssetActions(editor).requestGenerateAllScriptAssets(windowId)}
        />
      )}
      {workflow.promptCompositionActive ? (
        <BatchCancelButton className="mx-2" windowId={windowId} batch="prompts" />
      ) : (
        <NodeBarButton
          icon={<WandSparkles />}
          label={t('canvas.scriptDialog.footer.composeAllPrompts') + (workflow.canComposeAllPrompts ? promptsPrice : '')}
          {...hinder(findPromptsObstacle(workflow))}
          onClick={() => scriptPromptActions(editor).requestAllScriptPromptsById(windowId)}
        />
      )}
      <ControlSeparator />
    </>
  )
}

export function ScriptFromTextBar({ windowId }: { windowId: string }) {
  const editor = useCanvasEditor()
  const scriptWindowId = useEditorState(({ document }) => findConnected(document, 'script', { from: windowId })?.id)
  function generate() {
    const node = indexWindows(editor.documentRef.current.windows).get(windowId)
    if (node) scriptGeneration(editor).requestScriptGenerationFromText(windowId, readNodeText(node.data))
  }
  return <GenerateScriptButton windowId={scriptWindowId} onClick={generate} />
}

function GenerateScriptButton({ windowId, onClick }: { windowId: string | undefined; onClick: () => void }) {
  const label = useI18n().t('canvas.nodeCards.script.generate') + useScriptPrice(windowId)
  return <NodeBarButton icon={<Sparkles />} label={label} onClick={onClick} />
}
