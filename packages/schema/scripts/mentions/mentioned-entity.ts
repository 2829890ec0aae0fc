import { isOneOf } from '../../record-reading'
import { WORLD_ASSET_KINDS, type WorldAssetKind } from '../../records/world'
import type { GeneratedScriptAsset, GeneratedScriptMentionRef } from '../../production/generated-script'

/** The script's asset that a mention names. */
export function findMentionedAsset(
  { scriptAssetId, source, id }: GeneratedScriptMentionRef,
  assetsById: ReadonlyMap<string, GeneratedScriptAsset>,
): GeneratedScriptAsset | undefined {
  return assetsById.get(scriptAssetId || (source === 'script_asset' ? id : ''))
}

/** The world's entity behind a mention or an asset. What a mention says counts before what its script asset became. */
export function findMentionedEntity(
  mention: GeneratedScriptMentionRef | undefined,
  asset: GeneratedScriptAsset | undefined,
): { kind: WorldAssetKind; entityId: string } | undefined {
  const kind = isOneOf(WORLD_ASSET_KINDS, mention?.kind) ? mention.kind : asset?.kind
  const entityId = mention?.entityId || asset?.promotedEntityId || asset?.worldMatch?.entityId
  return kind && entityId ? { kind, entityId } : undefined
}
