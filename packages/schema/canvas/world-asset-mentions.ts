import { createTovanAssetUrl } from '../blob-hash'
import { setFields } from '../production/set-fields'
import { isOneOf, type JsonRecord, toText } from '../record-reading'
import { WORLD_ASSET_KINDS } from '../records/world'
import type { GeneratedScriptMentionRef } from '../production/generated-script'

/** How a prompt refers to a world asset that the user has chosen for it. Nothing for what isn't a character, scene or prop of a world. */
export function worldAssetMentionReference(asset: JsonRecord): GeneratedScriptMentionRef | undefined {
  const { entityType: kind } = asset
  const worldId = toText(asset.worldId)
  const entityId = toText(asset.entityId)
  if (worldId === '' || entityId === '' || !isOneOf(WORLD_ASSET_KINDS, kind)) return undefined
  const blobHash = toText(asset.previewBlobHash)
  return setFields<GeneratedScriptMentionRef>({
    id: `world-entity:${kind}:${entityId}`,
    label: toText(asset.entityName) || toText(asset.instanceName) || entityId,
    source: 'world_asset',
    kind,
    worldId,
    entityId,
    previewUrl: blobHash ? createTovanAssetUrl(blobHash) : toText(asset.previewUrl) || undefined,
  })
}

/** The prompt with an "@" mention at its end for every reference that it doesn't mention yet. */
export function appendMissingPromptMentions(prompt: string, references: readonly Pick<GeneratedScriptMentionRef, 'label'>[]): string {
  const missing = references.map(({ label }) => `@${label}`).filter((token) => !prompt.includes(token))
  if (missing.length === 0) return prompt
  return `${prompt}${/\S$/.test(prompt) ? ' ' : ''}${missing.join(' ')}`
}
