import { isBlobHash } from '../blob-hash'
import { voiceSampleBlobHashes } from '../production/voices/voice-profile'
import { collectWorldStyleReferenceBlobHashes } from '../production/styles/world-style'
import { WORLD_ASSET_KINDS, type ArrivingWorldBundle, type WorldAssetImageVersion } from '../records/world'

/** Every blob that a world shows or plays, in first-seen order. */
export function collectBundleBlobHashes(bundle: ArrivingWorldBundle): string[] {
  const attachments = [...bundle.characterAssets, ...bundle.sceneAssets, ...bundle.propAssets, ...bundle.sharedAssets]
  return [
    ...new Set([
      ...bundle.characters.flatMap((character) => [
        ...(character.primarySheetBlobHash ? [character.primarySheetBlobHash] : []),
        ...voiceSampleBlobHashes(character.voiceProfile),
      ]),
      ...attachments.map((attachment) => attachment.blobHash),
      ...(bundle.assetImageVersions ?? []).map((version) => version.blobHash),
      ...(bundle.revisionSnapshots ?? []).map((snapshot) => snapshot.blobHash),
      ...collectWorldStyleReferenceBlobHashes(bundle.world.style).filter(isBlobHash),
    ]),
  ]
}

/** Refuses rows that would land in another world or hang on an entity that the bundle doesn't hold. */
export function validateBundleMembership(bundle: ArrivingWorldBundle): void {
  const ownRows = { character: bundle.characters, scene: bundle.scenes, prop: bundle.props, 'shared asset': bundle.sharedAssets }
  for (const [kind, rows] of Object.entries(ownRows)) {
    const stranger = rows.find((row) => row.worldId !== bundle.world.id)
    if (stranger) throw new Error(`World ${kind} ${stranger.id} belongs to another World.`)
  }
  const attachments = { character: bundle.characterAssets, scene: bundle.sceneAssets, prop: bundle.propAssets }
  const ids = entityIds(bundle)
  for (const kind of WORLD_ASSET_KINDS) {
    const stray = attachments[kind].find((attachment) => !ids[kind].has(attachment.parentId))
    if (stray) throw new Error(`World ${kind} attachment ${stray.id} references a missing ${kind}.`)
  }
}

export function validateAssetImageVersions(bundle: ArrivingWorldBundle): void {
  const ids: Partial<Record<string, Set<string>>> = entityIds(bundle)
  for (const version of bundle.assetImageVersions ?? []) {
    if (version.worldId !== bundle.world.id) throw new Error(`World asset image version ${version.id} belongs to another World.`)
    if (!ids[version.entityKind]?.has(version.entityId)) {
      throw new Error(`World asset image version ${version.id} references a missing ${version.entityKind}.`)
    }
  }
}

/** At most one version per entity stays current: the latest of those marked so, whatever a bundle says. */
export function latestCurrentImageVersionIds(
  versions: readonly Pick<WorldAssetImageVersion, 'id' | 'entityKind' | 'entityId' | 'isCurrent' | 'createdAt'>[],
): Set<string> {
  const latest = new Map<string, (typeof versions)[number]>()
  for (const version of versions.filter((candidate) => candidate.isCurrent)) {
    const entity = `${version.entityKind}:${version.entityId}`
    const other = latest.get(entity)
    const isLater = !other || version.createdAt > other.createdAt || (version.createdAt === other.createdAt && version.id > other.id)
    if (isLater) latest.set(entity, version)
  }
  return new Set([...latest.values()].map((version) => version.id))
}

function entityIds(bundle: ArrivingWorldBundle) {
  return {
    character: new Set(bundle.characters.map((character) => character.id)),
    scene: new Set(bundle.scenes.map((scene) => scene.id)),
    prop: new Set(bundle.props.map((prop) => prop.id)),
  }
}
