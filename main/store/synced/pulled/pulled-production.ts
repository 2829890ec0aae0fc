/*
 * Replaces a project's production, or a world's drafts, with the rows of a pulled snapshot. Rows
 * go in from the outside inward: blobs, shows, episodes, shots, links and drafts, each checked
 * against the ids gathered before it. References to worlds that this device lacks are cut, while
 * broken ownership throws. Some checks come after rows were deleted, so the callers have to run
 * this inside a write that undoes it all.
 */
import { isRecord, type JsonRecord } from '#schema/record-reading'
import { RepairQueries } from '../../../db'
import type { StoreCore } from '../../store-core'
import { isTextOrNull, readSyncRows } from './payload-readers'

/**
 * Puts a snapshot's shows, episodes, shots and drafts in place of the project's. Deleting a scene or a world leaves rows behind
 * that name it, so those are taken as far as they can be.
 */
export function replaceProjectProductionFromSync(core: StoreCore, projectId: string, workspaceId: string, { production }: JsonRecord) {
  // A payload without production leaves the project's rows alone, rather than emptying them.
  if (!isRecord(production)) return
  const { pulledRows } = core.repositories
  for (const blob of readSyncRows(production.assetBlobs, 'asset blobs')) pulledRows.insertSyncRow('asset_blobs', blob)
  // Episodes and shots aren't removed yet. They are written over first, and those that the
  // snapshot lacks go further down.
  pulledRows.deleteShowsLinksAndDrafts(projectId)

  // The key says that the snapshot has the show, the value whether it could be stored here.
  // Episodes need both answers.
  const isShowKept = new Map<unknown, boolean>()
  for (const show of readSyncRows(production.shows, 'shows')) {
    check(show.project_id === projectId, 'Synced Show project id is invalid.')
    check(typeof show.id === 'string' && typeof show.world_id === 'string', 'Synced Show identity is invalid.')
    isShowKept.set(show.id, findWorldInWorkspace(core, show.world_id, workspaceId) !== null)
    if (isShowKept.get(show.id)) pulledRows.insertSyncRow('shows', show)
  }

  const episodeIds = new Set<unknown>()
  for (const episode of readSyncRows(production.episodes, 'episodes')) {
    const { id, show_id: showId } = episode
    check(episode.project_id === projectId, 'Synced Episode project id is invalid.')
    check(typeof id === 'string' && (showId === null || isShowKept.has(showId)), 'Synced Episode ownership is invalid.')
    // If show s1 belongs to a world that isn't here, it is noted as false and not stored. Its
    // episode still passes the check and is stored with no show. An episode that names a show
    // outside the snapshot throws.
    pulledRows.insertSyncRow('episodes', { ...episode, show_id: isShowKept.get(showId) ? showId : null })
    episodeIds.add(id)
  }

  const shotIds = new Set<unknown>()
  for (const shot of readSyncRows(production.shots, 'shots')) {
    check(episodeIds.has(shot.episode_id), 'Synced Shot episode id is invalid.')
    check(isTextOrNull(shot.scene_id), 'Synced Shot scene id is invalid.')
    // A scene that isn't found gives undefined and passes as one of this workspace, since a
    // deleted scene may still be named. Only a scene found in another workspace fails.
    const sceneWorkspaceId = shot.scene_id === null ? undefined : pulledRows.findSceneWorkspace(shot.scene_id)
    check((sceneWorkspaceId ?? workspaceId) === workspaceId, 'Synced Shot scene does not belong to its Workspace.')
    check(typeof shot.id === 'string', 'Synced Shot id is invalid.')
    pulledRows.insertSyncRow('shots', shot)
    shotIds.add(shot.id)
  }
  // Needs the complete sets, so it waits until the last shot is in. With no episodes in the
  // snapshot, both sets are empty.
  pulledRows.deleteOtherEpisodesAndShots(projectId, episodeIds, shotIds)

  for (const link of readSyncRows(production.scriptShotLinks, 'script shot links')) {
    check(episodeIds.has(link.episode_id), 'Synced script link episode id is invalid.')
    check(shotIds.has(link.shot_id), 'Synced script link Shot id is invalid.')
    pulledRows.insertSyncRow('script_shot_links', link)
  }

  for (const draft of readSyncRows(production.draftAssets, 'draft assets')) {
    check(draft.project_id === projectId, 'Synced draft project id is invalid.')
    insertDraft(core, draft, workspaceId)
  }
}

export function replaceWorldDraftsFromSync(core: StoreCore, worldId: string, workspaceId: string, payload: JsonRecord): void {
  const drafts = readSyncRows(payload.draftAssets, 'world draft assets')
  // The ids of the arriving drafts are passed along with the world's. The ownership of each draft
  // is checked only after this deletion.
  core.repositories.pulledRows.deleteWorldDrafts(
    worldId,
    drafts.map(({ id }) => id),
  )
  for (const draft of drafts) {
    check(draft.world_id === worldId && draft.project_id === null, 'Synced World draft ownership is invalid.')
    insertDraft(core, draft, workspaceId)
  }
}

/** Archived or not. Null for a world that this device doesn't have; one of another workspace fails. */
export function findWorldInWorkspace(core: StoreCore, worldId: string, workspaceId: string): { deletedAt: string | null } | null {
  const world = new RepairQueries(core.db).findEntity('world', worldId)
  check(!world || world.workspaceId === workspaceId, `World ${worldId} does not belong to the synced Workspace.`)
  return world ?? null
}

function insertDraft(core: StoreCore, draft: JsonRecord, workspaceId: string): void {
  check(isTextOrNull(draft.world_id), 'Synced draft World id is invalid.')
  // Null is not absent: a draft without a world keeps its source node. A world of another
  // workspace throws instead of counting as absent.
  const isAbsent = (worldId: unknown) => typeof worldId === 'string' && !findWorldInWorkspace(core, worldId, workspaceId)
  // With world w1 missing here, a draft of w1 loses both its world and its source node. If only
  // the promoted world is missing, just that reference becomes null.
  core.repositories.pulledRows.insertSyncRow('world_draft_assets', {
    ...draft,
    // A node has at most one draft without a world, and may have it already.
    ...(isAbsent(draft.world_id) && { world_id: null, source_node_id: null }),
    ...(isAbsent(draft.promoted_world_id) && { promoted_world_id: null }),
  })
}

/**
 * The assertion also narrows types for the compiler, which is why ids from untyped rows can be
 * used as strings after a check.
 */
function check(holds: boolean, message: string): asserts holds {
  if (!holds) throw new Error(message)
}
