import { resolveWorldAssetCanonicalData } from '#schema/canvas/world-assets/canonical-data'
import { parseWorldStyle } from '#schema/production/styles/world-style'
import { voiceNameInAllLanguages } from '#schema/production/voices/voice-presentation'
import type { CharacterRecord, SceneRecord, WorldAssetKind, WorldBundle } from '#schema/records/world'
import { editedTexts } from './tools/asset-changes'

/** An asset by its look, whatever field it is kept in: another `visualDescription` takes the place of all of them. */
export function tellAsset(asset: CharacterRecord | SceneRecord) {
  const { name, description, visualDescription, imagePrompt } = editedTexts(asset)
  const look = imagePrompt || visualDescription
  return {
    id: asset.id,
    name,
    description: description && description !== look ? description : undefined,
    visualDescription: look || undefined,
    voice: 'dna' in asset ? voiceNameInAllLanguages(asset.voiceProfile) || undefined : undefined,
  }
}

/** What an agent works with, each asset with its present picture. */
export function tellWorld(bundle: WorldBundle) {
  const { world, characters, scenes, props, sharedAssets } = bundle
  const { id, name, status, revision, lore, style } = world
  const tell = (entityType: WorldAssetKind) => (asset: CharacterRecord | SceneRecord) => ({
    ...tellAsset(asset),
    gender: 'dna' in asset ? (asset.gender ?? undefined) : undefined,
    picture: resolveWorldAssetCanonicalData({ entityType, entityId: asset.id }, bundle)?.previewBlobHash,
  })
  return {
    world: { id, name, status, revision, lore, style: parseWorldStyle(style) },
    characters: characters.map(tell('character')),
    scenes: scenes.map(tell('scene')),
    props: props.map(tell('prop')),
    sharedAssets: sharedAssets.map(({ kind, label, blobHash }) => ({ kind, label, blobHash })),
  }
}
