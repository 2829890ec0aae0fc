import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { type JsonRecord, toText } from '#schema/record-reading'
import type { Translate } from '../../foundation/texts/i18n'
import { getShownNodeType } from '../../workbench/node-types/node-definitions'
import { getWorkbenchNodeTitle } from '../../workbench/node-types/node-title'

/** What kind of node it is; of world assets, what kind of asset. */
export function getNodeTypeTitle({ type, data }: Pick<CanvasWindow, 'type' | 'data'>, t: Translate): string {
  if (type !== 'world-asset') return getWorkbenchNodeTitle(getShownNodeType({ type, data }), t)
  switch (data.entityType) {
    case 'character':
      return t('canvas.modules.worldAsset.characterTitle')
    case 'scene':
      return t('canvas.modules.worldAsset.sceneTitle')
    case 'prop':
      return t('canvas.modules.worldAsset.propTitle')
    default:
      return t('canvas.modules.worldAsset.title')
  }
}

/** What the node itself is called. */
export function getNodeDisplayName({ type, data, title }: Pick<CanvasWindow, 'type' | 'data' | 'title'>, t: Translate): string {
  const assetName = type === 'world-asset' ? getWorldAssetName(data) : ''
  return assetName || title || getNodeTypeTitle({ type, data }, t)
}

/** A node may have a name of its own for its asset. */
export const getWorldAssetName = (data: JsonRecord): string => toText(data.instanceName) || toText(data.entityName)
