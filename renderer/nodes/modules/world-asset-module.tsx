import { imageAddress, resolveVisibleWorldAssetImageSource } from '#schema/canvas/visible-images'
import { toText } from '#schema/record-reading'
import { ImageWithFallback } from '../../foundation/media'
import { useI18n } from '../../foundation/texts/i18n'
import { NodeCardScaffold } from '../cards/node-card-scaffold'
import { getWorldAssetName } from '../frame/node-frame-names'
import type { NodeModuleProps } from '../../workbench/node-types/module-definition'
import { chooseImageDetail } from './image-generation-module'

/** The picture of a character, scene or prop. */
export function WorldAssetModule({ data, state }: NodeModuleProps) {
  const { t } = useI18n()
  const src = imageAddress(resolveVisibleWorldAssetImageSource(data))
  const emptyTitle = t('canvas.nodeCards.worldAsset.emptyTitle')
  const emptyLabel = data.availability === 'unavailable' ? t('canvas.nodeCards.worldAsset.unavailable') : emptyTitle
  return (
    <NodeCardScaffold
      type="world-asset"
      media={
        src && (
          <ImageWithFallback
            src={src}
            alt={getWorldAssetName(data) || emptyTitle}
            active={state.mediaActive}
            sourceDetail={chooseImageDetail({ ...state, expanded: false })}
            className="size-full object-contain"
          />
        )
      }
      emptyLabel={data.availability === 'unavailable' || !toText(data.entityName) ? emptyLabel : undefined}
    />
  )
}
