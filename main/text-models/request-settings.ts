import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { isRecord, type JsonRecord, toList } from '#schema/record-reading'
import { WORLD_ASSET_KINDS, type WorldAssetKind } from '#schema/records/world'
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

/** These members of the world, and its identities, as one line of a prompt. */
export function renderWorldContext(world: JsonRecord | undefined, members: readonly (keyof WorldIdentityContext)[]): string {
  if (!world) return '(none)'
  const kinds = WORLD_ASSET_KINDS.filter((kind) => world[`${kind}s`] !== undefined)
  return JSON.stringify({
    ...Object.fromEntries(members.map((key) => [key, world[key]])),
    ...Object.fromEntries(kinds.map((kind) => [`${kind}s`, listWorldIdentities(world, kind)])),
  })
}

/** Of this kind, the first in the world's context, which come with every request about a story. */
export function listWorldIdentities(world: JsonRecord | undefined, kind: WorldAssetKind): JsonRecord[] {
  return toList(world?.[`${kind}s`]).filter(isRecord).slice(0, MAX_WORLD_IDENTITIES)
}
