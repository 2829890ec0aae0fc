import { findDuplicateName } from '#schema/entity-names'
import type { GeneratedScript, GeneratedScriptAsset } from '#schema/production/generated-script'
import { extractDialogueSpeakerLabels } from '#schema/production/voices/dialogue'
import { normalizeMentionText } from '#schema/prompts/mentions/asset-name-search'
import type { JsonRecord } from '#schema/record-reading'
import type { MaterializationInput, MaterializationResult } from '#schema/records/generated-world-asset'
import type { WorldBundle } from '#schema/records/world'
import { listAssetNames } from '#schema/scripts/mentions/mention-candidates'
import { describeScriptAsset } from '../materialization/script-asset'
import { getAllScriptAssets, patchScriptAssets } from '../script-state/script-assets'
import { listWorldEntities } from '#schema/canvas/world-assets/canonical-data'
import { mirrorWorldEntity, resolveScriptAssetCanonicalSnapshot } from '#schema/canvas/world-assets/canonical-snapshot'

export interface IdentityPreparation {
  script: GeneratedScript
  worldBundle: WorldBundle
  materializeGeneratedWorldAsset: (input: MaterializationInput) => Promise<MaterializationResult>
  generationSource: (asset: GeneratedScriptAsset) => JsonRecord
}

/**
 * Gives every asset an entity of the world: the linked one, one of its kind and name, or a new one. One after the other, so
 * that each sees what the one before has made. Entities made before a failure stay, and are found by the next attempt.
 */
export async function prepareScriptAssetIdentitiesInWorld({ script, worldBundle, ...store }: IdentityPreparation) {
  let bundle = worldBundle
  const prepared = new Map<string, GeneratedScriptAsset>()
  for (const asset of listSpeakersFirst(script)) {
    const namesake = findNamesake(asset, bundle)
    let entityId = findAssetEntityId(asset, bundle)
    if (!entityId) {
      const input = createEntityRequest(asset, bundle.world.id, store.generationSource(asset))
      ;({ world: bundle, entityId } = await store.materializeGeneratedWorldAsset(input))
    }
    const reason = namesake ? 'Reused the matching canonical asset from the current World.' : undefined
    prepared.set(asset.id, linkPreparedAsset(asset, bundle, entityId, reason))
  }
  return { script: patchScriptAssets(script, (asset) => prepared.get(asset.id) ?? asset), worldBundle: bundle }
}

/** Each takes a voice that nobody has yet. A goat that only bleats leaves the fitting one to the grandmother. */
export function listSpeakersFirst(script: GeneratedScript): GeneratedScriptAsset[] {
  const labels = script.shots.flatMap(({ dialogueOrNarration }) => extractDialogueSpeakerLabels(dialogueOrNarration))
  const speakers = new Set(labels.map(normalizeMentionText))
  const speaks = (asset: GeneratedScriptAsset) =>
    asset.kind === 'character' && listAssetNames(asset).some((name) => speakers.has(normalizeMentionText(name)))
  const assets = getAllScriptAssets(script)
  return [...assets.filter(speaks), ...assets.filter((asset) => !speaks(asset))]
}

const findNamesake = (asset: GeneratedScriptAsset, bundle: WorldBundle) =>
  findDuplicateName(listWorldEntities(bundle, asset.kind), asset.name)

/** The linked entity, or one of the asset's kind and name. */
export const findAssetEntityId = (asset: GeneratedScriptAsset, bundle: WorldBundle): string | undefined =>
  resolveScriptAssetCanonicalSnapshot(asset, bundle)?.entityId ?? findNamesake(asset, bundle)?.id

/** Names are unique across kinds, so a prop that is called like a character gets a number. */
export function createEntityRequest(asset: GeneratedScriptAsset, worldId: string, generationSource: JsonRecord): MaterializationInput {
  return { ...describeScriptAsset(asset), worldId, reuseByName: false, generationSource }
}

/** The asset's node stays its own while it shows the same entity, or one that was deleted: the new one takes its place. */
export function linkPreparedAsset(
  asset: GeneratedScriptAsset,
  bundle: WorldBundle,
  entityId: string,
  reason = 'Prepared as a formal asset in the current World.',
): GeneratedScriptAsset {
  const shown = resolveScriptAssetCanonicalSnapshot(asset, bundle)
  const keepsNode = asset.promotedWorldId === bundle.world.id && (!shown || shown.entityId === entityId)
  const { worldAssetWindowId: _node, ...withoutNode } = asset
  return mirrorWorldEntity(keepsNode ? asset : withoutNode, bundle, { entityId, confidence: 1, reason }) ?? asset
}
