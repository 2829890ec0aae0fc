import { isEqual } from '#schema/is-equal'
import { isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'
import { createEntityId } from '#schema/records/entity-id'
import type { CharacterRecord, SceneRecord } from '#schema/records/world'
import { describeAsset, readAssetTexts, withAssetTexts } from '#schema/worlds/image-version-texts'

type Asset = CharacterRecord | SceneRecord

const KINDS = ['characters', 'scenes', 'props']

/**
 * Where both changed what an asset of a world says, only one can stay. The other texts stay beside the picture that its device
 * showed, in the asset's history, which brings both back.
 */
export function keepReplacedTexts(base: JsonRecord, sides: readonly JsonRecord[], united: JsonRecord): JsonRecord {
  const { bundle } = united
  if (!isRecord(bundle)) return united
  const [before, after] = [indexAssets(base), indexAssets(united)]
  const added: JsonRecord[] = []
  const texts = new Map<unknown, JsonRecord>()
  const shownNow = new Set(listShown(united).map(({ id }) => id))
  for (const side of sides) {
    const assets = indexAssets(side)
    for (const version of listShown(side)) {
      const [known, asset, now] = [before, assets, after].map((index) => index.get(version.entityId))
      if (!asset || !now || !isReplaced(known, asset, now)) continue
      const kept = { ...describeAsset(asset), generationSource: withAssetTexts(toRecord(version.generationSource), asset) }
      if (shownNow.has(version.id)) added.push({ ...version, ...kept, id: createEntityId('asset_version'), isCurrent: false })
      else texts.set(version.id, kept)
    }
  }
  const versions = toList(bundle.assetImageVersions).map((version) => ({ ...toRecord(version), ...texts.get(toRecord(version).id) }))
  return { ...united, bundle: { ...bundle, assetImageVersions: [...versions, ...added] } }
}

function isReplaced(known: Asset | undefined, asset: Asset, now: Asset): boolean {
  const [before, after] = [known ? readAssetTexts(known) : {}, readAssetTexts(now)]
  return Object.entries(readAssetTexts(asset)).some(
    ([field, text]) => text && !isEqual(text, before[field]) && !isEqual(text, after[field]),
  )
}

const listShown = ({ bundle }: JsonRecord) =>
  toList(toRecord(bundle).assetImageVersions)
    .map(toRecord)
    .filter(({ isCurrent }) => isCurrent)

const indexAssets = ({ bundle }: JsonRecord) =>
  new Map(KINDS.flatMap((kind) => toList(toRecord(bundle)[kind]) as Asset[]).map((asset) => [asset.id as unknown, asset]))
