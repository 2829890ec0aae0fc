/*
 * Draws the panel of an image node and turns its stored settings into a run. Access, prompt and
 * node data go through resolveImageSetup, which yields the mode, model and resolution in effect;
 * from these come the price estimate, the obstacle, if there is one, and the action that the run
 * button offers. Edits go to the node through the editor and return as new props, so the panel
 * holds no state itself. A guide board shares the frame, mode and model controls, but swaps the
 * prompt, style and size settings for its source and instruction.
 */
import { getConnectedImageReferenceInputs } from '#schema/canvas/generation-inputs/index'
import { createGenerationRunId, createNewRunPatch, isGenerationRunning } from '#schema/canvas/generation-state/index'
import type { CanvasNode, ImageGenerationData } from '#schema/canvas/node-data'
import { isStoryboardGuideBoard } from '#schema/canvas/script-shots'
import { IMAGE_BATCH_MODEL_ID } from '#schema/generation/image-batch'
import { DEFAULT_IMAGE_ASPECT_RATIO_ID, getMediaAspectRatioOption } from '#schema/generation/media-aspect-ratios'
import { estimateImageRun } from '#schema/generation/run-estimates'
import { useI18n } from '../../foundation/texts/i18n'
import { ControlSeparator, getMediaAspectRatioLabel, MediaGenerationSettingsPopover, ModelSelector } from '../../generation-controls'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { updateMediaAspectRatio } from '../../workbench/node-actions/media-aspect-ratio'
import { PanelFrame } from '../frame/panel-frame'
import { RestoredHistoryNote } from '../frame/restored-history-note'
import { ModeControl } from '../mode-control'
import { PromptField } from '../prompt/prompt-field'
import { StyleControl } from '../prompt/style-control'
import { useCanvasGraph, useNodePrompt } from '../prompt/use-node-prompt'
import { MissingReferencesNote } from '../references/missing-references-note'
import { NodeReferences } from '../references/node-references'
import { listStripItems } from '../references/strip-items'
import { queueRun, runMediaAction } from '../run/queue-run'
import { findMentionObstacle, NOT_READY, resolveRunAction } from '../run/run-action'
import { RunControls } from '../run/run-controls'
import { useGenerationAccess } from '../use-generation-access'
import { GuideBoardInstruction, GuideBoardSourceRow, useGuideBoardRun } from './guide-board-rows'
import { chooseImageModelPatch, imageLimits, resolveImageSetup } from './image-setup'

/** Also that of a guide board, which is drawn from a shot in place of a prompt. */
export function ImagePanel({ node }: { node: CanvasNode<'image-generation'> }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const { id, data } = node
  const access = useGenerationAccess(data)
  // The graph kept on the prompt is reused below for the board's sources, for mentions and for
  // connected references, so these all judge the same state of the canvas.
  const prompt = useNodePrompt(node, useCanvasGraph())
  const isBoard = isStoryboardGuideBoard(node)
  // Called for plain image nodes as well, because a hook can't be conditional; the result then has
  // no generate.
  const board = useGuideBoardRun(node, prompt.graph.windows)
  const isRunning = isGenerationRunning(data)
  // These are the values in effect, not the stored ones: a stored resolution that the model can't
  // make is already replaced here. The controls and the run patch both use them, so what is shown
  // is what gets queued.
  const { mode, choices, model, resolution, isRestoredModelGone } = resolveImageSetup(data, access, t)
  // An unknown or absent ratio falls back to the default instead of reaching the settings control
  // or the run.
  const aspectRatioId = getMediaAspectRatioOption(data.aspectRatioId)?.id ?? DEFAULT_IMAGE_ASPECT_RATIO_ID
  // Only a cloud choice carries a cloudModel. With the user's own keys this is undefined, and so
  // is the estimate.
  const pricedModel = model?.cloudModel
  const estimate = pricedModel && estimateImageRun(pricedModel, resolution)
  // Three conditions must hold: a model, one that isn't just standing in for a lost restored one,
  // and something to draw from. For a plain node that is a prompt with more than white space, so "
  // " doesn't count; for a board it is a resolved shot, whatever its prompt holds.
  const isReady = model && !isRestoredModelGone && (isBoard ? board.generate : prompt.text.trim())
  // Mentions are checked only once the basics are there, so a node without a model reports
  // NOT_READY rather than a problem with a name in its prompt.
  const offer = {
    isRunning,
    obstacle: isReady ? findMentionObstacle(node, prompt.graph, getConnectedImageReferenceInputs(id, prompt.graph)) : NOT_READY,
    estimate,
    pricedModel,
    isBatch: model?.id === IMAGE_BATCH_MODEL_ID,
  } as const
  const action = resolveRunAction(node, offer, access.account?.balanceCredits)

  // Used for plain image nodes. A board with a shot runs through board.generate instead, which
  // takes precedence in the actions below.
  function generateImage() {
    // Taken once, so that the run's id and its recorded time agree.
    const queuedAt = new Date().toISOString()
    // Freezes the settings of this render into the node. With the user's own keys there is no
    // pricedModel: cloudModelId is then left out, which keeps the user's cloud choice, while
    // generationCloudModelId and generationExpectedCredits are set to undefined so that they don't
    // describe an earlier cloud run. An earlier assetStoreError is cleared in the same way.
    const patch: ImageGenerationData = {
      ...createNewRunPatch(createGenerationRunId(id, queuedAt), queuedAt),
      generationMode: mode,
      // The model that was priced is the one that runs.
      ...(pricedModel && { cloudModelId: pricedModel.id }),
      generationCloudModelId: pricedModel?.id,
      generationExpectedCredits: estimate?.credits,
      aspectRatioId,
      generationAspectRatioId: aspectRatioId,
      imageResolution: resolution,
      worldId: editor.get().project.activeWorldId ?? data.worldId,
      assetStoreError: undefined,
    }
    queueRun(editor, id, () => patch)
  }

  const modelLabel = model?.option.label ?? t('canvas.prompt.models.gptImage2')
  // Without a model the limits are those of imageLimits(), nine references, all of them images. In
  // cloud mode that figure would be a guess, so the element below passes no allowance until a
  // model is known.
  const allowance = { modelLabel, limits: model?.limits ?? imageLimits(), supportedKinds: ['image'] } as const
  // Built once and placed by kind of node: a plain image has it as the first row, while a board,
  // whose first row picks the shot, has it below the instruction.
  const references = (
    <NodeReferences
      {...{ node, prompt }}
      items={listStripItems(node, prompt)}
      allowance={mode === 'cloud' && !model ? undefined : allowance}
    />
  )
  return (
    <PanelFrame
      node={node}
      busy={isRunning}
      firstRow={isBoard ? <GuideBoardSourceRow node={node} sources={board.sources} /> : references}
      settings={
        <>
          <ModeControl windowId={id} mode={mode} access={access} disabled={isRunning} />
          <ControlSeparator />
          <ModelSelector
            mode={choices.length > 0 ? 'select' : 'readOnly'}
            value={model?.option.value ?? ''}
            options={choices.map(({ option }) => option)}
            loading={access.isLoading[mode]}
            disabled={isRunning}
            ariaLabel={t('canvas.modelSelector.label')}
            tooltip={model && `${t('canvas.modelSelector.label')} · ${modelLabel}`}
            placeholder={t(choices.length > 0 ? 'canvas.modelSelector.label' : 'canvas.prompt.errors.providerUnavailable')}
            onValueChange={(value) => {
              // The selector reports an option's value, which need not be the choice's id, so the
              // choice is looked up by value.
              const choice = choices.find(({ option }) => option.value === value)
              // The patch also refits the resolution and ends the restored state. Picking the
              // model that is already shown goes through onValueReselect instead, which lets the
              // user accept the substitute for a lost model.
              if (choice) editor.updateWindowData(id, chooseImageModelPatch(data, choice))
            }}
            onValueReselect={() => model && isRestoredModelGone && editor.updateWindowData(id, chooseImageModelPatch(data, model))}
          />
          {!isBoard && (
            <>
              <ControlSeparator />
              <MediaGenerationSettingsPopover
                summaryItems={[resolution, getMediaAspectRatioLabel(aspectRatioId, t)]}
                disabled={isRunning}
                resolutionLabel={t('canvas.videoControls.resolution')}
                resolutionValue={resolution}
                resolutionOptions={(model?.resolutions ?? [resolution]).map((value) => ({ value, label: value }))}
                onResolutionChange={(imageResolution) => editor.updateWindowData(id, { imageResolution } satisfies ImageGenerationData)}
                aspectRatioLabel={t('canvas.aspectRatios.label')}
                aspectRatioValue={aspectRatioId}
                onAspectRatioChange={(ratio) => updateMediaAspectRatio(editor, id, ratio)}
              />
              <ControlSeparator />
              <StyleControl data={data} prompt={prompt} disabled={isRunning} />
            </>
          )}
        </>
      }
      actions={
        <RunControls
          node={node}
          action={action}
          missingKey={mode === 'local_byok' && !access.isLoading[mode] && choices.length === 0 ? 'image' : undefined}
          onRun={() => runMediaAction(editor, id, action, { ...access, generate: board.generate ?? generateImage })}
        />
      }
    >
      {isBoard && <GuideBoardInstruction node={node} />}
      {isBoard && references}
      <RestoredHistoryNote data={data} isModelGone={isRestoredModelGone} />
      {!isBoard && <PromptField prompt={prompt} kind="image" disabled={isRunning} />}
      {!isRunning && <MissingReferencesNote data={data} />}
    </PanelFrame>
  )
}
