import type { Database, Statement } from 'better-sqlite3'
import type { JsonRecord } from '#schema/record-reading'

/** What a snapshot must hold of each table. Names in SQL come from here, never from a snapshot. */
const COLUMNS = {
  asset_blobs: 'hash kind mime_type size_bytes width height duration_seconds generation_source_json created_at updated_at',
  shows: 'id project_id world_id title synopsis format_json status revision created_at updated_at deleted_at',
  episodes: `id project_id show_id source_script_window_id episode_index title source_ref_json target_duration_seconds status
    created_at updated_at deleted_at`,
  shots: `id episode_id scene_id shot_index prompt dialogue camera_json emotion duration_seconds reference_policy_json status
    revision created_at updated_at deleted_at generation_contract_json`,
  script_shot_links:
    'episode_id shot_id source_script_window_id source_script_shot_id source_snapshot_json created_at updated_at deleted_at',
  world_draft_assets: `id project_id world_id target_kind label prompt blob_hash mime_type size_bytes source_node_id
    generation_source_json status promoted_world_id promoted_entity_id promoted_asset_id promoted_at created_at updated_at deleted_at`,
}

type Table = keyof typeof COLUMNS

const EPISODES_OF_PROJECT = '(SELECT id FROM episodes WHERE project_id = @projectId)'

/** Which stored row a pulled one of the same id may take the place of. With any other, the insert fails. */
const REPLACEABLE: Partial<Record<Table, string>> = {
  episodes: 'episodes.project_id = excluded.project_id',
  shots: `(SELECT project_id FROM episodes WHERE id = shots.episode_id) = (SELECT project_id FROM episodes WHERE id = excluded.episode_id)`,
}

const COMPLETE_BLOB = `ON CONFLICT (hash) DO UPDATE SET generation_source_json = excluded.generation_source_json
  WHERE CASE WHEN json_valid(asset_blobs.generation_source_json)
    THEN json_extract(asset_blobs.generation_source_json, '$.source') = 'personal_sync' END`

/** Writes the rows that the cloud's snapshots carry as they are stored. */
export class PulledRowRepository {
  readonly #db: Database
  readonly #inserts = new Map<Table, { columns: string[]; statement: Statement }>()

  constructor(db: Database) {
    this.#db = db
  }

  /**
   * A blob's row that exists is kept, except that the download of its file didn't know how it was made. Episodes and shots are
   * updated in place, so that plans and reviews stay with them.
   */
  insertSyncRow(table: Table, row: JsonRecord): void {
    const { columns, statement } = this.#inserts.get(table) ?? this.#prepareInsert(table)
    const missing = columns.find((column) => !Object.hasOwn(row, column))
    if (missing) throw new Error(`Pulled ${table} row is missing ${missing}.`)
    if (statement.run(row).changes === 0 && table !== 'asset_blobs') throw new Error(`Pulled ${table} row belongs to another project.`)
  }

  /** The rows of a project that nothing else depends on. */
  deleteShowsLinksAndDrafts(projectId: string): void {
    this.#db.prepare(`DELETE FROM script_shot_links WHERE episode_id IN ${EPISODES_OF_PROJECT}`).run({ projectId })
    this.#db.prepare('DELETE FROM shows WHERE project_id = ?').run(projectId)
    this.#db.prepare('DELETE FROM world_draft_assets WHERE project_id = ?').run(projectId)
  }

  deleteOtherEpisodesAndShots(projectId: string, keptEpisodeIds: Iterable<unknown>, keptShotIds: Iterable<unknown>): void {
    const isOther = 'id NOT IN (SELECT value FROM json_each(@keptIds))'
    this.#db
      .prepare(`DELETE FROM shots WHERE episode_id IN ${EPISODES_OF_PROJECT} AND ${isOther}`)
      .run({ projectId, keptIds: JSON.stringify([...keptShotIds]) })
    this.#db
      .prepare(`DELETE FROM episodes WHERE project_id = @projectId AND ${isOther}`)
      .run({ projectId, keptIds: JSON.stringify([...keptEpisodeIds]) })
  }

  /** Also those of the given ids: a draft passes from its project to its world when the project is removed for good. */
  deleteWorldDrafts(worldId: string, arrivingIds: readonly unknown[]): void {
    this.#db
      .prepare('DELETE FROM world_draft_assets WHERE world_id = ? AND (project_id IS NULL OR id IN (SELECT value FROM json_each(?)))')
      .run(worldId, JSON.stringify(arrivingIds))
  }

  /** Gives a project's rows what they had to go without before the world was here. What they have got since stays. */
  joinWithWorld(worldId: string, { shows, episodes, draftAssets }: Record<'shows' | 'episodes' | 'draftAssets', JsonRecord[]>): void {
    const hasShow = this.#db.prepare('SELECT 1 FROM shows WHERE id = ?')
    for (const show of shows) if (show.world_id === worldId && !hasShow.get(show.id)) this.insertSyncRow('shows', show)
    const joinEpisode = this.#db.prepare('UPDATE episodes SET show_id = @show_id WHERE id = @id AND show_id IS NULL')
    for (const episode of episodes) if (hasShow.get(episode.show_id)) joinEpisode.run(episode)
    const joinDraft = this.#db.prepare(
      `UPDATE world_draft_assets SET world_id = @world_id, source_node_id = coalesce(source_node_id, @source_node_id)
      WHERE id = @id AND world_id IS NULL`,
    )
    for (const draft of draftAssets) if (draft.world_id === worldId) joinDraft.run(draft)
  }

  /** Whatever its name is, which another project may have too. */
  reviveProject(projectId: string): void {
    this.#db.prepare('UPDATE projects SET deleted_at = NULL WHERE id = ?').run(projectId)
  }

  /** Also of a scene or world that is deleted. */
  findSceneWorkspace(sceneId: string): string | undefined {
    const select = 'SELECT workspace_id FROM scenes JOIN worlds ON worlds.id = scenes.world_id WHERE scenes.id = ?'
    return this.#db.prepare<[string], string>(select).pluck().get(sceneId)
  }

  #prepareInsert(table: Table) {
    const columns = COLUMNS[table].split(/\s+/)
    const list = (write: (column: string) => string) => columns.map(write).join(', ')
    const update = REPLACEABLE[table] && `ON CONFLICT (id) DO UPDATE SET ${list((c) => `${c} = excluded.${c}`)} WHERE ${REPLACEABLE[table]}`
    const onConflict = table === 'asset_blobs' ? COMPLETE_BLOB : (update ?? '')
    const statement = this.#db.prepare(`INSERT INTO ${table} (${columns.join(', ')}) VALUES (${list((c) => `@${c}`)}) ${onConflict}`)
    this.#inserts.set(table, { columns, statement })
    return { columns, statement }
  }
}
