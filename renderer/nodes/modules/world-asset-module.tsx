/*
 * Shows a world asset's stored picture, the state of its generation, or an empty label. The
 * picture comes from the node's data, while the run's state is read from the nested
 * imageGeneration record. Both ways of drawing share one set of picture properties, so alt text,
 * activity and detail stay the same when a run starts or ends.
 */
import { TriangleAlert } from 'lucide-react'
import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { imageAddress, resolveVisibleWorldAssetImageSource } from '#schema/canvas/visible-images'
import { toRecord, toText } from '#schema/record-reading'
import { localizeGenerationError } from '../../foundation/errors'
import { ImageWithFallback } from '../../foundation/media'
import { useI18n } from '../../foundation/texts/i18n'
import { ImageGenerationTaskMedia } from '../../generation-controls'
import { CardNoticeOverlay } from '../../library/collections/card-notice'
import type { NodeModuleProps } from '../../workbench/node-types/module-definition'
import { NodeCardScaffold } from '../cards/node-card-scaffold'
import { OutdatedPictureBadge } from '../cards/node-warning-badge'
import { getWorldAssetName } from '../frame/node-frame-names'
import { chooseImageDetail } from './image-generation-module'

/** The picture of a character, scene or prop, or how its making stands. */
export function WorldAssetModule({ data, state }: NodeModuleProps) {
  const { t } = useI18n()
  const src = imageAddress(resolveVisibleWorldAssetImageSource(data))
  const generation: ImageGenerationData = toRecord(data.imageGeneration)
  const hasFailed = generation.status === 'failed'
  const emptyTitle = t('canvas.nodeCards.worldAsset.emptyTitle')
  const emptyLabel = data.availability === 'unavailable' ? t('canvas.nodeCards.worldAsset.unavailable') : emptyTitle
  // Expansion is forced off, so the detail is chosen as for a card at rest even if the node's
  // state says otherwise.
  const picture = {
    alt: getWorldAssetName(data) || emptyTitle,
    active: state.mediaActive,
    sourceDetail: chooseImageDetail({ ...state, expanded: false }),
  } as const
  // A failed run leaves the earlier picture in place and lays a notice over it. Without an address
  // this is falsy, and the scaffold gets no media from it.
  const stored = src && (
    <>
      <ImageWithFallback {...picture} src={src} className="size-full object-contain" />
      {hasFailed && (
        <CardNoticeOverlay
          tone="danger"
          icon={<TriangleAlert size={18} />}
          summary={t('common.cardNotices.generationFailed')}
          detail={localizeGenerationError(generation.generationError, generation.generationErrorCode, t)}
          className="node-notice"
        />
      )}
    </>
  )
  // A running generation takes the place of a stored picture, but a failed one does so only when
  // there is no picture. A failure with a picture is told by the notice in the stored version, so
  // it isn't shown twice.
  const showsGeneration = isGenerationRunning(generation) || (hasFailed && !src)
  return (
    <NodeCardScaffold
      type="world-asset"
      media={showsGeneration ? <ImageGenerationTaskMedia {...picture} data={generation} contain noticeClassName="node-notice" /> : stored}
      overlay={data.outdatedPicture !== undefined && <OutdatedPictureBadge reason={data.outdatedPicture} />}
      emptyLabel={data.availability === 'unavailable' || !toText(data.entityName) ? emptyLabel : undefined}
    />
  )
}
