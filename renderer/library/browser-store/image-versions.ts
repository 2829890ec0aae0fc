import { createId } from '#schema/canvas/create-id'
import type { WorldAssetImageVersion, WorldAssetKind, WorldBundle } from '#schema/records/world'
import { canonicalImageRole } from '#schema/records/canonical-image-role'
import { describeAsset, restoreAssetTexts, withAssetTexts, withoutAssetTexts } from '#schema/worlds/image-version-texts'
import type { ContentStore } from '../local-store'
import { attachImage } from './attachments'
import { now } from './timestamps'
import { changeWorld, findAsset, visibleBrowserBundle, type WorldAsset } from './world-state'

type ImageFacts = Omit<WorldAssetImageVersion, 'id' | 'worldId' | 'entityKind' | 'entityId' | 'createdAt'>

export const imageVersions = {
  async activateWorldAssetImageVersion({ worldId, entityKind, entityId, versionId }) {
    return changeWorld(worldId, (bundle) => {
      const version = bundle.assetImageVersions.find(
        (candidate) => candidate.id === versionId && candidate.entityKind === entityKind && candidate.entityId === entityId,
      )
      const asset = findAsset(bundle, entityKind, entityId)
      if (!version || !asset) throw new Error(`World asset image version ${versionId} was not found.`)
      keepTexts(bundle, asset)
      restoreTexts(asset, version)
      const { blobHash } = version
      const generationSource = withoutAssetTexts(version.generationSource)
      asset.updatedAt = attachImage(bundle, entityKind, asset, {
        blobHash,
        generationSource,
        role: canonicalImageRole(entityKind),
      }).updatedAt
      version.isCurrent = true
      return { version, world: visibleBrowserBundle(bundle) }
    })
  },
} satisfies Partial<ContentStore>

/** The image that was attached last is the current one. The same image made in the same way is recorded once. */
export function recordImageVersion(
  bundle: WorldBundle,
  entityKind: WorldAssetKind,
  asset: WorldAsset,
  facts: ImageFacts,
): WorldAssetImageVersion {
  const { id: entityId, name: entityName } = asset
  const { id: worldId } = bundle.world
  const isSame = (version: WorldAssetImageVersion) =>
    version.entityKind === entityKind &&
    version.entityId === entityId &&
    (['blobHash', 'source', 'description', 'basePrompt', 'generationPrompt'] as const).every((key) => version[key] === facts[key])
  const version = bundle.assetImageVersions.find(isSame) ?? {
    ...{ id: createId('asset_version'), worldId, entityKind, entityId, ...facts, createdAt: now() },
    generationSource: { ...facts.generationSource, worldId, entityId, entityType: entityKind, entityName },
  }
  version.generationSource = withAssetTexts(version.generationSource, asset)
  version.isCurrent ||= facts.isCurrent
  bundle.assetImageVersions = [...bundle.assetImageVersions.filter((other) => other !== version), version]
  return version
}

/** Before others take their place, the texts of an asset join the version of the image that it shows. */
function keepTexts(bundle: WorldBundle, asset: WorldAsset): void {
  const shown = bundle.assetImageVersions.find(({ entityId, isCurrent }) => entityId === asset.id && isCurrent)
  if (shown) Object.assign(shown, describeAsset(asset), { generationSource: withAssetTexts(shown.generationSource, asset) })
}

function restoreTexts(asset: WorldAsset, version: WorldAssetImageVersion): void {
  // Past the choice of a voice: another picture is no reason for a character to sound different.
  Object.assign(asset, restoreAssetTexts(asset, version), !('dna' in asset) && { revision: asset.revision + 1, updatedAt: now() })
}
