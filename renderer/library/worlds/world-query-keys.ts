import type { DraftFilter } from '#schema/records/draft-asset'

const worlds = ['local-store', 'worlds'] as const

/** A change of worlds or drafts in the store makes everything below ["local-store", "worlds"] stale. */
export const worldQueryKeys = {
  all: worlds,
  list: [...worlds, 'list'] as const,
  /** The value is the world's bundle, or null. */
  detail: (worldId: string) => [...worlds, 'detail', worldId] as const,
  generationStates: (worldId: string) => [...worlds, 'generation-states', 'of-world', worldId] as const,
  noGenerationStates: [...worlds, 'generation-states', 'none'] as const,
  draftAssets: (filter: DraftFilter) => [...worlds, 'draft-assets', filter] as const,
  allDraftAssets: [...worlds, 'draft-assets'] as const,
  workspaces: ['local-store', 'workspaces'] as const,
}
