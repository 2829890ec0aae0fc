/*
 * Declares the requests for shows, their episodes and the shots of an episode, and for assembling
 * the references of a shot. Shows are listed by project, shots by the id of their episode, and
 * episodes by a text or a filter object. Changes to a stored record name it by id and carry a
 * patch apart from it.
 */
import type { AssembledReferences, ShotReferenceInput } from '#schema/production/shots/shot-reference-assembly'
import type {
  EpisodeInput,
  EpisodePatch,
  EpisodeRecord,
  EpisodeShotReconciliation,
  EpisodeShotReconciliationInput,
  EpisodeWithShots,
  ShotInput,
  ShotPatch,
  ShotRecord,
  ShowInput,
  ShowPatch,
  ShowRecord,
} from '#schema/production/shots/shot'
import { request } from '../method'

/**
 * The three single reads can answer null, so a caller has to check before it uses the record; the
 * updates promise a record and have no null case. A member's name is also part of its full name in
 * the contract, as in `localStore.createShot`, so renaming one changes what the page calls.
 */
export const production = {
  assembleShotReferences: request<(request: ShotReferenceInput) => Promise<AssembledReferences>>(),
  createShow: request<(show: ShowInput) => Promise<ShowRecord>>(),
  listShows: request<(filter: { projectId: string; worldId?: string }) => Promise<ShowRecord[]>>(),
  getShow: request<(showId: string) => Promise<ShowRecord | null>>(),
  updateShow: request<(showId: string, patch: ShowPatch) => Promise<ShowRecord>>(),
  deleteShow: request<(showId: string) => Promise<void>>(),
  upsertEpisode: request<(episode: EpisodeInput) => Promise<EpisodeRecord>>(),
  listEpisodes: request<(filter: string | { projectId: string; showId?: string }) => Promise<EpisodeRecord[]>>(),
  getEpisode: request<(episodeId: string) => Promise<EpisodeWithShots | null>>(),
  updateEpisode: request<(episodeId: string, patch: EpisodePatch) => Promise<EpisodeRecord>>(),
  deleteEpisode: request<(episodeId: string) => Promise<void>>(),
  replaceEpisodeShots: request<(replacement: { episodeId: string; shots: ShotInput[] }) => Promise<ShotRecord[]>>(),
  reconcileEpisodeShots: request<(script: EpisodeShotReconciliationInput) => Promise<EpisodeShotReconciliation>>(),
  createShot: request<(episodeId: string, shot: ShotInput) => Promise<ShotRecord>>(),
  listShots: request<(episodeId: string) => Promise<ShotRecord[]>>(),
  getShot: request<(shotId: string) => Promise<ShotRecord | null>>(),
  updateShot: request<(shotId: string, patch: ShotPatch) => Promise<ShotRecord>>(),
  deleteShot: request<(shotId: string) => Promise<void>>(),
}
