import { PanelsTopLeft } from 'lucide-react'
import { useState } from 'react'
import { indexWindows } from '#schema/canvas/canvas-index'
import { asNode } from '#schema/canvas/node-data'
import { DEFAULT_CLOUD_IMAGE_MODEL_ID, preferModel, selectableCloudImageModels } from '#schema/generation/cloud-model-choice'
import { DEFAULT_KIE_IMAGE_RESOLUTION } from '#schema/generation/resolutions'
import { estimateImageRun } from '#schema/generation/run-estimates'
import { resolveScriptGenerationSelection } from '#schema/canvas/generation-selection'
import { resolveStoryboardGuideBoardVideoSource } from '#interface-rules/guide-boards/board-source'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { Confirmation } from '../../foundation/overlays/confirmation'
import { useI18n } from '../../foundation/texts/i18n'
import {
  GenerationCreditCost,
  type GenerationCreditCostProps,
  NodeBarButton,
  useCloudGenerationAccountQuery,
  useGenerationSettingsQuery,
} from '../../generation-controls'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { buysGuideForFinishedClip, generateGuideBoard, hasGuideBoard } from './guide-board-actions'

/** Above a video that was made from a shot. */
export function GuideBoardBarButton({ windowId }: { windowId: string }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const [isAsking, setAsking] = useState(false)
  const source = useEditorState(({ document }) => {
    const data = asNode(indexWindows(document.windows).get(windowId), 'video-generation')?.data
    return data && !data.sourceScriptShotMissing ? resolveStoryboardGuideBoardVideoSource(data) : null
  })
  const hasGuide = useEditorState(({ document }) => source !== null && hasGuideBoard(document, source))
  const price = useNewGuidePrice(source?.scriptWindowId)
  if (!source) return null
  const request = { ...source, sourceVideoWindowId: windowId }
  const generate = () => {
    setAsking(false)
    generateGuideBoard(editor, request)
  }
  return (
    <>
      <NodeBarButton
        icon={<PanelsTopLeft />}
        label={t(hasGuide ? 'canvas.modules.storyboardGuideBoard.title' : 'canvas.scriptDialog.guideBoard.create')}
        tooltip={hasGuide ? undefined : t('canvas.scriptDialog.guideBoard.createHint')}
        onClick={() => (buysGuideForFinishedClip(editor, request) ? setAsking(true) : generate())}
      />
      {!hasGuide && <GenerationCreditCost {...price} />}
      <Confirmation
        open={isAsking}
        title={t('canvas.scriptDialog.guideBoard.finishedClip.title')}
        description={t('canvas.scriptDialog.guideBoard.finishedClip.description')}
        action={
          t('canvas.scriptDialog.guideBoard.create') +
          (price.credits ? interpolateMessage(t('worlds.assetDialog.refine.credits'), { credits: price.credits }) : '')
        }
        variant="default"
        busy={false}
        onConfirm={generate}
        onClose={() => setAsking(false)}
      />
    </>
  )
}

/** As the board's node is made: with the script's mode, and the usual picture of the preferred model. */
function useNewGuidePrice(scriptWindowId: string | undefined): GenerationCreditCostProps {
  const isCloud = useEditorState(({ document, generationModeDefault }) => {
    const script = asNode(indexWindows(document.windows).get(scriptWindowId ?? ''), 'script')?.data
    return resolveScriptGenerationSelection(script, generationModeDefault).generationMode === 'cloud'
  })
  const account = useCloudGenerationAccountQuery({ enabled: isCloud }).data
  const preferredId = useGenerationSettingsQuery().data?.cloudModelDefaults.image
  const models = selectableCloudImageModels(isCloud ? account?.imageModels : undefined)
  const model = preferModel(models, preferredId, DEFAULT_CLOUD_IMAGE_MODEL_ID)
  const { credits, originalCredits } = (model && estimateImageRun(model, DEFAULT_KIE_IMAGE_RESOLUTION)) ?? {}
  return { credits, originalCredits, model, insufficient: (credits ?? 0) > (account?.balanceCredits ?? Infinity) }
}
