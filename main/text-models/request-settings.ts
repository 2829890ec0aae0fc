import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { type JsonRecord, toList } from '#schema/record-reading'
import type { WorldIdentityContext } from '#schema/worlds/world-identity-context'

const DEFAULT_GENERATION_DURATION_CAP_SECONDS = 15
const MAX_WORLD_IDENTITIES = 20

/** The longest clip that the user's video model makes. */
export function resolveGenerationDurationCapSeconds({ generationDurationCapSeconds }: ScriptGenerationRequest): number {
  return positiveSeconds(generationDurationCapSeconds) ?? DEFAULT_GENERATION_DURATION_CAP_SECONDS
}

export function positiveSeconds(seconds: number | undefined): number | undefined {
  return Number.isFinite(seconds) && Number(seconds) > 0 ? seconds : undefined
}

/** These members of the world, and the first of its identities, as one line of a prompt. */
export function renderWorldContext(world: JsonRecord | undefined, members: readonly (keyof WorldIdentityContext)[]): string {
  if (!world) return '(none)'
  const lists = ['characters', 'scenes', 'props'].filter((key) => world[key] !== undefined)
  return JSON.stringify({
    ...Object.fromEntries(members.map((key) => [key, world[key]])),
    ...Object.fromEntries(lists.map((key) => [key, toList(world[key]).slice(0, MAX_WORLD_IDENTITIES)])),
  })
}
