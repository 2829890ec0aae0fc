import type { Database } from 'better-sqlite3'
import { beforeEach, expect, test } from 'vitest'
import { createDefaultShotGenerationContract } from '#schema/production/shots/shot-generation-contract'
import { ShotRepository } from './shot-repository'
import { insertTestProject, openTestProject } from '../test-project'

let db: Database
let shots: ShotRepository

beforeEach(() => {
  db = openTestProject()
  shots = new ShotRepository(db)
  insertTestProject(db, 'project_2')
})

const show = (title: string, projectId = 'project_1') => shots.createShow({ projectId, worldId: 'world_1', title })
const episode = (projectId = 'project_1') => shots.upsertEpisode({ projectId })

test('a new show adopts the episodes of its project that have none', () => {
  const adopted = episode()
  const deleted = episode()
  const foreign = episode('project_2')
  shots.deleteEpisode(deleted.id)
  const { id, ...created } = show(' Pilot ')
  expect(created).toMatchObject({ title: 'Pilot', format: { videoAspectRatio: '16:9' }, status: 'draft', revision: 1 })
  expect(shots.listEpisodes({ projectId: 'project_1', showId: id })).toMatchObject([{ id: adopted.id }])
  expect(shots.getEpisode(foreign.id)?.episode.showId).toBeNull()
})

test('show titles are unique within a project, whatever their letter case, until the show is deleted', () => {
  const pilot = show('Pilot')
  const finale = show('Finale')
  show('pilot', 'project_2')
  expect(() => show('pilot')).toThrow('Show title already exists: pilot')
  expect(() => shots.updateShow(finale.id, { title: 'PILOT' })).toThrow('Show title already exists: PILOT')
  expect(() => shots.updateShow(finale.id, { title: ' ' })).toThrow()
  expect(shots.updateShow(pilot.id, { title: 'PILOT' })).toMatchObject({ title: 'PILOT', revision: 2 })
  shots.deleteShow(pilot.id)
  expect(show('Pilot').revision).toBe(1)
})

test('refuses a show without its project or a live world, and an episode of a foreign show', () => {
  const foreign = show('Pilot', 'project_2')
  expect(() => show('Pilot', 'nowhere')).toThrow('Project nowhere was not found.')
  expect(() => shots.upsertEpisode({ projectId: 'project_1', showId: foreign.id })).toThrow(
    `Show ${foreign.id} does not belong to project project_1.`,
  )
  db.prepare(`UPDATE worlds SET deleted_at = 'now'`).run()
  expect(() => show('Pilot')).toThrow('World world_1 was not found.')
})

test('a patch changes what it names; null clears only what may be empty', () => {
  const { id } = shots.createShow({ projectId: 'project_1', worldId: 'world_1', title: 'Pilot', synopsis: 'Rain.', format: { a: 1 } })
  expect(shots.updateShow(id, { status: 'ready', format: null })).toMatchObject({ synopsis: 'Rain.', format: { a: 1 }, status: 'ready' })
  expect(shots.updateShow(id, { synopsis: null }).synopsis).toBeNull()

  const created = shots.upsertEpisode({ projectId: 'project_1', title: 'One', targetDurationSeconds: 60, sourceRefs: [{ chapter: 1 }] })
  expect(shots.updateEpisode(created.id, { index: 4, title: null })).toMatchObject({ index: 4, title: 'One', targetDurationSeconds: 60 })
  expect(shots.updateEpisode(created.id, { targetDurationSeconds: null })).toMatchObject({
    targetDurationSeconds: null,
    sourceRefs: [{ chapter: 1 }],
  })
})

test('deriving a script again updates its episode and keeps what is not given', () => {
  const { id: showId } = show('Pilot')
  const script = { projectId: 'project_1', sourceScriptWindowId: 'script' }
  const first = shots.upsertEpisode({ ...script, showId, title: 'One', targetDurationSeconds: 60 })
  const again = shots.upsertEpisode({ ...script, showId: null, targetDurationSeconds: null, status: 'ready' })
  expect(again).toEqual({ ...first, status: 'ready', updatedAt: again.updatedAt })
  expect(shots.upsertEpisode({ projectId: 'project_1', showId })).toMatchObject({ index: 1, title: '', status: 'draft' })
})

test('a shot that moves changes places with the one that was there', () => {
  const { id: episodeId } = episode()
  const [a, b, gone] = [2, 5, 5].map((index) => shots.createShot(episodeId, { index, prompt: '' }).id) as [string, string, string]
  shots.deleteShot(gone)
  shots.updateShot(a, { index: 5 })
  expect(shots.listShots(episodeId)).toMatchObject([
    { id: b, index: 2, revision: 2 },
    { id: a, index: 5, revision: 2 },
  ])
  expect(db.prepare('SELECT shot_index FROM shots WHERE id = ?').pluck().get(gone)).toBe(5)
})

test('a shot patch writes the named fields alone', () => {
  const generationContract = createDefaultShotGenerationContract()
  const { id: episodeId } = episode()
  const shot = shots.createShot(episodeId, { index: 1, prompt: 'Rain', dialogue: 'Go.', camera: { angle: 'low' }, generationContract })
  expect(shots.updateShot(shot.id, { dialogue: null, emotion: 'calm' })).toMatchObject({
    ...shot,
    dialogue: null,
    emotion: 'calm',
    revision: 2,
    updatedAt: expect.any(String),
  })
  expect(shots.updateShot(shot.id, { generationContract: null })).toMatchObject({ generationContract: null, camera: { angle: 'low' } })
  shots.deleteShot(shot.id)
  expect(() => shots.updateShot(shot.id, {})).toThrow(`Shot ${shot.id} was not found.`)
})

test('replacing the shots of an episode discards the old ones with their links', () => {
  const { id: episodeId } = episode()
  const script = { episodeId, sourceScriptWindowId: 'script', shots: [{ sourceScriptShotId: 'a', index: 1, prompt: 'Old' }] }
  const [old] = shots.reconcileEpisodeShots(script).createdShotIds as [string]
  shots.deleteShot(old)
  expect(shots.replaceEpisodeShots({ episodeId, shots: [{ index: 1, prompt: 'New', revision: 3 }] })).toMatchObject([
    { prompt: 'New', revision: 3 },
  ])
  expect(db.prepare('SELECT count(*) FROM shots').pluck().get()).toBe(1)
  expect(db.prepare('SELECT count(*) FROM script_shot_links').pluck().get()).toBe(0)

  const broken = [
    { index: 1, prompt: 'Newer' },
    { index: 2, prompt: null as unknown as string },
  ]
  expect(() => shots.replaceEpisodeShots({ episodeId, shots: broken })).toThrow()
  expect(shots.listShots(episodeId)).toMatchObject([{ prompt: 'New' }])
})

test('a deleted show takes its episodes and their shots with it', () => {
  const { id: showId } = show('Pilot')
  const { id: episodeId } = shots.upsertEpisode({ projectId: 'project_1', showId })
  const { id: other } = episode()
  const shot = shots.createShot(episodeId, { index: 1, prompt: '' })
  shots.deleteShow(showId)
  expect([shots.getShow(showId), shots.getEpisode(episodeId), shots.getShot(shot.id)]).toEqual([null, null, null])
  expect(shots.getEpisode(other)).not.toBeNull()
  expect(() => shots.createShot(episodeId, { index: 1, prompt: '' })).toThrow(`Episode ${episodeId} was not found.`)
})
