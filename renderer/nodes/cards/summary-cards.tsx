/*
 * Draws light cards for video, image, World asset and text nodes from the node's data record. Each
 * card looks for something to show, such as a poster, a picture address or the start of a text,
 * and falls back to the icon of the node if there is none. The media cards pass `active` and
 * `visible` on to the thumbnail, which loads accordingly. They keep no state of their own here:
 * uploads and noted data leave through the callbacks of the caller.
 */
import { imageAddress, resolveVisibleWorldAssetImageSource, visibleImageGenerationUrl } from '#schema/canvas/visible-images'
import type { JsonRecord } from '#schema/record-reading'
import { MediaNote, MediaThumbnail, useAbsence } from '../../foundation/media'
import type { IconComponent } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { readNodeText } from '../../workbench/node-actions/change-node-text'
import { getWorldAssetName } from '../frame/node-frame-names'
import { getVideoUrl } from '../media/node-media'
import { useVideoPosterAsset } from '../media/use-video-poster-asset'
import { VideoGenerationFailureNotice } from '../media/video-generation-failure-notice'
import { CanvasNodeCard, CanvasNodeCenterIcon } from './canvas-node-card'
import '../text/text-node.css'
import { NodeMediaUploadControl } from './node-card-buttons'
import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import { OutdatedPictureBadge } from './node-warning-badge'

// Light cards for a canvas that is seen from far away.

interface SummaryCardProps {
  data: JsonRecord
  icon: IconComponent
}

interface PictureSummaryCardProps extends SummaryCardProps {
  /** Media may load. */
  active: boolean
  /** On the screen: they load at once. */
  visible: boolean
}

interface MediaSummaryCardProps extends PictureSummaryCardProps {
  onUpload: () => void
}

export function VideoGenerationSummaryCard({
  data,
  icon,
  noteData,
  active,
  visible,
  onUpload,
}: MediaSummaryCardProps & { noteData: (patch: JsonRecord) => void }) {
  const { t } = useI18n()
  // The hook gets `noteData` as well, the way by which a patch can reach the node's data from
  // here.
  const poster = useVideoPosterAsset(data, noteData, active)
  const src = getVideoUrl(data)
  const hasResult = src !== undefined
  const absence = useAbsence(src)
  // A failure without any video fills the card. If an earlier video exists, the card below stays
  // and the notice is added to it with `hasPreviousResult`.
  if (!hasResult && data.status === 'failed') {
    return (
      <CanvasNodeCard>
        <VideoGenerationFailureNotice data={data} />
      </CanvasNodeCard>
    )
  }
  // The order matters: a poster wins, then the reason why the video is absent, then the icon.
  // Uploading is offered on a card that has a result and no generation running, so an empty card
  // shows no upload control here.
  return (
    <CanvasNodeCard className="items-center justify-center">
      {poster ? (
        <MediaThumbnail
          kind="video"
          poster={poster}
          alt={t('canvas.nodeCards.videoControls.play')}
          active={active}
          viewportManaged={visible}
          className="size-full"
        />
      ) : absence ? (
        <MediaNote reason={absence} />
      ) : (
        <CanvasNodeCenterIcon icon={icon} />
      )}
      {hasResult && !isGenerationRunning(data) && <NodeMediaUploadControl compact revealOnHover onUpload={onUpload} />}
      {hasResult && <VideoGenerationFailureNotice data={data} hasPreviousResult />}
    </CanvasNodeCard>
  )
}

export function ImageGenerationSummaryCard({ data, icon, active, visible, onUpload }: MediaSummaryCardProps) {
  // One address decides both things: without it there is the icon and no upload control, whatever
  // the status says.
  const src = visibleImageGenerationUrl(data)
  return (
    <CanvasNodeCard className="items-center justify-center">
      {src ? (
        <MediaThumbnail kind="image" src={src} alt="" active={active} viewportManaged={visible} className="size-full" />
      ) : (
        <CanvasNodeCenterIcon icon={icon} />
      )}
      {src && !isGenerationRunning(data) && <NodeMediaUploadControl compact revealOnHover onUpload={onUpload} />}
    </CanvasNodeCard>
  )
}

export function WorldAssetSummaryCard({ data, icon, active, visible }: PictureSummaryCardProps) {
  const { t } = useI18n()
  const src = imageAddress(resolveVisibleWorldAssetImageSource(data))
  // An empty name falls back to the general title as well, because of `||`. The badge is tried for
  // any defined `outdatedPicture`, but draws nothing for a reason it does not know.
  return (
    <CanvasNodeCard className="items-center justify-center">
      {src ? (
        <MediaThumbnail
          kind="image"
          src={src}
          alt={getWorldAssetName(data) || t('canvas.nodeCards.worldAsset.emptyTitle')}
          active={active}
          viewportManaged={visible}
          className="size-full"
          imageClassName="object-contain"
        />
      ) : (
        <CanvasNodeCenterIcon icon={icon} />
      )}
      {data.outdatedPicture !== undefined && <OutdatedPictureBadge reason={data.outdatedPicture} />}
    </CanvasNodeCard>
  )
}

/** As much as the six lines of the card can hold. */
const SUMMARY_LENGTH = 400

export function TextEditorSummaryCard({ data, icon }: SummaryCardProps) {
  // Leading blanks go before the cut, so that they use up none of the 400 characters: ten line
  // breaks followed by 500 letters give the first 400 letters. The second trim removes blanks that
  // the cut left at the end. A text of blanks alone becomes empty and shows the icon.
  const text = readNodeText(data).trimStart().slice(0, SUMMARY_LENGTH).trimEnd()
  return (
    <CanvasNodeCard className="items-center justify-center">
      {text ? <p className="node-text-summary">{text}</p> : <CanvasNodeCenterIcon icon={icon} />}
    </CanvasNodeCard>
  )
}
