import { WORLD_ASSET_KINDS, type WorldAssetKind } from '../../records/world'
import { normalizeMentionText } from './asset-name-search'

interface NamedEntity {
  id: string
  name: string
}

/** What is read of a world bundle. */
export interface MentionableWorld {
  world: { id: string }
  characters: readonly NamedEntity[]
  scenes: readonly NamedEntity[]
  props: readonly NamedEntity[]
}

/** What a script calls an entity. */
export interface ScriptName {
  name: string
  entityId: string
}

export interface WorldEntityMention {
  kind: WorldAssetKind
  entityId: string
  /** As stored, whatever the text's letter case and width forms are. */
  entityName: string
  worldId: string
}

/**
 * The entities that the text names after an "@", in order of first appearance. Chinese text puts no blank after a name,
 * so the longest name that follows counts. Of entities with the same name a character wins over a scene over a prop, and all of them over
 * one that only a script calls so.
 */
export function resolveWorldEntityMentions(
  text: string,
  world: MentionableWorld,
  scriptNames: readonly ScriptName[] = [],
): WorldEntityMention[] {
  const current = WORLD_ASSET_KINDS.flatMap((kind) =>
    world[`${kind}s` as const].map(({ id, name }) => ({
      key: normalizeMentionText(name),
      mention: { kind, entityId: id, entityName: name, worldId: world.world.id },
    })),
  )
  const inScripts = scriptNames.flatMap(({ name, entityId }) =>
    current.filter(({ mention }) => mention.entityId === entityId).map(({ mention }) => ({ key: normalizeMentionText(name), mention })),
  )
  const candidates = [...current, ...inScripts]
    .filter(({ key }) => key !== '')
    .sort((first, second) => second.key.length - first.key.length)
  const normalized = normalizeMentionText(text)
  const mentions = new Set<WorldEntityMention>()
  for (let at = normalized.indexOf('@'); at !== -1; ) {
    const start = at + 1
    const named = candidates.find(({ key }) => normalized.startsWith(key, start))
    if (named) mentions.add(named.mention)
    at = normalized.indexOf('@', start + (named?.key.length ?? 0))
  }
  return [...mentions]
}
