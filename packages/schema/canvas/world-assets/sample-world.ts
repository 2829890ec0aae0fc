import type { AssetAttachmentRecord, CharacterRecord, SceneRecord, WorldBundle } from '../../records/world'
import { type AssetCard, buildAssetGroups, flattenAssetGroups } from './asset-card'

// For tests.

const stored = { revision: 1, createdAt: '2026-01-01T00:00:00.000Z', updatedAt: '2026-01-01T00:00:00.000Z' }
const entity = { ...stored, worldId: 'world', status: 'active' }

export const sampleHash = (digit: string) => `sha256:${digit.repeat(64)}`

export function sampleCharacter(changes: Partial<CharacterRecord> = {}): CharacterRecord {
  const dna = { visualDescription: 'A young woman in a yellow raincoat' }
  return { ...entity, id: 'ann', name: 'Ann', gender: null, dna, primarySheetBlobHash: null, voiceProfile: {}, ...changes }
}

export function sampleScene(changes: Partial<SceneRecord> = {}): SceneRecord {
  return { ...entity, id: 'quay', name: 'Quay', description: 'A stone quay at dawn', metadata: {}, ...changes }
}

export function sampleAttachment(digit: string, changes: Partial<AssetAttachmentRecord> = {}): AssetAttachmentRecord {
  const image = { blobHash: sampleHash(digit), previewUrl: null, generationSource: {} }
  return { ...stored, ...image, id: `image-${digit}`, parentId: 'ann', role: 'character_sheet', label: null, ...changes }
}

export function sampleWorld(content: Partial<WorldBundle> = {}): WorldBundle {
  return {
    world: { ...stored, id: 'world', workspaceId: 'workspace', ownerId: null, name: 'Harbour', lore: {}, style: {}, status: 'active' },
    characters: [],
    characterAssets: [],
    scenes: [],
    sceneAssets: [],
    props: [],
    propAssets: [],
    sharedAssets: [],
    assetImageVersions: [],
    ...content,
  }
}

/** The first card of a world with this content. */
export function sampleCard(content: Partial<WorldBundle> = { characters: [sampleCharacter()] }): AssetCard {
  const [card] = flattenAssetGroups(buildAssetGroups(sampleWorld(content)))
  if (!card) throw new Error('The world has no asset.')
  return card
}
