import { episodeIds } from '#schema/canvas/episode-ids'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import type { CanvasGraph } from '#schema/canvas/generation-inputs/index'
import {
  chooseStoryboardFormat,
  followOrderedFormat,
  hasSettledFormat,
  readLatestFormat,
  readStoryboardFormat,
} from '#schema/canvas/script-videos/storyboard-format'
import { listShotVideos } from '#schema/canvas/script-video-lookups'
import { DEFAULT_VIDEO_ASPECT_RATIO_ID } from '#schema/generation/media-aspect-ratios'
import type { EpisodeRecord } from '#schema/production/shots/shot'
import type { VideoAspectRatioId } from '#schema/production/shots/shot-generation-contract'
import { readShowVideoAspectRatio } from '#schema/production/show-format'
import type { LocalStore } from '../../store'
import { showOf } from '../lookups'
import type { LoadedCanvas } from './project-canvas'

/** What an episode's clips are ordered in where the agent asks for nothing else, as in the interface. */
export const readEpisodeFormat = (store: LocalStore, canvas: CanvasGraph, episode: EpisodeRecord): VideoAspectRatioId =>
  readStoryboardFormat(canvas.windows, findStoryboardId(canvas.windows, episode), readFormatOfShow(store, canvas, episode))

/** An agent that orders most of an episode in another format has chosen that for all of it, as a user who orders a batch. */
export function followAgentsFormat(
  store: LocalStore,
  document: CanvasDocument,
  episode: EpisodeRecord,
  { aspectRatioId, windowIds }: { aspectRatioId: VideoAspectRatioId; windowIds: readonly string[] },
): CanvasDocument {
  const storyboardId = findStoryboardId(document.windows, episode)
  const shotIds = listShotVideos(document.windows, storyboardId).flatMap(({ shotId, node }) => (windowIds.includes(node.id) ? shotId : []))
  return followOrderedFormat(document, storyboardId, { aspectRatioId, shotIds }, readFormatOfShow(store, document, episode))
}

const OPEN_FORMAT = `Nobody has chosen an aspect ratio yet: clips are ${DEFAULT_VIDEO_ASPECT_RATIO_ID} unless you pass one. Before the first is made, give sync_episode_to_canvas the aspectRatio that suits the film, such as "9:16" for telephones, and tell the user.`

/** While the interface would ask its user for the format with the first order. */
export function tellOpenFormat(store: LocalStore, { project, document }: Pick<LoadedCanvas, 'project' | 'document'>): string | undefined {
  const isSettled = hasSettledFormat(document.windows) || store.production.listShows({ projectId: project.id }).length > 0
  return isSettled || store.canvas.getFormerFormat(project.id) ? undefined : OPEN_FORMAT
}

/** For all of an episode, as a user chooses it in the storyboard's head. */
export const chooseEpisodeFormat = (
  store: LocalStore,
  document: CanvasDocument,
  episode: EpisodeRecord,
  aspectRatioId: VideoAspectRatioId,
) =>
  chooseStoryboardFormat(document, findStoryboardId(document.windows, episode), aspectRatioId, readFormatOfShow(store, document, episode))

function readFormatOfShow(store: LocalStore, canvas: CanvasGraph, episode: EpisodeRecord): VideoAspectRatioId {
  const show = showOf(store, episode)
  return show ? readShowVideoAspectRatio(show.format) : readFormatOfProject(store, canvas, episode.projectId)
}

/** What a new storyboard or a clip of none is made in. */
export const readFormatOfProject = (store: LocalStore, { windows }: CanvasGraph, projectId: string): VideoAspectRatioId =>
  readLatestFormat(windows) ?? store.canvas.getFormerFormat(projectId) ?? DEFAULT_VIDEO_ASPECT_RATIO_ID

function findStoryboardId(windows: CanvasGraph['windows'], { id, sourceScriptWindowId }: EpisodeRecord): string {
  const laidOutId = episodeIds(id).script
  return windows.some((window) => window.id === laidOutId) ? laidOutId : (sourceScriptWindowId ?? laidOutId)
}
