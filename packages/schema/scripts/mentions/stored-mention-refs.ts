import type { GeneratedScriptMentionRef } from '../../production/generated-script'
import { setFields } from '../../production/set-fields'
import type { AssetMentionReference } from '../../prompts/mentions/asset-mentions'
import { isOneOf } from '../../record-reading'

const STORED_SOURCES = ['script_asset', 'image_node', 'world_asset', 'world_style'] as const
const ASSET_KINDS = ['character', 'scene', 'prop'] as const

/** What a shot keeps of the mentions in an editor. Uploads, clips and sounds can't be a shot's references. */
export function toGeneratedScriptMentionRefs(references: readonly AssetMentionReference[]): GeneratedScriptMentionRef[] {
  return references.flatMap(({ id, label, source, kind, scriptAssetId, windowId, worldId, entityId, previewUrl }) => {
    if (!isOneOf(STORED_SOURCES, source)) return []
    const assetKind = isOneOf(ASSET_KINDS, kind) ? kind : undefined
    const storedKind = source === 'world_style' ? 'style' : source === 'image_node' ? 'image' : assetKind
    return [
      setFields<GeneratedScriptMentionRef>({ id, label, source, kind: storedKind, scriptAssetId, windowId, worldId, entityId, previewUrl }),
    ]
  })
}
