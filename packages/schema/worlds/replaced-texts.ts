import { isEqual } from '../is-equal'
import { createEntityId } from '../records/entity-id'
import type { ArrivingWorldBundle, CharacterRecord, SceneRecord, WorldBundle } from '../records/world'
import { withEarlierTexts } from './earlier-texts'
import { describeAsset, readAssetTexts, withAssetTexts } from './image-version-texts'

type Asset = CharacterRecord | SceneRecord

/** The texts of an asset that another one of the same identity doesn't have. */
function listReplacedTexts(asset: CharacterRecord | SceneRecord, now: CharacterRecord | SceneRecord): [field: string, text: unknown][] {
  const after = readAssetTexts(now)
  return Object.entries(readAssetTexts(asset)).filter(([field, text]) => text && !isEqual(text, after[field]))
}

/**
 * The arriving world, in whose histories the texts that it replaces are, beside the picture that they went with, if there was one. The
 * version that an asset shows can't be chosen again: where that picture stays, they get one of their own.
 */
export function withReplacedTexts<Bundle extends ArrivingWorldBundle>(arriving: Bundle, stored: WorldBundle): Bundle {
  const assets = new Map(listAssets(arriving).map((asset) => [asset.id, asset]))
  const versions = new Map((arriving.assetImageVersions ?? []).map((version) => [version.id, version]))
  const pictureless = new Map<string, Asset>()
  let isChanged = false
  for (const asset of listAssets(stored)) {
    const now = assets.get(asset.id)
    const shown = stored.assetImageVersions.find(({ entityId, isCurrent }) => isCurrent && entityId === asset.id)
    if (!now) continue
    const isReplaced = listReplacedTexts(asset, now).length > 0
    if (asset.earlierTexts || (isReplaced && !shown)) pictureless.set(asset.id, withEarlierTexts(now, asset, { isReplaced: !shown }))
    if (!isReplaced || !shown) continue
    const describe = (texts: Asset, isOverwritten = false) => ({
      ...shown,
      ...describeAsset(texts),
      generationSource: withAssetTexts(shown.generationSource, texts, { isOverwritten }),
    })
    const isStillShown = versions.get(shown.id)?.isCurrent === true
    if (isStillShown) versions.set(shown.id, describe(now))
    const id = isStillShown ? createEntityId('asset_version') : shown.id
    versions.set(id, { ...describe(asset, true), id, isCurrent: false })
    isChanged = true
  }
  const settled = isChanged ? { ...arriving, assetImageVersions: withoutRepeats([...versions.values()]) } : arriving
  if (pictureless.size === 0) return settled
  const settle = <Kept extends Asset>(list: readonly Kept[]) =>
    list.map((asset) => (pictureless.get(asset.id) as Kept | undefined) ?? asset)
  return {
    ...settled,
    characters: settle(arriving.characters as CharacterRecord[]),
    scenes: settle(arriving.scenes),
    props: settle(arriving.props),
  }
}

const listAssets = ({ characters, scenes, props }: ArrivingWorldBundle) => [...characters, ...scenes, ...props] as Asset[]

/** The database holds each picture with the same texts once. */
function withoutRepeats<Version extends NonNullable<ArrivingWorldBundle['assetImageVersions']>[number]>(versions: readonly Version[]) {
  const kept = new Map<string, Version>()
  for (const version of versions.toSorted((one, other) => Number(other.isCurrent) - Number(one.isCurrent))) {
    const { entityId, blobHash, source, generationPrompt, generationSource } = version
    const key = JSON.stringify([entityId, blobHash, source, generationPrompt ?? null, generationSource ?? {}])
    if (!kept.has(key)) kept.set(key, version)
  }
  return [...kept.values()]
}
