import { getNodeInputReferences } from '#schema/canvas/generation-inputs/index'
import { isGenerationRunning, canFetchPaidResult } from '#schema/canvas/generation-state/index'
import type { CanvasNode } from '#schema/canvas/node-data'
import { createUpscaleRerunPatch, getVideoUpscaleEstimatedCredits, type VideoUpscaleSource } from '#schema/canvas/video-upscale'
import { RUVUVEDU_VIDEO_MODEL_ID } from '#schema/generation/upscale-models'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { VideoUpscaleControls } from '../controls'
import { PanelFrame } from '../frame/panel-frame'
import { queueRun, runMediaAction } from '../run/queue-run'
import { useGenerationAccess } from '../use-generation-access'

/** An enhanced copy of a video has no prompt: it can only be enhanced again. */
export function VideoUpscalePanel({ node, source }: { node: CanvasNode<'video-generation'>; source: VideoUpscaleSource }) {
  const editor = useCanvasEditor()
  const { account, isLoading, isCloudAllowed, requireCloud } = useGenerationAccess(node.data)
  const inputTitle = useEditorState(
    ({ document }) => getNodeInputReferences(node, document).find(({ nodeId }) => nodeId === source.sourceWindowId)?.title,
  )
  const modelId = source.upscaleModelId ?? RUVUVEDU_VIDEO_MODEL_ID
  const modelAvailable = account?.videoModels.some(({ id, available }) => id === modelId && available) === true
  const credits = getVideoUpscaleEstimatedCredits(source)
  const insufficientCredits = (credits ?? 0) > (account?.balanceCredits ?? Infinity)

  const fetchesResult = canFetchPaidResult(node.data)

  function rerunVideoUpscale() {
    if (!requireCloud() || !modelAvailable || credits === undefined || insufficientCredits) return
    queueRun(editor, node.id, (latest) => createUpscaleRerunPatch(latest, source, credits))
  }

  return (
    <PanelFrame
      node={node}
      busy={isGenerationRunning(node.data)}
      playable={Boolean(node.data.videoBlobHash)}
      expandable={false}
      firstRow={
        <VideoUpscaleControls
          {...{ source, modelAvailable, insufficientCredits, fetchesResult }}
          sourceTitle={source.sourceWindowTitle ?? inputTitle}
          estimatedCredits={credits}
          pricingLoading={isLoading.cloud}
          cloudGenerationAllowed={isCloudAllowed}
          status={node.data.status}
          onRerun={() =>
            runMediaAction(
              editor,
              node.id,
              { kind: fetchesResult ? 'resume' : 'generate', disabled: false },
              { requireCloud, generate: rerunVideoUpscale },
            )
          }
        />
      }
    />
  )
}
