import { ArrowRight, Sparkles } from 'lucide-react'
import type { ScriptData } from '#schema/canvas/node-data'
import { getComposingShotIds } from '#interface-rules/script-prompts/index'
import type { ScriptWorkflowActionState } from '#interface-rules/script-state/index'
import { Button } from '../foundation/controls'
import { useI18n } from '../foundation/texts/i18n'
import { interpolateMessage } from '../foundation/texts/interpolate-message'
import type { MessageKey } from '../foundation/texts/messages'
import { WithTooltip } from '../foundation/overlays'
import { scriptAssetActions } from '../script-workflows/assets/script-asset-actions'
import { useAssetImageOffer } from '../script-workflows/assets/use-asset-image-offer'
import { scriptPromptActions } from '../script-workflows/prompts/prompt-actions'
import { usePromptsPrice, useShotsToCompose } from '../script-workflows/prompts/use-prompts-price'
import { useCanvasEditor } from '../workbench/editor/editor-context'
import type { ScriptWorkspace } from '../workbench/node-types/module-definition'
import { BatchCancelButton } from './batch-cancel-button'
import { scriptDialog } from './script-dialog-state'
import { ScriptBatchActionTooltip } from './videos/script-batch-action-tooltip'

export interface ScriptBatchButtonProps {
  windowId: string
  workspace: ScriptWorkspace
  data: ScriptData
  workflow: ScriptWorkflowActionState
}

/** The main action of a workspace, and the way to stop it while it runs. Once it is done, the way to what is left in the other one. */
export function ScriptBatchButton({ windowId, workspace, data, workflow }: ScriptBatchButtonProps) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const assetImages = useAssetImageOffer(windowId, data)
  const promptsPrice = usePromptsPrice(data, useShotsToCompose(windowId))
  const isAssets = workspace === 'assets'
  // An audit counts as work on the assets, but nothing can stop it.
  const isAuditing = data.spreadsheetAssetAuditStatus === 'processing'
  const isRunning = isAssets
    ? workflow.assetGenerationActive && !isAuditing
    : workflow.promptCompositionActive || getComposingShotIds(data).size > 0
  if (isRunning) return <BatchCancelButton key={workspace} windowId={windowId} batch={workspace} />

  const obstacle = isAssets ? findAssetObstacle(workflow, isAuditing) : findPromptObstacle(workflow)
  function start() {
    if (isAssets) void scriptAssetActions(editor).requestGenerateAllScriptAssets(windowId)
    else scriptPromptActions(editor).requestAllScriptPromptsById(windowId)
  }
  const other = isAssets ? 'prompts' : 'assets'
  const leadsOn = obstacle !== undefined && (isAssets ? workflow.canComposeAllPrompts : workflow.canGenerateAllAssets)
  return (
    <div className="flex gap-2">
      {/* The action itself keeps its place: whoever is about to press it, or its cancel button, must not start something else. */}
      {leadsOn && (
        <Button type="button" size="lg" iconRight={<ArrowRight />} onClick={() => scriptDialog.set(editor, { windowId, workspace: other })}>
          {interpolateMessage(t('canvas.scriptDialog.footer.nextStep'), { step: t(`canvas.nodeCards.script.steps.${other}`) })}
        </Button>
      )}
      <ScriptBatchActionTooltip disabled={obstacle !== undefined} reason={obstacle && t(obstacle)} side="top">
        <WithTooltip tooltip={isAssets && obstacle === undefined && assetImages.description} side="top">
          <Button type="button" size="lg" iconLeft={<Sparkles />} disabled={obstacle !== undefined} onClick={start}>
            <span>
              {isAssets
                ? assetImages.label
                : t('canvas.scriptDialog.footer.composeAllPrompts') + (obstacle === undefined ? promptsPrice : '')}
              {isAssets && obstacle === undefined && assetImages.pictureCount > 0 && (
                <span aria-hidden>
                  {interpolateMessage(t('canvas.scriptDialog.footer.batchSize'), { count: assetImages.pictureCount })}
                </span>
              )}
            </span>
          </Button>
        </WithTooltip>
      </ScriptBatchActionTooltip>
    </div>
  )
}

function findAssetObstacle(workflow: ScriptWorkflowActionState, isAuditing: boolean): MessageKey | undefined {
  if (isAuditing) return 'canvas.scriptDialog.spreadsheet.audit.processing'
  if (workflow.canGenerateAllAssets) return undefined
  if (workflow.scriptGenerationActive) return 'canvas.nodeCards.script.regenerating'
  return `canvas.nodeTopBar.disabled.${workflow.allAssetsGenerated ? 'allAssetsGenerated' : 'scriptAssetsNotReady'}`
}

function findPromptObstacle(workflow: ScriptWorkflowActionState): MessageKey | undefined {
  if (workflow.canComposeAllPrompts) return undefined
  if (workflow.scriptGenerationActive) return 'canvas.nodeCards.script.regenerating'
  if (workflow.shotGroupingActive) return 'canvas.nodeTopBar.disabled.shotGroupingActive'
  if (workflow.shotGroupingBlocked) return 'canvas.nodeTopBar.disabled.shotGroupingFailed'
  if (!workflow.assetInventoryReady) return 'canvas.nodeTopBar.disabled.scriptAssetsNotReady'
  return `canvas.nodeTopBar.disabled.${workflow.allPromptsReady ? 'allPromptsReady' : 'scriptPromptsNotReady'}`
}
