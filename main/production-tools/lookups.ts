import { getClosestImportedMediaAspectRatioId } from '#schema/generation/media-aspect-ratios'
import type { EpisodeRecord, ShotRecord } from '#schema/production/shots/shot'
import type { JsonRecord } from '#schema/record-reading'
import type { LocalProject } from '#schema/records/project'
import type { WorldBundle } from '#schema/records/world'
import type { LocalStore } from '../store'

export function findProject(store: LocalStore, projectId: string | null | undefined): LocalProject | undefined {
  return projectId ? store.projects.listProjects().find(({ id }) => id === projectId) : undefined
}

export function findActiveProject(store: LocalStore): LocalProject | undefined {
  return findProject(store, store.settings.getActiveProjectId())
}

export function findShot(store: LocalStore, shotId: string | undefined): { shot: ShotRecord; episode: EpisodeRecord } | undefined {
  const shot = shotId ? store.production.getShot(shotId) : null
  const episode = shot && store.production.getEpisode(shot.episodeId)?.episode
  return shot && episode ? { shot, episode } : undefined
}

export function showOf(store: LocalStore, episode: EpisodeRecord | undefined) {
  return episode?.showId ? store.production.getShow(episode.showId) : null
}

/** Of all projects, those that are made in that World. */
export function listWorldEpisodes(store: LocalStore, worldId: string): EpisodeRecord[] {
  return store.projects.listProjects().flatMap(({ id: projectId, activeWorldId }) => {
    if (activeWorldId !== worldId && store.production.listShows({ projectId, worldId }).length === 0) return []
    const episodes = store.production.listEpisodes({ projectId })
    return episodes.filter((episode) => (showOf(store, episode)?.worldId ?? activeWorldId) === worldId)
  })
}

export function requireWorld(store: LocalStore, worldId: string): WorldBundle {
  return found(store.worlds.getWorld(worldId), 'World', worldId)
}

/** The World that is named, else that of the active project. */
export function resolveMcpWorldBundle(store: LocalStore, worldId: string | undefined): WorldBundle | null {
  if (worldId) return requireWorld(store, worldId)
  const activeWorldId = findActiveProject(store)?.activeWorldId
  return activeWorldId ? store.worlds.getWorld(activeWorldId) : null
}

/** A stored file that the account may read and that is of that kind. */
export function findMedia(store: LocalStore, blobHash: string | undefined, kind: 'image' | 'video') {
  const file = blobHash ? store.blobs.getAssetFile(blobHash) : null
  return file?.mimeType?.startsWith(`${kind}/`) ? file : undefined
}

/** Nothing for a file that nobody could measure. */
export const readVideoFormat = ({ width, height }: { width?: number; height?: number }) =>
  width && height ? getClosestImportedMediaAspectRatioId(width, height, 'video') : undefined

export function found<Value>(value: Value | null | undefined, kind: string, id: string): Value {
  if (value === null || value === undefined) throw new Error(`${kind} ${id} was not found.`)
  return value
}

/** As it will be read back from the database. */
export const toPlainJson = (value: object): JsonRecord => JSON.parse(JSON.stringify(value))

const MOST_NAMED = 50

/** For a sentence. */
export const nameThem = (names: readonly string[]): string =>
  names.slice(0, MOST_NAMED).join(', ') + (names.length > MOST_NAMED ? ` and ${names.length - MOST_NAMED} more` : '')
