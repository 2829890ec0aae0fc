import { isStoryboardGuideBoard } from '#schema/canvas/script-shots'
import { visibleImageGenerationUrl } from '#schema/canvas/visible-images'
import { isOneOf, type JsonRecord, toText } from '#schema/record-reading'
import { useI18n } from '../../foundation/texts/i18n'
import { getWorkbenchNodeTitle } from '../../workbench/node-types/node-title'
import { NodeMediaUploadControl } from '../cards/node-card-buttons'
import { NodeCardScaffold } from '../cards/node-card-scaffold'
import { hasCanvasMediaGenerationInput } from '../media/canvas-media-placeholder'
import type { NodeModuleProps, NodeModuleState } from '../../workbench/node-types/module-definition'
import {
  canDesktopUiCancelBeforeSubmission,
  canDesktopUiExecuteGeneration,
  isGenerationRunning,
} from '#schema/canvas/generation-state/index'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { getImageStatusMessage, ImageGenerationTaskMedia } from '../../generation-controls'
import { isCanvasImageEditDerivedNode } from '#schema/generation/image-edits'
import { NodeCancelButton } from '../cards/node-cancel-button'

/** The picture of an image node or of a storyboard guide board. */
export function ImageGenerationModule({ windowId, data, actions, state }: NodeModuleProps) {
  const { t } = useI18n()
  const isGuideBoard = isStoryboardGuideBoard({ type: 'image-generation', data })
  const type = isGuideBoard ? 'storyboard-guide-board' : 'image-generation'
  const run: ImageGenerationData = data
  const hasImage = Boolean(visibleImageGenerationUrl(data))
  const { requestMediaUpload, cancelTask } = actions
  const upload =
    requestMediaUpload && takesUpload(windowId, run, state.inputConnectionCount) ? () => requestMediaUpload(windowId, 'image') : undefined
  const cancel = cancelTask && canDesktopUiExecuteGeneration(run) && (
    <NodeCancelButton
      run={run}
      beforeSubmission={canDesktopUiCancelBeforeSubmission(run)}
      onCancel={(runId) => cancelTask({ kind: 'image', windowId, runId })}
    />
  )
  return (
    <NodeCardScaffold
      type={type}
      media={
        (hasImage || getImageStatusMessage(run, t)) && (
          <ImageGenerationTaskMedia
            data={run}
            alt={toText(data.prompt) || getWorkbenchNodeTitle(type, t)}
            active={state.mediaActive}
            contain
            sourceDetail={isHuge(data) ? 'preview' : chooseImageDetail(state)}
            generationAction={cancel}
            noticeClassName="node-notice"
          />
        )
      }
      overlay={upload && hasImage && <NodeMediaUploadControl compact revealOnHover onUpload={upload} />}
      emptyLabel={t(isGuideBoard ? 'canvas.nodeCards.emptyStates.guideBoard' : 'canvas.nodeCards.emptyStates.image')}
      emptyAction={upload && <NodeMediaUploadControl onUpload={upload} />}
    />
  )
}

const ASSET_BOARDS = ['character_sheet', 'scene_ref', 'prop_ref', 'motion_board']

/** Pictures that are made for something, or from something, aren't replaced by a file. */
function takesUpload(id: string, data: ImageGenerationData, inputConnectionCount: number): boolean {
  if (isGenerationRunning(data) || isOneOf(ASSET_BOARDS, data.targetAsset?.kind) || isCanvasImageEditDerivedNode({ id, data })) return false
  return !hasCanvasMediaGenerationInput(data, inputConnectionCount)
}

/** Drawing the whole of a larger picture stops the page for seconds. */
const MAX_DRAWN_PIXELS = 64_000_000

const isHuge = ({ imageWidth, imageHeight }: JsonRecord) => Number(imageWidth) * Number(imageHeight) > MAX_DRAWN_PIXELS

/** As sharp as the node is large. */
export function chooseImageDetail({ mediaDetail, selected, expanded }: Pick<NodeModuleState, 'mediaDetail' | 'selected' | 'expanded'>) {
  if (mediaDetail === 'thumbnail') return 'thumbnail'
  return selected || expanded ? 'original' : 'preview'
}
