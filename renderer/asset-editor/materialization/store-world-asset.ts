import type { MaterializationInput, MaterializationResult, MaterializedEntities } from '#schema/records/generated-world-asset'
import { keepStoredTexts } from '#interface-rules/materialization/keep-stored-texts'
import { queryClient } from '../../library/query-cache'
import { materializeStoredGeneratedWorldAsset, materializeStoredGeneratedWorldAssets } from '../../library/worlds/stored-draft-assets'
import { getStoredWorld } from '../../library/worlds/stored-worlds'
import { showWorldBundle } from '../../library/worlds/world-cache'

export async function storeWorldAsset(input: MaterializationInput): Promise<MaterializationResult> {
  const result = await materializeStoredGeneratedWorldAsset(input)
  showWorldBundle(queryClient, result.world)
  return result
}

/** Several of one world, which is saved and shown once. */
export async function storeWorldAssets(worldId: string, inputs: readonly MaterializationInput[]): Promise<MaterializedEntities> {
  const result = await materializeStoredGeneratedWorldAssets(worldId, inputs)
  showWorldBundle(queryClient, result.world)
  return result
}

/** For what a model has read out of a story, which never replaces what the world says already. */
export async function completeWorldAsset(input: MaterializationInput): Promise<MaterializationResult> {
  return storeWorldAsset(keepStoredTexts(input, await getStoredWorld(input.worldId)))
}
