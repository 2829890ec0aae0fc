import type { ImageReference } from '#schema/generation/media-requests'
import { setFields } from '#schema/production/set-fields'
import type { EpisodeRecord, ShotRecord } from '#schema/production/shots/shot'
import type { WorldShotReference } from '#schema/production/shots/shot-reference-assembly'
import { resolveWorldEntityMentions } from '#schema/prompts/world-entity-mentions'
import { type JsonRecord, readString } from '#schema/record-reading'
import type { LocalProject } from '#schema/records/project'
import type { WorldAssetKind, WorldBundle } from '#schema/records/world'
import type { LocalStore } from '../../store'
import { findProject, findShot, showOf } from '../lookups'

/** What a tool request refers to. */
export interface McpRequestEntities {
  shot?: ShotRecord
  episode?: EpisodeRecord
  project?: LocalProject
  worldId?: string
  worldBundle: WorldBundle | null
}

const REFERENCE_ROLES = {
  character_sheet: 'character',
  scene_ref: 'scene',
  prop_ref: 'prop',
  style_ref: 'style',
  continuity_anchor: 'continuity',
  motion_board: 'motion',
  voice_profile: 'audio',
} as const

/** A shot decides the project. An isolated request never falls back to the project that happens to be open. */
export function resolveMcpVideoEntities(store: LocalStore, source: JsonRecord): McpRequestEntities {
  const isIsolated = source.contextMode === 'isolated'
  const { shot, episode } = findShot(store, readString(source, 'shotId')) ?? {}
  const project = findProject(
    store,
    episode?.projectId ?? readString(source, 'projectId') ?? (isIsolated ? null : store.settings.getActiveProjectId()),
  )
  // The same World as on the shot's node.
  const ownWorldId = showOf(store, episode)?.worldId ?? project?.activeWorldId ?? undefined
  const worldId = readString(source, 'worldId') ?? (!isIsolated || shot ? ownWorldId : undefined)
  return { shot, episode, project, worldId, worldBundle: worldId ? store.worlds.getWorld(worldId) : null }
}

/** The entities that a prompt names with "@", of each kind in their order. */
export function findMentions(prompt: string, bundle: WorldBundle) {
  const mentions = resolveWorldEntityMentions(prompt, bundle)
  return (kind: WorldAssetKind) => mentions.filter((mention) => mention.kind === kind)
}

export function toWorldReference({ kind, blobHash, entityName, label }: WorldShotReference): ImageReference {
  const name = entityName || label || kind
  return setFields({
    blobHash,
    label: name,
    sourceKind: `world-reference:${kind}`,
    referenceRole: REFERENCE_ROLES[kind],
    referenceName: name,
    mentionText: entityName ? `@${entityName}` : undefined,
  })
}

export const unique = (ids: readonly string[]) => [...new Set(ids)]
