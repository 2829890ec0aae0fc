/*
 * Answers a repair's questions about projects, worlds, scenes and drafts, and sets a project's
 * active show and episode. The yes-or-no questions share one private helper, which takes the part
 * of a query after FROM and its named values. Filters on deletion or workspace appear only in the
 * queries that need them, so each method's conditions matter when it is reused.
 */
import type { Database } from 'better-sqlite3'

type Row = Record<string, unknown>
type EntityKind = 'project' | 'world'

const OF_WORLD = `workspace_id = @workspaceId AND entity_type = 'world' AND entity_id = @worldId`
/** Whatever shows that somebody has used a world, deleted rows included. */
const TRACES_OF_USE = [
  'projects WHERE active_world_id = @worldId',
  ...[
    'characters',
    'scenes',
    'props',
    'shows',
    'provider_character_bindings',
    'world_asset_generation_states',
    'world_asset_image_versions',
    'world_shared_assets',
  ].map((table) => `${table} WHERE world_id = @worldId`),
  'personal_world_forks WHERE @worldId IN (source_world_id, target_world_id)',
  'world_draft_assets WHERE @worldId IN (world_id, promoted_world_id)',
  'blob_workspace_refs WHERE reference_id = @worldId',
  'local_entities WHERE id = @worldId',
  `sync_conflicts WHERE ${OF_WORLD} AND status = 'unresolved'`,
  `sync_operations WHERE ${OF_WORLD} AND status <> 'synced'`,
  `workspace_entity_sync_state WHERE ${OF_WORLD} AND dirty = 1`,
]

/** What the repair after an upgrade asks of a database or its copy. It sees every workspace, and deleted rows too. */
export class RepairQueries {
  readonly #db: Database

  constructor(db: Database) {
    this.#db = db
  }

  /**
   * The kind can be put into the SQL because its type allows two words, which give the tables
   * projects and worlds. Undefined means that there is no row; a deleted one comes back with its
   * deletedAt.
   */
  findEntity(kind: EntityKind, id: string): { workspaceId: string; deletedAt: string | null } | undefined {
    return this.#db
      .prepare<[string], { workspaceId: string; deletedAt: string | null }>(
        `SELECT workspace_id AS workspaceId, deleted_at AS deletedAt FROM ${kind}s WHERE id = ?`,
      )
      .get(id)
  }

  isKnownToSync(kind: EntityKind, id: string): boolean {
    return this.#exists('workspace_entity_sync_state WHERE entity_type = @kind AND entity_id = @id', { kind, id })
  }

  /**
   * The workspace is found through the scene's world. That world must be live, but the scene
   * itself may be deleted.
   */
  isSceneOfWorkspace(sceneId: string, workspaceId: string): boolean {
    return this.#exists(
      'scenes JOIN worlds ON worlds.id = world_id WHERE scenes.id = @sceneId AND worlds.workspace_id = @workspaceId AND worlds.deleted_at IS NULL',
      { sceneId, workspaceId },
    )
  }

  findDraft(id: unknown): Row | undefined {
    return this.#db.prepare<[unknown], Row>('SELECT project_id, world_id FROM world_draft_assets WHERE id = ?').get(id)
  }

  /** A canvas node has one open draft in a world, so a later one of the same node has taken the draft's place. */
  hasEquivalentDraft({ world_id, blob_hash, label = null, target_kind, source_node_id = null }: Row): boolean {
    // IS lets two missing labels match, which = would not. For source_node_id the = is what's
    // needed: a draft without a node never matches another one by that branch, only by blob, label
    // and kind. Label and node default to null because better-sqlite3 can't bind undefined.
    return this.#exists(
      `world_draft_assets WHERE world_id = @world_id AND project_id IS NULL AND status <> 'deleted' AND deleted_at IS NULL
        AND ((blob_hash = @blob_hash AND label IS @label AND target_kind = @target_kind)
          OR (status = 'draft' AND source_node_id = @source_node_id))`,
      { world_id, blob_hash, label, target_kind, source_node_id },
    )
  }

  /** The drafts of a world that belong to no project. */
  listWorldDrafts(worldId: string, workspaceId: string): Row[] {
    // The join only checks the workspace; draft.* keeps the world's columns out of the result.
    // Deleted drafts are listed too.
    return this.#db
      .prepare<[string, string], Row>(
        `SELECT draft.* FROM world_draft_assets draft JOIN worlds ON worlds.id = draft.world_id
         WHERE draft.project_id IS NULL AND draft.world_id = ? AND worlds.workspace_id = ?`,
      )
      .all(worldId, workspaceId)
  }

  /**
   * Leaves the project's updated_at alone, and does nothing for an unknown id.
   */
  setActiveProduction(projectId: string, showId: unknown, episodeId: unknown): void {
    this.#db.prepare('UPDATE projects SET active_show_id = ?, active_episode_id = ? WHERE id = ?').run(showId, episodeId, projectId)
  }

  /**
   * Stops at the first trace found. Traces that don't mention the workspace simply ignore that
   * value.
   */
  wasWorldUsed(worldId: string, workspaceId: string): boolean {
    return TRACES_OF_USE.some((source) => this.#exists(source, { worldId, workspaceId }))
  }

  /**
   * The source becomes part of the SQL text, so it must be built from this module's own strings,
   * with values passed as parameters.
   */
  #exists(source: string, parameters: object): boolean {
    return this.#db.prepare(`SELECT 1 FROM ${source} LIMIT 1`).get(parameters) !== undefined
  }
}
