/*
 * Checks shows, episodes and shots in a test store: what a write announces and queues, what
 * another account may do, and how episodes follow the windows of the canvas. openShow builds one
 * chain of show, episode and shot for the first two tests. The canvas tests build their own
 * episodes, because the link to a script window is what they are about.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { openTestStore, recordChanges } from '../test-store'

/**
 * The show joins project and world, the episode hangs on the show and the shot on the episode, so
 * a write to any of them can be traced to one project.
 */
function openShow() {
  const store = openTestStore({ userId: 'mei' })
  const world = store.repositories.worlds.createWorld({ name: 'Moon harbour' })
  const { id: projectId, workspaceId } = store.projects.createProject('Dawn')
  const show = store.production.createShow({ projectId, worldId: world.id, title: 'Tides' })
  const episode = store.production.upsertEpisode({ projectId, showId: show.id, title: 'One' })
  const shot = store.production.createShot(episode.id, { index: 0, prompt: 'Rain' })
  return { store, world, projectId, workspaceId, show, episode, shot }
}

test('each write announces its record and queues the project for the cloud', () => {
  const { store, projectId, workspaceId, world, show, episode, shot } = openShow()
  // Starts after the setup, whose own announcements would otherwise come first.
  const changes = recordChanges(store)
  // The order matters, as the cases share one set of records: the shot is changed before it is
  // deleted, and the episode goes before its show. Announcements of shots carry no project.
  const cases: [() => unknown, object][] = [
    [() => store.production.updateShow(show.id, { title: 'Ebb' }), { scope: 'shows', projectId, worldId: world.id, entityId: show.id }],
    [() => store.production.updateEpisode(episode.id, { title: 'Two' }), { scope: 'episodes', projectId, entityId: episode.id }],
    [() => store.production.updateShot(shot.id, { prompt: 'Snow' }), { scope: 'shots', entityId: shot.id }],
    [() => store.production.deleteShot(shot.id), { scope: 'shots', entityId: shot.id }],
    [() => store.production.replaceEpisodeShots({ episodeId: episode.id, shots: [] }), { scope: 'episodes', entityId: episode.id }],
    [() => store.production.deleteEpisode(episode.id), { scope: 'episodes', projectId, entityId: episode.id }],
    [() => store.production.deleteShow(show.id), { scope: 'shows', projectId, worldId: world.id, entityId: show.id }],
  ]
  for (const [write, change] of cases) {
    // Empties the queue so that what is pending afterwards comes from this write alone.
    store.db.exec('DELETE FROM sync_operations')
    write()
    // Taking the entries out leaves the same array, to which the recorder goes on adding, empty
    // for the next case.
    expect(changes.splice(0)).toEqual([change])
    // Whichever record was written, it is the project that waits for sync.
    expect(store.repositories.syncOperations.listPending(workspaceId).map(({ entityId }) => entityId)).toEqual([projectId])
  }
})

test('another account neither sees nor changes any of it', () => {
  const { store, world, projectId, show, episode, shot } = openShow()
  store.setAccessContext('lan')
  const { production } = store
  // A project that lan does own, so that creating a show in it fails on the world and not on the
  // project.
  const own = store.projects.createProject('Dusk')
  // Reading hides foreign records as null or an empty list, while the writes below throw.
  expect([production.getShow(show.id), production.getEpisode(episode.id), production.getShot(shot.id)]).toEqual([null, null, null])
  expect([production.listShows({ projectId }), production.listEpisodes({ projectId }), production.listShots(episode.id)]).toEqual([
    [],
    [],
    [],
  ])
  // The messages show which check comes first. With project and world both hidden, the project is
  // named. Updating a known shot fails on its episode, whereas an unknown shot id fails on the
  // shot itself.
  const refused: [() => unknown, string][] = [
    [() => production.createShow({ projectId, worldId: world.id, title: 'Ebb' }), `Project ${projectId} was not found.`],
    [() => production.createShow({ projectId: own.id, worldId: world.id, title: 'Ebb' }), `World ${world.id} was not found.`],
    [() => production.updateShow(show.id, {}), `Show ${show.id} was not found.`],
    [() => production.deleteShow(show.id), `Show ${show.id} was not found.`],
    [() => production.upsertEpisode({ projectId }), `Project ${projectId} was not found.`],
    [() => production.updateEpisode(episode.id, {}), `Episode ${episode.id} was not found.`],
    [() => production.replaceEpisodeShots({ episodeId: episode.id, shots: [] }), `Episode ${episode.id} was not found.`],
    [() => production.createShot(episode.id, { index: 1, prompt: '' }), `Episode ${episode.id} was not found.`],
    [() => production.updateShot(shot.id, {}), `Episode ${episode.id} was not found.`],
    [() => production.deleteShot('shot_unknown'), 'Shot shot_unknown was not found.'],
  ]
  for (const [write, message] of refused) expect(write).toThrow(message)
  store.setAccessContext('mei')
  // Back in the first account, episode and shot are just as they were created.
  expect(production.getEpisode(episode.id)).toEqual({ episode, shots: [shot] })
})

test('the episode and the shots of a storyboard leave the canvas with it, and come back with it', () => {
  // All of it within one millisecond.
  vi.useFakeTimers({ toFake: ['Date'] })
  // Gives the real clock back even if an expectation fails, so that later tests do not run with a
  // frozen date.
  onTestFinished(() => void vi.useRealTimers())
  const store = openTestStore()
  const { production } = store
  const { id: projectId } = store.projects.createProject('Dawn')
  const canvas = { windows: [{ id: 'script', type: 'script' }, { id: 'video' }] }
  store.canvas.saveCanvasDocument(projectId, canvas)
  // The key is the id of the script window, which ties the episode to that window.
  const { id: episodeId } = production.upsertEpisode({ projectId, sourceScriptWindowId: 'script' })
  const [first, second] = [1, 2].map((index) => production.createShot(episodeId, { index, prompt: 'Rain' }))
  // Deleted on its own, before the storyboard goes. With the clock standing still, both deletions
  // bear the same time, so the time cannot tell them apart.
  production.deleteShot(first!.id)
  // The script window is missing from this canvas, and its episode and remaining shot go with it.
  store.canvas.saveCanvasDocument(projectId, { windows: [{ id: 'video' }] })
  expect([production.listEpisodes({ projectId }), production.getShot(second!.id)]).toEqual([[], null])
  store.canvas.saveCanvasDocument(projectId, canvas)
  expect(production.listEpisodes({ projectId })).toMatchObject([{ id: episodeId }])
  // The second shot returns with the window. The first was deleted separately and stays away.
  expect(production.listShots(episodeId)).toMatchObject([{ id: second!.id }])
})

test('a storyboard that an earlier version has deleted leaves no episode behind, and what an agent has planned stays', () => {
  const store = openTestStore()
  const { production } = store
  const { id: projectId } = store.projects.createProject('Dawn')
  // Neither key ever belongs to a window of a saved canvas here.
  const [left, planned] = ['deleted-script', 'key-of-an-agent'].map((key) =>
    production.upsertEpisode({ projectId, sourceScriptWindowId: key }),
  )
  // This shot names its source in a script, unlike the one created directly for the planned
  // episode.
  production.reconcileEpisodeShots({
    episodeId: left!.id,
    sourceScriptWindowId: 'deleted-script',
    shots: [{ sourceScriptShotId: 'shot', index: 1, prompt: 'Rain' }],
  })
  production.createShot(planned!.id, { index: 1, prompt: 'Sun' })
  // Both keys are missing from the windows, yet one episode stays, so a missing window alone is
  // not enough to remove an episode.
  store.canvas.saveCanvasDocument(projectId, { windows: [{ id: 'story', type: 'text-editor' }] })
  expect(production.listEpisodes({ projectId })).toMatchObject([{ id: planned!.id }])
})
