import { createId } from '#schema/canvas/create-id'
import type { WorldAssetImageVersion, WorldAssetKind, WorldBundle } from '#schema/records/world'
import { canonicalImageRole } from '#schema/records/canonical-image-role'
import { restoreCharacterTexts, restoreSceneOrPropTexts } from '#schema/worlds/image-version-texts'
import type { ContentStore } from '../local-store'
import { attachImage } from './attachments'
import { now } from './timestamps'
import { changeWorld, findAsset, visibleBrowserBundle, type WorldAsset } from './world-state'

type ImageFacts = Omit<WorldAssetImageVersion, 'id' | 'worldId' | 'entityKind' | 'entityId' | 'isCurrent' | 'createdAt'>

export const imageVersions = {
  async activateWorldAssetImageVersion({ worldId, entityKind, entityId, versionId }) {
    return changeWorld(worldId, (bundle) => {
      const version = bundle.assetImageVersions.find(
        (candidate) => candidate.id === versionId && candidate.entityKind === entityKind && candidate.entityId === entityId,
      )
      const asset = findAsset(bundle, entityKind, entityId)
      if (!version || !asset) throw new Error(`World asset image version ${versionId} was not found.`)
      restoreTexts(asset, version)
      const { blobHash, generationSource } = version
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

/** The image that was attached last becomes the current one. The same image made in the same way is recorded once. */
export function recordImageVersion(
  bundle: WorldBundle,
  entityKind: WorldAssetKind,
  { id: entityId, name: entityName }: WorldAsset,
  facts: ImageFacts,
): WorldAssetImageVersion {
  const { id: worldId } = bundle.world
  const isSame = (version: WorldAssetImageVersion) =>
    version.entityKind === entityKind &&
    version.entityId === entityId &&
    (['blobHash', 'source', 'description', 'basePrompt', 'generationPrompt'] as const).every((key) => version[key] === facts[key])
  const version = bundle.assetImageVersions.find(isSame) ?? {
    ...{ id: createId('asset_version'), worldId, entityKind, entityId, ...facts, isCurrent: true, createdAt: now() },
    generationSource: { ...facts.generationSource, worldId, entityId, entityType: entityKind, entityName },
  }
  version.isCurrent = true
  bundle.assetImageVersions = [...bundle.assetImageVersions.filter((other) => other !== version), version]
  return version
}

function restoreTexts(asset: WorldAsset, version: WorldAssetImageVersion): void {
  // Past the choice of a voice: another picture is no reason for a character to sound different.
  if ('dna' in asset) asset.dna = restoreCharacterTexts(asset.dna, version)
  else Object.assign(asset, restoreSceneOrPropTexts(asset, version), { revision: asset.revision + 1, updatedAt: now() })
}
