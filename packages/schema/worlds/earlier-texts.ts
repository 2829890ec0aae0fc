import { createEntityId } from '../records/entity-id'
import { toText } from '../record-reading'
import type { CharacterRecord, EarlierTexts, SceneRecord, WorldAssetImageVersion, WorldAssetKind } from '../records/world'
import { describeAsset, isSameText, readAssetTexts, restoreAssetTexts } from './image-version-texts'

type Asset = CharacterRecord | SceneRecord

const MOST_KEPT = 20

/**
 * The asset with what it said before it was replaced, and with what was kept of it earlier. While an agent goes on with its own texts,
 * nothing is added.
 */
export function withEarlierTexts<Kept extends Asset>(
  asset: Kept,
  before: Asset,
  {
    isReplaced = true,
    byAgent = false,
    isOverwritten = !byAgent,
  }: { isReplaced?: boolean; byAgent?: boolean; isOverwritten?: boolean } = {},
): Kept {
  const [replaced, written] = [readAssetTexts(before), readAssetTexts(asset)]
  const known = new Map([...(before.earlierTexts ?? []), ...(asset.earlierTexts ?? [])].map((texts) => [texts.id, texts]))
  const own = [...known.values()].find(({ agentTexts }) => agentTexts && isSameText(agentTexts, replaced))
  const isKnown = [...known.values()].some(({ assetTexts }) => isSameText(assetTexts, replaced))
  const hasTexts = Object.values(replaced).some(Boolean)
  if (own && byAgent) known.set(own.id, { ...own, agentTexts: written })
  else if (isReplaced && hasTexts && !isKnown && !isSameText(replaced, written)) {
    const id = createEntityId('asset_version')
    const by = { ...(byAgent && { agentTexts: written }), ...(isOverwritten && { isOverwritten }) }
    known.set(id, { id, assetTexts: replaced, ...by, createdAt: new Date().toISOString() })
  }
  return known.size > 0 ? { ...asset, earlierTexts: [...known.values()].slice(-MOST_KEPT) } : asset
}

/** Such texts among the images of the asset's history. */
export function listTextVersions(entityKind: WorldAssetKind, asset: Asset): WorldAssetImageVersion[] {
  const { worldId, id: entityId, earlierTexts = [] } = asset
  return earlierTexts.map(({ id, createdAt, ...generationSource }) => {
    const earlier = { ...asset, ...restoreAssetTexts(asset, { description: null, basePrompt: null, generationSource }) } as Asset
    const { description, basePrompt } = describeAsset(earlier)
    // An agent may write a look alone, from which no prompt has been made.
    const look = basePrompt || toText(readAssetTexts(earlier).visualDescription)
    return {
      ...{ id, worldId, entityKind, entityId, createdAt, generationSource, description, basePrompt: look === description ? '' : look },
      ...{ blobHash: '', previewUrl: null, source: 'uploaded', generationPrompt: null, isCurrent: false },
    }
  })
}

/** What is kept once these texts are in their place again: those that the asset has now can be gone back to as well. */
export function listTextsAfterReturn(asset: Asset, version: WorldAssetImageVersion): EarlierTexts[] {
  const { earlierTexts = [] } = withEarlierTexts({ ...asset, ...restoreAssetTexts(asset, version) } as Asset, asset, {
    isOverwritten: false,
  })
  return earlierTexts.filter(({ id }) => id !== version.id)
}
