/*
 * Builds the panel that writes a script: sources on top, the prompt in the middle, then mode,
 * model and shot planning beside the run button. The stored data and the user's access give the
 * mode, the mode gives the model, and the model gives the price and readiness that
 * `resolveRunAction` turns into a button. Choices go back into the node through `update`, and the
 * panel is drawn from them again. The run itself is handed to whatever fills the script generation
 * slot.
 */
import { useQueryClient } from '@tanstack/react-query'
import { getScriptSourceRefs } from '#schema/canvas/generation-inputs/index'
import {
  canGenerateScriptNode,
  hasFinishedScript,
  isScriptNodeGenerationActive,
} from '#interface-rules/canvas/is-canvas-node-workflow-active'
import type { CanvasNode, ScriptData } from '#schema/canvas/node-data'
import { resolveGenerationMode } from '#schema/generation/generation-mode'
import { isLocalByokProviderId } from '#schema/generation/own-key-providers'
import { estimateScriptRun } from '#schema/generation/run-estimates'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { byokQueryKey, ControlSeparator, ModelSelector } from '../../generation-controls'
import { useWrittenScript } from '../../nodes/script/use-written-script'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { scriptGenerationSlot } from '../../workbench/features/script-generation-slots'
import { ScriptShotPlanningControl } from '../controls'
import { GenerationContextStrip } from '../frame/generation-context'
import { PanelFrame } from '../frame/panel-frame'
import { ModeControl } from '../mode-control'
import { promptEdits } from '../prompt/prompt-edits'
import { PromptField } from '../prompt/prompt-field'
import { useInputGraph, useNodePrompt } from '../prompt/use-node-prompt'
import { NOT_READY, resolveRunAction } from '../run/run-action'
import { RunControls } from '../run/run-controls'
import { useAutomaticWrite } from '../use-automatic-write'
import { useGenerationAccess } from '../use-generation-access'
import { resolveTextModel } from './text-model'

export function ScriptPanel({ node }: { node: CanvasNode<'script'> }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const queryClient = useQueryClient()
  const { id, data } = node
  const access = useGenerationAccess(data)
  const prompt = useNodePrompt(node, useInputGraph(id))
  const sourceRefs = getScriptSourceRefs(node, prompt.graph)
  const isRunning = isScriptNodeGenerationActive(data)
  // Only a mode picked by hand is passed on. For any other node `false` is passed, and the default
  // mode of the user's access decides.
  const mode = resolveGenerationMode(data.generationModeSelectionSource === 'manual' && data.generationMode, access.defaultMode)
  const { options, modelId, cloudModel } = resolveTextModel(data, mode, access, t)
  const isLoading = access.isLoading[mode]
  const update = (patch: ScriptData) => editor.updateWindowData(id, patch)
  // Writes down the model in use without marking it as manual. `resolveTextModel` reads only
  // manual choices, so this value doesn't pin the node to a model when the default changes. While
  // loading or running there is nothing to write.
  useAutomaticWrite(
    node,
    modelId && !isLoading && !isRunning ? { [cloudModel ? 'cloudScriptModelId' : 'localTextModel']: modelId } : undefined,
  )

  // Undefined while nothing fills the slot, in which case the button is held back as not ready.
  const requestGeneration = scriptGenerationSlot.of(editor)
  const isReady = requestGeneration && modelId && canGenerateScriptNode(data, sourceRefs)
  const isWritten = useWrittenScript(id)
  // Only the cloud has a price. `isWritten` is passed along because the estimate takes into
  // account whether there is a script already.
  const estimate = cloudModel && !isRunning ? estimateScriptRun(cloudModel, isWritten) : undefined
  const offer = { isRunning, obstacle: isReady ? undefined : NOT_READY, estimate, pricedModel: cloudModel } as const

  // Stores a choice made by hand. In the cloud that is a single update, but a local model may
  // belong to a provider that text requests are not routed to yet, so the route is switched first.
  async function chooseModel(value: string) {
    if (mode === 'cloud') return void update({ cloudScriptModelId: value, cloudScriptModelSelectionSource: 'manual' })
    const provider = options.find((option) => option.value === value)?.provider
    try {
      // A model of the provider already in use needs no switch. Otherwise the route must change
      // before the node does, because `resolveTextModel` picks only among the routed provider's
      // models. If switching fails, the node keeps its old model and the user is told.
      if (isLocalByokProviderId(provider) && provider !== access.routing?.text) {
        await window.tovan?.byok.setRoute('text', provider)
        await queryClient.invalidateQueries({ queryKey: byokQueryKey })
      }
      // The editor may have been closed while the route was being switched.
      if (editor.isOpen()) update({ localTextModel: value, localTextModelSelectionSource: 'manual' })
    } catch (error) {
      console.error('[TovanStudio] text route switch failed', error)
      appToast.error(t('canvas.modelQuickAccess.switchFailed'))
    }
  }

  const sources = sourceRefs.map(({ nodeId, title, preview }) => {
    // Undefined counts as removable; only an explicit `false` protects an input. A source without
    // such an input gets no `onRemove`.
    const input = prompt.inputs.find((item) => item.nodeId === nodeId && item.removable !== false)
    return {
      id: `script-source:${nodeId}`,
      label: interpolateMessage(t('canvas.prompt.context.sourceCapsule'), { name: title }),
      detail: preview || title,
      onRemove:
        input &&
        (() => {
          // The mentions go first, while the connection they belong to still exists. Without a
          // mounted field only the connection is deleted.
          prompt.fieldRef.current?.removeMentions(input.connectionId, nodeId)
          editor.deleteConnection(input.connectionId)
        }),
    }
  })

  // Settings, sources and prompt are locked during a run, so what the user sees stays what was
  // sent. The missing key is reported only after loading, since an empty list means nothing before
  // that.
  return (
    <PanelFrame
      node={node}
      busy={isRunning}
      firstRow={<GenerationContextStrip items={sources} disabled={isRunning} />}
      settings={
        <>
          <ModeControl windowId={id} mode={mode} access={access} disabled={isRunning} />
          <ControlSeparator />
          <ModelSelector
            mode={options.length > 0 ? 'select' : 'readOnly'}
            value={modelId ?? ''}
            options={options}
            loading={isLoading}
            loadingLabel={t('canvas.scriptControls.modelLoading')}
            disabled={isRunning}
            ariaLabel={t('canvas.scriptControls.model')}
            tooltip={t(isRunning ? 'canvas.prompt.disabled.generating' : 'canvas.scriptControls.model')}
            placeholder={t(options.length > 0 ? 'canvas.scriptControls.model' : 'canvas.prompt.errors.providerUnavailable')}
            onValueChange={(value) => void chooseModel(value)}
          />
          <ControlSeparator />
          <ScriptShotPlanningControl data={data} sourceRefs={sourceRefs} disabled={isRunning} onUpdateData={update} />
        </>
      }
      actions={
        <RunControls
          node={node}
          action={resolveRunAction(node, offer, access.account?.balanceCredits)}
          missingKey={mode === 'local_byok' && !isLoading && options.length === 0 ? 'text' : undefined}
          isAside={hasFinishedScript(data)}
          onRun={() => {
            // Typed letters may not be in the node yet. Without the flush the request would use
            // the older prompt.
            promptEdits(editor).flush()
            requestGeneration?.(id)
          }}
        />
      }
    >
      <PromptField prompt={prompt} kind="script" disabled={isRunning} />
    </PanelFrame>
  )
}
