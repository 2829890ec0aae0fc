import { readString } from '../record-reading'
import type { AssetAttachmentRecord, CharacterRecord, SceneRecord, WorldAssetImageVersion, WorldAssetKind } from '../records/world'
import { describeAsset, withAssetTexts } from './image-version-texts'

/**
 * What the history of an asset says of a main picture that was never recorded, such as one from the workspace folder, once another is in its
 * place. `asset` is as it was beside that picture.
 */
export function recordReplacedImage(
  entityKind: WorldAssetKind,
  asset: CharacterRecord | SceneRecord,
  { blobHash, generationSource, createdAt }: Pick<AssetAttachmentRecord, 'blobHash' | 'generationSource' | 'createdAt'>,
): Omit<WorldAssetImageVersion, 'id' | 'previewUrl'> {
  const isUploaded = generationSource.source === 'local_import'
  return {
    worldId: asset.worldId,
    entityKind,
    entityId: asset.id,
    blobHash,
    source: isUploaded ? 'uploaded' : 'generated',
    ...describeAsset(asset),
    generationPrompt: isUploaded ? null : (readString(generationSource, 'prompt', 'providerPrompt', 'originalPrompt') ?? null),
    generationSource: withAssetTexts(generationSource, asset),
    isCurrent: false,
    createdAt,
  }
}
