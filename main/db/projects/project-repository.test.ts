import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ProjectRepository } from './project-repository'
import { openTestDatabase } from '../test-database'
import { WorkspaceRepository } from '../workspace-repository'

const SHARED = 'workspace_local_shared'
const PERSONAL = 'workspace_personal_ada'

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-01-01T00:00:00Z') })
})
afterEach(() => {
  vi.useRealTimers()
})

function openProjects() {
  const db = openTestDatabase()
  new WorkspaceRepository(db).ensurePersonal('ada')
  const accessible = [SHARED, PERSONAL]
  const projects = new ProjectRepository(
    db,
    () => accessible,
    () => SHARED,
  )
  return { db, projects, accessible }
}

test('lists the accessible projects, the latest changed first', () => {
  const { projects, accessible } = openProjects()
  const first = projects.create('  First  ')
  vi.advanceTimersByTime(1000)
  const second = projects.create('Second', PERSONAL)
  expect(first).toMatchObject({ name: 'First', workspaceId: SHARED, documentStorageKey: `tovan-studio-project-document:${first.id}` })
  expect(projects.list()).toEqual([second, first])
  vi.advanceTimersByTime(1000)
  projects.touch(first.id)
  expect(projects.list().map((project) => project.name)).toEqual(['First', 'Second'])

  accessible.pop()
  expect(projects.list().map((project) => project.name)).toEqual(['First'])
  expect(() => projects.rename(second.id, 'Mine')).toThrow(`Project ${second.id} was not found.`)
  expect(() => projects.upsert(second)).toThrow(`Workspace ${PERSONAL} is not accessible.`)
  accessible.pop()
  expect([projects.list(), projects.get(first.id)]).toEqual([[], null])
})

test('names are unique among all accessible projects', () => {
  const { projects } = openProjects()
  const first = projects.create('Harbour')
  expect(() => projects.create('harbour ', PERSONAL)).toThrow('[DUPLICATE_NAME]')
  expect(() => projects.create('  ')).toThrow('Project name must be a non-empty string.')
  expect(projects.rename(first.id, ' Harbour').name).toBe('Harbour')
})

test('a project in the recycle bin frees its name and comes back only under a free one', () => {
  const { projects } = openProjects()
  const first = projects.create('Harbour')
  projects.archive(first.id)
  const second = projects.create('Harbour')
  expect(() => projects.restore(first)).toThrow('[DUPLICATE_NAME]')
  projects.upsert({ ...first, name: 'Old harbour' })
  expect(projects.list()).toEqual([second])
  projects.restore({ ...first, name: 'Old harbour' })
  expect(projects.get(first.id)?.name).toBe('Old harbour')
  expect(() => projects.restore(first)).toThrow('The project is already active.')
})

test('a record never moves a project to another workspace', () => {
  const { projects } = openProjects()
  const project = projects.create('Harbour')
  expect(() => projects.upsert({ ...project, workspaceId: PERSONAL })).toThrow(`Project ${project.id} belongs to another Workspace.`)
  expect(projects.get(project.id)).toEqual(project)
})

test('bindings to worlds that are gone are cleared, in the recycle bin and in every workspace too', () => {
  const { db, projects, accessible } = openProjects()
  const addWorld = (id: string, deletedAt: string | null) =>
    db
      .prepare(`INSERT INTO worlds (id, workspace_id, name, created_at, updated_at, deleted_at) VALUES (?, ?, ?, '2026', '2026', ?)`)
      .run(id, SHARED, id, deletedAt)
  addWorld('live', null)
  addWorld('archived', '2026')
  const bind = (name: string, worldId: string) => projects.setActiveWorldId(projects.create(name, PERSONAL).id, worldId).id
  const bound = bind('Bound', 'live')
  const dangling = [bind('Archived', 'archived'), bind('Missing', 'missing')]
  db.prepare(`UPDATE projects SET active_episode_id = 'episode_1'`).run()
  projects.archive(dangling[0] as string)
  accessible.splice(0)

  expect(projects.clearDanglingActiveWorldReferences().sort()).toEqual(dangling.sort())
  expect(projects.clearActiveWorldReferences('live')).toEqual([])
  accessible.push(PERSONAL)
  expect(projects.clearActiveWorldReferences('live')).toEqual([bound])
  expect(db.prepare('SELECT DISTINCT active_world_id AS world, active_episode_id AS episode FROM projects').all()).toEqual([
    { world: null, episode: null },
  ])
})
