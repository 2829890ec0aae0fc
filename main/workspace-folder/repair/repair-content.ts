/*
 * Compares, checks and disarms content found in recovery sources. Fingerprints reduce a value to a
 * canonical form first, so two copies that differ in key order, timestamps or storage locations
 * hash alike. Production rows pass as a whole set or not at all, and those that pass can then have
 * their pending generation work taken out. The shared JSON column reader answers undefined for bad
 * text, on which both the check and the fingerprint rely.
 */
import { isOneOf, isRecord } from '#schema/record-reading'
import type { LocalProject } from '#schema/records/project'
import type { WorldBundle } from '#schema/records/world'
import { withoutExecutableGeneration } from '../../store/packages/executable-generation'
import { findProductionFault } from '../../store/repair/silent-repair-application'
import { mapWorkspaceScopeCache, type Row, type WorkspaceScopeCache } from '../../store/folders/workspace-scope-cache'
import { sha256Hex } from '../formats'

/** They differ between two copies of the same content. */
const INCIDENTAL_FIELD = /^((created|updated)(At|_at)|revision|previewUrl|assetUrl|documentStorageKey|document_storage_key)$/

/**
 * An undefined value hashes like null, so an absent part still has a stable fingerprint.
 */
export function contentFingerprint(value: unknown): string {
  return sha256Hex(JSON.stringify(canonicalContent(value) ?? null))
}

/** Every text that is called `id` anywhere in the value. */
export function listNestedIds(value: unknown): string[] {
  // Walks arrays as well as objects, and keeps order and duplicates. `{ id: 'a', parts: [{ id: 'b'
  // }, { id: 5 }] }` gives a and b.
  if (typeof value !== 'object' || value === null) return []
  return Object.entries(value).flatMap(([key, item]) => (key === 'id' && typeof item === 'string' ? item : listNestedIds(item)))
}

/** Of plain values, with JSON in the columns that are named so. */
export function isValidRow(row: Row): boolean {
  return Object.entries(row).every(([column, value]) => {
    if (value === null) return true
    // The text `null` is valid JSON and passes, since only undefined marks a failure. A number in
    // a JSON column fails, as does a boolean in a plain one.
    return column.endsWith('_json') ? parseColumn(value) !== undefined : ['string', 'number'].includes(typeof value)
  })
}

/** The production rows of a project, when they refer to nothing outside it and its workspace. */
export function validatedProduction(cache: WorkspaceScopeCache, project: LocalProject, worlds: readonly WorldBundle[]) {
  // Media versions are neither checked nor returned; the result has none.
  const candidate: WorkspaceScopeCache = { ...cache, canvas_media_versions: [] }
  const { projects, shows, episodes, shots, script_shot_links: links, world_draft_assets: drafts } = candidate
  const foreign = worlds.filter(({ world }) => world.workspaceId !== project.workspaceId)
  // Scenes count along with their worlds, because rows can point to a scene directly.
  const foreignIds = new Set<unknown>(foreign.flatMap(({ world, scenes }) => [world.id, ...scenes.map(({ id }) => id)]))
  // Encoding the columns as an array keeps them apart: ab with c and a with bc give different
  // keys.
  const areDistinct = (rows: Row[], ...columns: string[]) =>
    new Set(rows.map((row) => JSON.stringify(columns.map((column) => row[column])))).size === rows.length
  // One bad row rejects the entire set. Links are held to two rules: a shot has at most one, and
  // so does a script shot within its window and episode.
  const isValid =
    Object.values(candidate).every((rows) => rows.every(isValidRow)) &&
    projects.every((row) => row.id === project.id && row.workspace_id === project.workspaceId) &&
    [shows, episodes, shots, drafts].every(
      (rows) => rows.every(({ id }) => typeof id === 'string' && id !== '') && areDistinct(rows, 'id'),
    ) &&
    ![...shows, ...episodes, ...shots, ...drafts].some((row) =>
      [row.world_id, row.promoted_world_id, row.scene_id].some((id) => foreignIds.has(id)),
    ) &&
    areDistinct(links, 'shot_id') &&
    areDistinct(links, 'episode_id', 'source_script_window_id', 'source_script_shot_id') &&
    findProductionFault(candidate, project.id) === undefined
  return isValid ? candidate : undefined
}

/**
 * Expects rows that passed isValidRow, as text that doesn't parse has no value to clean here.
 */
export function withoutExecutableProduction(cache: WorkspaceScopeCache): WorkspaceScopeCache {
  const settle = (column: string, value: unknown) => {
    if (column.endsWith('_json') && value !== null) return JSON.stringify(withoutExecutableGeneration(parseColumn(value)))
    // Work under way can't go on in a restored copy, so `running` becomes `draft`, while a status
    // outside the list stays.
    return column === 'status' && isOneOf(['queued', 'running', 'generating', 'processing'], value) ? 'draft' : value
  }
  return mapWorkspaceScopeCache(cache, (rows) =>
    rows.map((row) => Object.fromEntries(Object.entries(row).map(([column, value]) => [column, settle(column, value)]))),
  )
}

/**
 * Objects become sorted pairs: `{ b: 1, a: 2 }` and `{ a: 2, b: 1 }` both give [["a", 2], ["b",
 * 1]]. Arrays keep their order, which therefore counts as content.
 */
function canonicalContent(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(canonicalContent)
  if (!isRecord(value)) return value
  const keys = Object.keys(value).filter((key) => !INCIDENTAL_FIELD.test(key))
  // JSON columns are compared by what they hold, not by their spacing or key order. Text that
  // can't be parsed is compared as it stands.
  return keys.sort().map((key) => [key, canonicalContent(key.endsWith('_json') ? (parseColumn(value[key]) ?? value[key]) : value[key])])
}

function parseColumn(text: unknown): unknown {
  try {
    return typeof text === 'string' ? JSON.parse(text) : undefined
  } catch {
    // Undefined and not null, because null is what the valid text `null` parses to.
    return undefined
  }
}
