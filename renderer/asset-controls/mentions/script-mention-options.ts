import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { asNode } from '#schema/canvas/node-data'
import type { GeneratedScript, GeneratedScriptAsset } from '#schema/production/generated-script'
import { setFields } from '#schema/production/set-fields'
import type { AssetMentionOption } from '#schema/prompts/mentions/asset-mentions'
import { isOneOf } from '#schema/record-reading'
import { WORLD_ASSET_KINDS, type WorldBundle } from '#schema/records/world'
import {
  findScriptAssetForImageWindow,
  findScriptAssetForWorldAssetWindow,
  findScriptAssetForWorldEntity,
} from '#schema/canvas/asset-windows'
import type { Translate } from '../../foundation/texts/i18n'
import {
  buildWorldAssetMentionOptions,
  describe,
  mergeCanvasMentionOptions,
  nodeOption,
  pictureOf,
  withFormerNames,
} from './mention-options'

/** What the texts of a storyboard can mention: the script's assets, the world, and the pictures of the canvas. */
export function buildScriptAssetMentionOptions(input: {
  windows: readonly CanvasWindow[]
  worldBundle: WorldBundle | null | undefined
  script: GeneratedScript | undefined
  t: Translate
}): AssetMentionOption[] {
  const { windows, worldBundle, script, t } = input
  const assets = script ? [...script.characters, ...script.scenes, ...script.props] : []
  const link = (option: AssetMentionOption, asset: GeneratedScriptAsset | undefined) =>
    asset ? { ...option, scriptAssetId: asset.id } : option

  const world = (worldBundle ? buildWorldAssetMentionOptions(worldBundle, t) : []).map((option) => {
    const { kind, entityId, label: name } = option
    return entityId && isOneOf(WORLD_ASSET_KINDS, kind)
      ? link(option, findScriptAssetForWorldEntity(assets, { kind, entityId, name }))
      : option
  })
  const nodes = windows.flatMap((window, index) => {
    const [image, worldAsset] = [asNode(window, 'image-generation'), asNode(window, 'world-asset')]
    const option = (image || worldAsset) && nodeOption(window, index + 1, t)
    if (!option) return []
    return link(
      option,
      image ? findScriptAssetForImageWindow(assets, image) : worldAsset && findScriptAssetForWorldAssetWindow(assets, worldAsset),
    )
  })
  const options = [...assets.map((asset) => assetOption(asset, t)), ...world, ...nodes]
  return withFormerNames(mergeCanvasMentionOptions(options.filter(({ label }) => label.trim() !== '')), assets)
}

function assetOption(asset: GeneratedScriptAsset, t: Translate): AssetMentionOption {
  return setFields<AssetMentionOption>({
    id: `script-asset:${asset.id}`,
    label: asset.name,
    source: 'script_asset',
    sourceLabel: t('canvas.scriptDialog.mentions.sources.scriptAsset'),
    kind: asset.kind,
    scriptAssetId: asset.id,
    windowId: asset.worldAssetWindowId ?? asset.imageWindowId,
    worldId: asset.draftWorldId ?? asset.promotedWorldId,
    entityId: asset.promotedEntityId ?? asset.worldMatch?.entityId,
    previewUrl: pictureOf(asset.imageBlobHash, asset.imageUrl),
    description: describe(asset.summary || asset.visualDescription),
  })
}
