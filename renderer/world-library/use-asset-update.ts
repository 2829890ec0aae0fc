/*
 * Sends a change of an asset to the mutation for its kind. The three kinds name their id and their
 * prompts differently, and callers are spared that difference.
 */
import type { JsonRecord } from '#schema/record-reading'
import type { AssetCard } from '#interface-rules/world-assets/index'
import { useUpdateCharacterMutation, useUpdatePropMutation, useUpdateSceneMutation } from '../library/worlds/world-asset-mutations'

interface AssetChange {
  name?: string
  /** A character's dna, or the metadata of a scene or prop. */
  prompts?: JsonRecord
}

/** Changes an asset of whatever kind. */
export function useAssetUpdate(worldId: string): (asset: Pick<AssetCard, 'kind' | 'id'>, change: AssetChange) => Promise<unknown> {
  const character = useUpdateCharacterMutation(worldId)
  const scene = useUpdateSceneMutation(worldId)
  const prop = useUpdatePropMutation(worldId)
  return ({ kind, id }, { prompts, ...named }) => {
    // Without prompts the spread adds no key: a mere renaming sends { name }, not an undefined
    // dna.
    if (kind === 'character') return character.mutateAsync({ characterId: id, patch: { ...named, ...(prompts && { dna: prompts }) } })
    const patch = { ...named, ...(prompts && { metadata: prompts }) }
    // Whatever is neither character nor scene is taken for a prop.
    return kind === 'scene' ? scene.mutateAsync({ sceneId: id, patch }) : prop.mutateAsync({ propId: id, patch })
  }
}
