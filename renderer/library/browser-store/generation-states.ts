import { compareGenerationStateOrder } from '#schema/records/generation-state-order'
import type { WorldAssetGenerationState } from '#schema/records/world'
import type { ContentStore } from '../local-store'
import { StoredValue } from './stored-value'
import { now } from './timestamps'

/** The last written one first. */
const storedStates = new StoredValue('tovan-studio-world-asset-generation-states:v1', (value) =>
  Array.isArray(value) ? (value as WorldAssetGenerationState[]) : undefined,
)

export const generationStates = {
  async listWorldAssetGenerationStates(worldId) {
    return (storedStates.get() ?? []).filter((state) => state.worldId === worldId)
  },

  async upsertWorldAssetGenerationState({ worldId, entityType, entityId, sourceProjectId = null, sourceWindowId = null, state }) {
    const states = storedStates.get() ?? []
    const isSame = (other: WorldAssetGenerationState) =>
      other.worldId === worldId && other.entityType === entityType && other.entityId === entityId
    const stored = states.find(isSame)
    const next = { worldId, entityType, entityId, sourceProjectId, sourceWindowId, state: state ?? {}, updatedAt: now() }
    const isSameRun = Boolean(next.state.generationRunId) && next.state.generationRunId === stored?.state.generationRunId
    if (stored && !isSameRun && compareGenerationStateOrder(next.state, stored.state) < 0) return stored
    storedStates.set([next, ...states.filter((other) => !isSame(other))])
    return next
  },
} satisfies Partial<ContentStore>
