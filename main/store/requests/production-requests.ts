import type { Handlers } from '../../platform/bridge'
import type { Production } from '../projects/production'
import {
  assembleShotReferencesInput,
  createShowInput,
  listEpisodesInput,
  listShowsInput,
  reconcileEpisodeShotsInput,
  replaceEpisodeShotsInput,
  shotInput,
  updateEpisodeInput,
  updateShotInput,
  updateShowInput,
  upsertEpisodeInput,
} from './production-inputs'
import { byId, byIdAndInput, byInput } from './request-forms'

export function productionRequests(production: Production): Handlers<'localStore'> {
  return {
    assembleShotReferences: byInput(assembleShotReferencesInput, (request) => production.assembleShotReferences(request)),

    createShow: byInput(createShowInput, (show) => production.createShow(show)),
    listShows: byInput(listShowsInput, (filter) => production.listShows(filter)),
    getShow: byId('Show id', (showId) => production.getShow(showId)),
    updateShow: byIdAndInput('Show id', updateShowInput, (showId, patch) => production.updateShow(showId, patch)),
    deleteShow: byId('Show id', (showId) => production.deleteShow(showId)),

    upsertEpisode: byInput(upsertEpisodeInput, (episode) => production.upsertEpisode(episode)),
    listEpisodes: byInput(listEpisodesInput, (filter) => production.listEpisodes(filter)),
    getEpisode: byId('Episode id', (episodeId) => production.getEpisode(episodeId)),
    updateEpisode: byIdAndInput('Episode id', updateEpisodeInput, (episodeId, patch) => production.updateEpisode(episodeId, patch)),
    deleteEpisode: byId('Episode id', (episodeId) => production.deleteEpisode(episodeId)),
    replaceEpisodeShots: byInput(replaceEpisodeShotsInput, (replacement) => production.replaceEpisodeShots(replacement)),
    reconcileEpisodeShots: byInput(reconcileEpisodeShotsInput, (script) => production.reconcileEpisodeShots(script)),

    createShot: byIdAndInput('Episode id', shotInput, (episodeId, shot) => production.createShot(episodeId, shot)),
    listShots: byId('Episode id', (episodeId) => production.listShots(episodeId)),
    getShot: byId('Shot id', (shotId) => production.getShot(shotId)),
    updateShot: byIdAndInput('Shot id', updateShotInput, (shotId, patch) => production.updateShot(shotId, patch)),
    deleteShot: byId('Shot id', (shotId) => production.deleteShot(shotId)),
  }
}
