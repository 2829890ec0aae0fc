/*
 * Reads and writes the rows behind shows, episodes and shots, and turns them into the records that
 * other code uses. Rows keep the column names and JSON as text; the mapping functions rename the
 * members and parse that text. The find functions pass over rows with a deleted_at, while
 * updateShotRow reaches those too. Shots are written from a ShotContentRow, with revision, times
 * and deletion mark handled beside it. No function opens a transaction, so a caller that needs
 * several writes to hold together has to wrap them.
 */
import type { Database } from 'better-sqlite3'
import { normalizeShotGenerationContract } from '#schema/production/shots/shot-generation-contract'
import { isRecord } from '#schema/record-reading'
import type { EpisodeRecord, ShotRecord, ShowRecord } from '#schema/production/shots/shot'
import { readJsonArray, readJsonObject } from '../json-column'

export interface ShowRow {
  id: string
  project_id: string
  world_id: string | null
  title: string
  synopsis: string | null
  format_json: string
  status: string
  revision: number
  created_at: string
  updated_at: string
}

/**
 * The queries select every column, so a fetched row also carries deleted_at, which findEpisodeRow
 * guarantees to be null.
 */
export interface EpisodeRow {
  id: string
  project_id: string
  show_id: string | null
  source_script_window_id: string | null
  episode_index: number
  title: string
  source_ref_json: string
  target_duration_seconds: number | null
  status: string
  created_at: string
  updated_at: string
}

/** The columns that a shot's author decides. */
export interface ShotContentRow {
  scene_id: string | null
  shot_index: number
  prompt: string
  dialogue: string | null
  camera_json: string
  emotion: string | null
  duration_seconds: number | null
  generation_contract_json: string
  reference_policy_json: string
  status: string
}

/**
 * Content and bookkeeping are separate so that a write can take new content without also taking an
 * id or a revision from it.
 */
export interface ShotRow extends ShotContentRow {
  id: string
  episode_id: string
  revision: number
  created_at: string
  updated_at: string
  deleted_at: string | null
}

export function toShowRecord(row: ShowRow): ShowRecord {
  return {
    id: row.id,
    projectId: row.project_id,
    worldId: row.world_id,
    title: row.title,
    synopsis: row.synopsis,
    format: readJsonObject(row.format_json),
    status: row.status,
    revision: row.revision,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

/**
 * Source references that isRecord rejects are dropped, so the record's list can be shorter than
 * the stored one.
 */
export function toEpisodeRecord(row: EpisodeRow): EpisodeRecord {
  return {
    id: row.id,
    projectId: row.project_id,
    showId: row.show_id,
    sourceScriptWindowId: row.source_script_window_id,
    index: row.episode_index,
    title: row.title,
    sourceRefs: readJsonArray(row.source_ref_json).filter(isRecord),
    targetDurationSeconds: row.target_duration_seconds,
    status: row.status,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

/**
 * The reference policy is handed over as stored, whereas the contract is normalized here, with
 * null for none. The record doesn't show deleted_at, so whoever must know whether the shot is live
 * has to look at the row.
 */
export function toShotRecord(row: ShotRow): ShotRecord {
  return {
    id: row.id,
    episodeId: row.episode_id,
    sceneId: row.scene_id,
    index: row.shot_index,
    prompt: row.prompt,
    dialogue: row.dialogue,
    camera: readJsonObject(row.camera_json),
    emotion: row.emotion,
    durationSeconds: row.duration_seconds,
    generationContract: normalizeShotGenerationContract(readJsonObject(row.generation_contract_json)) ?? null,
    referencePolicy: readJsonObject(row.reference_policy_json),
    status: row.status,
    revision: row.revision,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

export function findEpisodeRow(db: Database, episodeId: string): EpisodeRow | undefined {
  return db.prepare<[string], EpisodeRow>('SELECT * FROM episodes WHERE id = ? AND deleted_at IS NULL').get(episodeId)
}

/**
 * A deleted episode raises the same error as an id that never existed.
 */
export function requireEpisodeRow(db: Database, episodeId: string): EpisodeRow {
  const row = findEpisodeRow(db, episodeId)
  if (!row) throw new Error(`Episode ${episodeId} was not found.`)
  return row
}

export function findShotRow(db: Database, shotId: string): ShotRow | undefined {
  return db.prepare<[string], ShotRow>('SELECT * FROM shots WHERE id = ? AND deleted_at IS NULL').get(shotId)
}

/**
 * The caller chooses the first revision, and one time serves as both created_at and updated_at. An
 * id that is taken makes the insert fail, even if its shot is deleted; updateShotRow is the way to
 * bring that one back.
 */
export function insertShotRow(
  db: Database,
  shot: { id: string; episodeId: string; revision: number; content: ShotContentRow; time: string },
): void {
  // The content's keys are bound by name, so they must match the placeholders; better-sqlite3
  // throws when a named value is absent.
  db.prepare(
    `INSERT INTO shots (id, episode_id, scene_id, shot_index, prompt, dialogue, camera_json, emotion, duration_seconds,
        generation_contract_json, reference_policy_json, status, revision, created_at, updated_at)
      VALUES (@id, @episodeId, @scene_id, @shot_index, @prompt, @dialogue, @camera_json, @emotion, @duration_seconds,
        @generation_contract_json, @reference_policy_json, @status, @revision, @time, @time)`,
  ).run({ ...shot.content, id: shot.id, episodeId: shot.episodeId, revision: shot.revision, time: shot.time })
}

/** Stores the content as the shot's next revision; a deleted shot is live again afterwards. */
export function updateShotRow(db: Database, shotId: string, content: ShotContentRow, time: string): void {
  // The revision is counted from the stored value, not from what the caller last read: 4 becomes
  // 5. An unknown id changes no row and raises no error.
  db.prepare(
    `UPDATE shots SET scene_id = @scene_id, shot_index = @shot_index, prompt = @prompt, dialogue = @dialogue,
        camera_json = @camera_json, emotion = @emotion, duration_seconds = @duration_seconds,
        generation_contract_json = @generation_contract_json, reference_policy_json = @reference_policy_json,
        status = @status, revision = revision + 1, updated_at = @time, deleted_at = NULL
      WHERE id = @shotId`,
  ).run({ ...content, shotId, time })
}

/**
 * Marks the row instead of removing it. Deleting twice is harmless, because the second call
 * matches no live row: revision 3 becomes 4 and stays 4, and the first deletion time is kept.
 */
export function deleteShotRow(db: Database, shotId: string, time: string): void {
  db.prepare(
    `UPDATE shots SET deleted_at = @time, updated_at = @time, revision = revision + 1
      WHERE id = @shotId AND deleted_at IS NULL`,
  ).run({ shotId, time })
}
