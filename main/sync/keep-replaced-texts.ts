import { isEqual } from '#schema/is-equal'
import { mergeTexts } from '#schema/merge-texts'
import { isRecord, type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import { createEntityId } from '#schema/records/entity-id'
import type { CharacterRecord, SceneRecord } from '#schema/records/world'
import { withEarlierTexts } from '#schema/worlds/earlier-texts'
import { describeAsset, readAssetTexts, restoreAssetTexts, withAssetTexts } from '#schema/worlds/image-version-texts'

type Asset = CharacterRecord | SceneRecord

const KINDS = ['characters', 'scenes', 'props']

/**
 * Where both changed what an asset of a world says, only one can stay. The other texts stay beside the picture that its device
 * showed, in the asset's history, which brings both back. Where it showed none they follow those that stay.
 */
export function keepReplacedTexts(base: JsonRecord, sides: readonly JsonRecord[], united: JsonRecord): JsonRecord {
  const { bundle } = united
  if (!isRecord(bundle)) return united
  const [before, after] = [indexAssets(base), indexAssets(united)]
  const added: JsonRecord[] = []
  const texts = new Map<unknown, JsonRecord>()
  const shownNow = new Set(listShown(united).map(({ id }) => id))
  const joined = new Map<unknown, Asset>()
  for (const side of sides) {
    const assets = indexAssets(side)
    const pictured = new Set(listShown(side).map(({ entityId }) => entityId))
    for (const [id, asset] of assets) {
      const now = joined.get(id) ?? after.get(id)
      if (now && !pictured.has(id) && isReplaced(before.get(id), asset, now)) joined.set(id, joinTexts(before.get(id), asset, now))
    }
    for (const version of listShown(side)) {
      const [known, asset, now] = [before, assets, after].map((index) => index.get(version.entityId))
      if (!asset || !now || !isReplaced(known, asset, now)) continue
      const kept = {
        ...describeAsset(asset),
        generationSource: withAssetTexts(toRecord(version.generationSource), asset, { isOverwritten: true }),
      }
      if (shownNow.has(version.id)) added.push({ ...version, ...kept, id: createEntityId('asset_version'), isCurrent: false })
      else texts.set(version.id, kept)
    }
  }
  const versions = toList(bundle.assetImageVersions).map((version) => ({ ...toRecord(version), ...texts.get(toRecord(version).id) }))
  const assets = KINDS.map((kind) => [kind, (toList(bundle[kind]) as Asset[]).map((asset) => joined.get(asset.id) ?? asset)])
  return { ...united, bundle: { ...bundle, ...Object.fromEntries(assets), assetImageVersions: [...versions, ...added] } }
}

const isReplaced = (known: Asset | undefined, asset: Asset, now: Asset) => listReplaced(known, asset, now).length > 0

function listReplaced(known: Asset | undefined, asset: Asset, now: Asset): [field: string, text: unknown][] {
  const [before, after] = [known ? readAssetTexts(known) : {}, readAssetTexts(now)]
  return Object.entries(readAssetTexts(asset)).filter(
    ([field, text]) => text && !isEqual(text, before[field]) && !isEqual(text, after[field]),
  )
}

/** Two whole prompts make no third one: the other joins the history. */
function joinTexts(known: Asset | undefined, asset: Asset, now: Asset): Asset {
  const [before, texts] = [known ? readAssetTexts(known) : {}, readAssetTexts(now)]
  const replaced = listReplaced(known, asset, now)
  const isWhole = ([field]: [string, unknown]) => field === 'finalPromptOverride' && Boolean(texts[field])
  const joined = replaced
    .filter((text) => !isWhole(text))
    .map(([field, text]) => [field, mergeTexts(toText(before[field]), toText(texts[field]), toText(text))])
  const assetTexts = { ...texts, ...Object.fromEntries(joined) }
  const restored = restoreAssetTexts(now, { description: null, basePrompt: null, generationSource: { assetTexts } })
  return withEarlierTexts({ ...now, ...restored } as Asset, asset, { isReplaced: replaced.some(isWhole) })
}

const listShown = ({ bundle }: JsonRecord) =>
  toList(toRecord(bundle).assetImageVersions)
    .map(toRecord)
    .filter(({ isCurrent }) => isCurrent)

const indexAssets = ({ bundle }: JsonRecord) =>
  new Map(KINDS.flatMap((kind) => toList(toRecord(bundle)[kind]) as Asset[]).map((asset) => [asset.id as unknown, asset]))
