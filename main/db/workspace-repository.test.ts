/*
 * Checks which workspaces a user gets to see and how local and personal ones are made on demand.
 * Each test opens its own migrated database, which already holds the shared local workspace, and
 * goes through the repository. Direct SQL sets up what the repository has no method for, such as
 * team workspaces, memberships and deletions.
 */
import { expect, test } from 'vitest'
import { openTestDatabase } from './test-database'
import { WorkspaceRepository } from './workspace-repository'

function openWorkspaces() {
  const db = openTestDatabase()
  return { db, workspaces: new WorkspaceRepository(db) }
}

test('anonymous users see the given local scope and nothing else', () => {
  const { db, workspaces } = openWorkspaces()
  workspaces.ensurePersonal('ada')
  workspaces.ensureLocal('workspace_local_folder')
  const ids = (scope?: string) => workspaces.listAccessible(null, scope).map((workspace) => workspace.id)
  expect(ids()).toEqual(['workspace_local_shared'])
  expect(ids('workspace_local_folder')).toEqual(['workspace_local_folder'])
  // Naming a personal workspace as the local scope opens nothing: the id counts only together with
  // the kind 'local_shared', and there is no user whose ownership could match.
  expect(ids('workspace_personal_ada')).toEqual([])
  // The query tests `deleted_at` for null only, so the mark needn't be a real time.
  db.prepare(`UPDATE workspaces SET deleted_at = 'x' WHERE id = 'workspace_local_shared'`).run()
  expect(ids()).toEqual([])
})

test('signed-in users see the local scope, their own workspace and active memberships, in that order', () => {
  const { db, workspaces } = openWorkspaces()
  workspaces.ensurePersonal('ada')
  workspaces.ensurePersonal('bob')
  workspaces.ensureLocal('workspace_local_folder')
  // Adds a team workspace together with Ada's membership in it. Only the membership varies, so a
  // team missing from the list is missing because of its status or its deletion.
  const addTeam = (id: string, status: string, deletedAt: string | null) => {
    db.prepare(
      `INSERT INTO workspaces (id, kind, team_id, name, created_at, updated_at) VALUES (@id, 'team', @id, @id, '2030', '2030')`,
    ).run({ id })
    db.prepare(
      `INSERT INTO workspace_memberships (workspace_id, principal_type, principal_id, role, status, created_at, updated_at, deleted_at)
       VALUES (@id, 'user', 'ada', 'viewer', @status, '2030', '2030', @deletedAt)`,
    ).run({ id, status, deletedAt })
  }
  addTeam('joined', 'active', null)
  addTeam('invited', 'invited', null)
  addTeam('suspended', 'suspended', null)
  // Still 'active' but deleted: the status alone must not let a membership count.
  addTeam('left', 'active', '2031')
  expect(workspaces.listAccessible('ada').map((workspace) => workspace.id)).toEqual([
    'workspace_local_shared',
    'workspace_personal_ada',
    'joined',
  ])
  // The folder scope exists, but `getAccessible` takes no local scope and so looks only at the
  // shared one.
  expect(workspaces.getAccessible('workspace_local_folder', 'ada')).toBeNull()
  expect(() => workspaces.requireAccessible('workspace_personal_bob', 'ada')).toThrow('Workspace workspace_personal_bob is not accessible.')
})

test('a personal workspace is made once, with its owner as member', () => {
  const { db, workspaces } = openWorkspaces()
  const created = workspaces.ensurePersonal('ada')
  expect(created).toMatchObject({ id: 'workspace_personal_ada', kind: 'personal', ownerId: 'ada', name: 'Personal', localRevision: 1 })
  // Equality covers the timestamps and the revision too, so the second call must return the stored
  // row rather than write a new one.
  expect(workspaces.ensurePersonal('ada')).toEqual(created)
  // Read without a filter, after both calls, so a second membership row would show up here.
  const members = db.prepare('SELECT principal_id AS user, role, status, permissions_json AS permissions FROM workspace_memberships').all()
  expect(members).toEqual([
    {
      user: 'ada',
      role: 'owner',
      status: 'active',
      permissions:
        '["workspace.read","workspace.write","workspace.delete","asset.read","asset.write","generation.run","sync.push","sync.pull","billing.manage"]',
    },
  ])
})

test('a personal workspace always syncs automatically', () => {
  const { db, workspaces } = openWorkspaces()
  const { id } = workspaces.ensurePersonal('ada')
  // The old `updated_at` is a marker: it must survive the repair of the sync mode, which is not to
  // pass for an edit of the workspace.
  db.prepare(`UPDATE workspaces SET sync_mode = 'manual', updated_at = '2020' WHERE id = ?`).run(id)
  expect(workspaces.ensurePersonal('ada').syncMode).toBe('automatic')
  expect(workspaces.getById(id)).toMatchObject({ syncMode: 'automatic', updatedAt: '2020' })
})

test('a local scope never takes the id of another kind of workspace', () => {
  const { workspaces } = openWorkspaces()
  const { id } = workspaces.ensurePersonal('ada')
  // The id is found under the kind 'personal', so the call fails before it inserts anything.
  expect(() => workspaces.ensureLocal(id)).toThrow('Invalid local Workspace scope.')
  const local = workspaces.ensureLocal('workspace_local_folder')
  expect(local).toMatchObject({ kind: 'local_shared', ownerId: null, name: 'Local', syncMode: 'local_only', syncStatus: 'local' })
  expect(workspaces.ensureLocal('workspace_local_folder')).toEqual(local)
})
