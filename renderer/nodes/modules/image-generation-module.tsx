import { isStoryboardGuideBoard } from '#schema/canvas/script-shots'
import { visibleImageGenerationUrl } from '#schema/canvas/visible-images'
import { type JsonRecord, toText } from '#schema/record-reading'
import { ImageWithFallback } from '../../foundation/media'
import { useI18n } from '../../foundation/texts/i18n'
import { getWorkbenchNodeTitle } from '../../workbench/node-types/node-title'
import { NodeMediaUploadControl } from '../cards/node-card-buttons'
import { NodeCardScaffold } from '../cards/node-card-scaffold'
import { hasCanvasMediaGenerationInput } from '../media/canvas-media-placeholder'
import type { NodeModuleProps, NodeModuleState } from '../../workbench/node-types/module-definition'

/** The picture of an image node or of a storyboard guide board. */
export function ImageGenerationModule({ windowId, data, actions, state }: NodeModuleProps) {
  const { t } = useI18n()
  const isGuideBoard = isStoryboardGuideBoard({ type: 'image-generation', data })
  const type = isGuideBoard ? 'storyboard-guide-board' : 'image-generation'
  const src = visibleImageGenerationUrl(data)
  const { requestMediaUpload } = actions
  const canUpload = !isGuideBoard && !hasCanvasMediaGenerationInput(data, state.inputConnectionCount)
  const upload = requestMediaUpload && canUpload ? () => requestMediaUpload(windowId, 'image') : undefined
  return (
    <NodeCardScaffold
      type={type}
      media={
        src && (
          <ImageWithFallback
            src={src}
            alt={toText(data.prompt) || getWorkbenchNodeTitle(type, t)}
            active={state.mediaActive}
            sourceDetail={isHuge(data) ? 'preview' : chooseImageDetail(state)}
            className="size-full object-contain"
          />
        )
      }
      overlay={upload && <NodeMediaUploadControl compact revealOnHover onUpload={upload} />}
      emptyLabel={t(isGuideBoard ? 'canvas.nodeCards.emptyStates.guideBoard' : 'canvas.nodeCards.emptyStates.image')}
      emptyAction={upload && <NodeMediaUploadControl onUpload={upload} />}
    />
  )
}

/** Drawing the whole of a larger picture stops the page for seconds. */
const MAX_DRAWN_PIXELS = 64_000_000

const isHuge = ({ imageWidth, imageHeight }: JsonRecord) => Number(imageWidth) * Number(imageHeight) > MAX_DRAWN_PIXELS

/** As sharp as the node is large. */
export function chooseImageDetail({ mediaDetail, selected, expanded }: Pick<NodeModuleState, 'mediaDetail' | 'selected' | 'expanded'>) {
  if (mediaDetail === 'thumbnail') return 'thumbnail'
  return selected || expanded ? 'original' : 'preview'
}
