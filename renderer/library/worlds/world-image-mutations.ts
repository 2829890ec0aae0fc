/*
 * Puts pictures and voice recordings into a world and then brings the cached bundle up to date. A
 * generated image takes one of two ways: a style reference is attached to the world itself, while
 * a sheet or reference image goes to a character, scene or prop that must already exist. An
 * imported picture can also be attached to an asset as its generation reference. Voices come from
 * a file that the user picks and are compared with those of the world before one is added.
 * Attaching a generated image waits for the fresh bundle; the other two mutations just mark it
 * stale.
 */
import { useMutation } from '@tanstack/react-query'
import type { NewAttachment, NewWorldSharedAsset } from '#bridge/local-store/worlds'
import { createUniqueNumberedEntityName } from '#schema/copy-names'
import { CUSTOM_VOICE_ASSET_KIND, voiceNameFromFileName } from '#schema/production/voices/uploaded-voices'
import type { StoredAsset } from '#schema/records/stored-asset'
import type {
  AssetAttachmentRecord,
  CharacterRecord,
  SceneRecord,
  WorldAssetKind,
  WorldBundle,
  WorldSharedAssetRecord,
} from '#schema/records/world'
import { importStoredAssetFile } from '../asset-files/stored-asset-files'
import { materializeStoredGeneratedWorldAsset } from './stored-draft-assets'
import {
  attachStoredCharacterAsset,
  attachStoredPropAsset,
  attachStoredSceneAsset,
  attachStoredWorldSharedAsset,
  getStoredWorld,
} from './stored-worlds'
import { readGenerationPrompt, readWorldAssetBasePrompt, readWorldAssetDescription } from './world-asset-generation'
import { invalidateWorld, refreshCanonicalWorld } from './world-cache'

/** A generated image and what it becomes in the world. */
export interface WorldImageInput extends Omit<NewWorldSharedAsset, 'kind' | 'previewUrl' | 'durationSeconds'> {
  kind: 'character_sheet' | 'scene_ref' | 'prop_ref' | 'style_ref'
  /** The character, scene or prop that gets it. */
  entityId?: string
}

export interface AttachedWorldImage {
  kind: WorldImageInput['kind']
  asset: AssetAttachmentRecord | WorldSharedAssetRecord
}

const audioImportInput = { kind: 'audio', extensions: ['mp3', 'wav', 'm4a', 'aac', 'flac', 'ogg'] }

/**
 * Says for each kind of image which entity gets it, how errors call that entity, and under which
 * keys the bundle lists the entities and their attachments. `style_ref` has no entry because it
 * belongs to no entity. With `scene_ref`, the entity is looked up in `scenes` and the new
 * attachment in `sceneAssets`.
 */
const ENTITIES = {
  character_sheet: { kind: 'character', title: 'Character', list: 'characters', attachments: 'characterAssets' },
  scene_ref: { kind: 'scene', title: 'Scene', list: 'scenes', attachments: 'sceneAssets' },
  prop_ref: { kind: 'prop', title: 'Prop', list: 'props', attachments: 'propAssets' },
} as const

const ATTACH = { character: attachStoredCharacterAsset, scene: attachStoredSceneAsset, prop: attachStoredPropAsset }

export function useAttachGeneratedImageToWorldMutation(worldId: string | null | undefined) {
  return useMutation({
    mutationFn: async (image: WorldImageInput): Promise<AttachedWorldImage> => {
      // The hook may be called before a world is chosen; the missing id becomes an error when an
      // image is actually attached.
      if (!worldId) throw new Error('World id is required.')
      const { kind } = image
      // Ruling out `style_ref` here narrows `kind` to the keys of `ENTITIES`, which
      // `attachAssetImage` requires.
      return { kind, asset: await (kind === 'style_ref' ? attachStyleImage(worldId, image) : attachAssetImage(worldId, kind, image)) }
    },
    // Awaited, so that the caller finds the new image in the cache.
    onSuccess: (_image, _input, _result, { client }) => (worldId ? refreshCanonicalWorld(client, worldId) : undefined),
  })
}

/** Gives an asset the picture that its own images are to be generated from. */
export function useBindWorldAssetGenerationReferenceMutation(worldId: string) {
  return useMutation({
    mutationFn: ({ kind, entityId, asset }: { kind: WorldAssetKind; entityId: string; asset: StoredAsset }) => {
      const { blobHash, previewUrl, fileName, mimeType, sizeBytes } = asset
      const attachment: NewAttachment & { role: string } = {
        blobHash,
        previewUrl,
        role: 'generation_reference',
        label: fileName,
        kind: asset.kind,
        mimeType,
        sizeBytes,
        generationSource: { source: 'local_import', fileName, previewUrl },
      }
      // The store function is picked by kind and takes the entity's id without the world's.
      // `worldId` serves just the cache update below.
      return ATTACH[kind](entityId, attachment)
    },
    // Not awaited, unlike the refresh after a generated image: the mutation can finish while the
    // bundle is still being read.
    onSuccess: (_attachment, _input, _result, { client }) => invalidateWorld(client, worldId),
  })
}

/** Lets the user choose a recording. The data is null when there is none. */
export function useUploadCustomVoiceMutation(worldId: string) {
  return useMutation({
    mutationFn: () => uploadCustomVoice(worldId),
    onSuccess: (_voice, _input, _result, { client }) => invalidateWorld(client, worldId),
  })
}

/**
 * Reads the entity from the store, not from the cache, because its present name, description and
 * prompt are handed on with the image.
 */
async function attachAssetImage(worldId: string, target: keyof typeof ENTITIES, image: WorldImageInput): Promise<AssetAttachmentRecord> {
  const { kind, title, list, attachments } = ENTITIES[target]
  const { entityId, blobHash, label, mimeType, sizeBytes, width, height } = image
  // Turns null into undefined, the one empty value that the calls below are given.
  const generationSource = image.generationSource ?? undefined
  if (!entityId) throw new Error(`${title} id is required.`)
  // A world that can't be found yields no list, so it ends in the same "was not found" error as a
  // missing entity.
  const entity = findById<CharacterRecord | SceneRecord>((await getStoredWorld(worldId))?.[list], entityId)
  if (!entity) throw new Error(`${title} ${entityId} was not found.`)
  // Records with the image what it was made from. The base prompt is read from `dna` where the
  // entity has that field and from `metadata` otherwise; the generation prompt comes from the
  // image's own source.
  const { assetId, world } = await materializeStoredGeneratedWorldAsset({
    worldId,
    kind,
    entityId,
    reuseByName: false,
    name: entity.name,
    blobHash,
    label,
    mimeType,
    sizeBytes,
    width,
    height,
    generationSource,
    imageVersion: {
      source: 'generated',
      description: readWorldAssetDescription(kind, entity),
      basePrompt: readWorldAssetBasePrompt('dna' in entity ? entity.dna : entity.metadata),
      generationPrompt: readGenerationPrompt(generationSource),
    },
  })
  // The result carries the updated world, so the new attachment can be found by its id without a
  // second read.
  const attachment = findById(world[attachments], assetId)
  if (!attachment) throw new Error(`${title} image attachment was not created.`)
  return attachment
}

function attachStyleImage(worldId: string, image: WorldImageInput): Promise<WorldSharedAssetRecord> {
  // The defaults replace undefined with null, so these fields are present in the stored input even
  // when the caller left them out.
  const { blobHash, generationSource, label = null, mimeType = null, sizeBytes = null, width = null, height = null } = image
  const { styleProfileId = null } = image
  const facts = { blobHash, label, mimeType, sizeBytes, width, height, generationSource }
  return attachStoredWorldSharedAsset(worldId, { ...facts, kind: 'style_ref', styleProfileId })
}

async function uploadCustomVoice(worldId: string): Promise<WorldSharedAssetRecord | null> {
  const file = await importStoredAssetFile(audioImportInput)
  if (!file) return null
  // Read after the file dialog has closed, so that the comparison below uses the voices of that
  // moment and not of when the dialog opened.
  const world = await getStoredWorld(worldId)
  if (!world) throw new Error(`World ${worldId} was not found.`)
  const { blobHash, fileName, mimeType, sizeBytes } = file
  const voices = listCustomVoices(world)
  // The same content counts as the same voice, whatever its file is called. The existing record
  // comes back with its old label and nothing is added.
  const known = voices.find((voice) => voice.blobHash === blobHash)
  if (known) return known
  // A voice without a label still takes part, with an empty name, since the naming function needs
  // a string. With "Voice" present, another recording from Voice.mp3 becomes "Voice-1".
  const names = voices.map(({ id, label }) => ({ id, name: label ?? '' }))
  return attachStoredWorldSharedAsset(worldId, {
    blobHash,
    kind: CUSTOM_VOICE_ASSET_KIND,
    label: createUniqueNumberedEntityName(voiceNameFromFileName(fileName), names),
    mimeType,
    sizeBytes,
    generationSource: { source: 'custom_voice_upload', fileName, ...(mimeType && { mimeType }) },
  })
}

function listCustomVoices({ sharedAssets }: WorldBundle): WorldSharedAssetRecord[] {
  return sharedAssets.filter(({ kind }) => kind === CUSTOM_VOICE_ASSET_KIND)
}

function findById<Item extends { id: string }>(items: readonly Item[] | undefined, id: string | null): Item | undefined {
  return items?.find((item) => item.id === id)
}
