/*
 * Checks the rules that the store's writes, listeners and accounts keep, against a real database.
 * Changes are gathered by subscribed listeners and compared with the rows and the queue for the
 * cloud, so a test sees both what was told and what was kept. Signing in as 'mei' matters where
 * the queue is checked, because work outside a personal workspace is not queued. Tests about
 * restarts close the store and open a second one on the same folder.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { withDesktopExecutionScope } from './execution-scope'
import { LocalStore } from './local-store'
import { openTestStore, recordChanges } from './test-store'

const SHARED = 'workspace_local_shared'

test('tells one change a scope, after the commit of the outermost write', () => {
  const store = openTestStore()
  const seen: unknown[] = []
  // Recording inTransaction at the moment of the call shows that the listener runs after the
  // commit.
  store.subscribe(({ scope, projectId, projectIds }) => seen.push({ scope, projectId, projectIds, inTransaction: store.db.inTransaction }))
  const [first, second] = store.write(() => {
    const projects = [store.projects.createProject('Dawn'), store.projects.createProject('Dusk')]
    store.canvas.saveCanvasDocument(projects[0]!.id, { windows: [] })
    expect(seen).toEqual([])
    return projects.map(({ id }) => id)
  })
  // Both creations announce 'projects', and their ids are joined into projectIds. The canvas
  // change concerns one project, so it keeps the single projectId. The scopes stand in the order
  // in which they were first touched.
  expect(seen).toEqual([
    { scope: 'projects', projectIds: [first, second], inTransaction: false },
    { scope: 'canvas', projectId: first, inTransaction: false },
  ])
})

test('forgets what a failed part of a write did, announced and queued', () => {
  const store = openTestStore({ userId: 'mei' })
  const changes = recordChanges(store)
  const kept = store.write(() => {
    const project = store.projects.createProject('Dawn')
    // The outer work catches this failure and goes on. The inner write is a nested transaction:
    // its rows are rolled back, and the lists of changes and sync requests are cut to the length
    // they had before it began.
    expect(() =>
      store.write(() => {
        store.settings.setActiveProjectId(project.id)
        store.projects.createProject('Dusk')
        throw new Error('No room.')
      }),
    ).toThrow('No room.')
    return project
  })
  // Had the id of the second project stayed in the list, this would be projectIds with two
  // entries.
  expect(changes).toEqual([{ scope: 'projects', projectId: kept.id }])
  expect(store.projects.listProjects()).toEqual([kept])
  expect(store.settings.getActiveProjectId()).toBeNull()
  expect(store.repositories.syncOperations.listPending(kept.workspaceId).map(({ entityId }) => entityId)).toEqual([kept.id])

  // Here the outermost write fails, so the error leaves before the changes are told and the count
  // stays at one.
  expect(() =>
    store.write(() => {
      store.projects.createProject('Noon')
      throw new Error('No room.')
    }),
  ).toThrow('No room.')
  expect(changes).toHaveLength(1)
})

test('keeps nothing of a write that the database undid by itself', () => {
  const store = openTestStore()
  expect(() =>
    store.write(() => {
      store.projects.createProject('Dawn')
      // Ends the transaction behind the store's back, as SQLite may do on a full disk. A write
      // that joins now would open a transaction of its own and keep 'Dusk' without 'Dawn', so it
      // has to be refused. The outer write fails too, having nothing left to commit.
      store.db.exec('ROLLBACK')
      expect(() => store.projects.createProject('Dusk')).toThrow('The write was undone')
    }),
  ).toThrow()
  expect(store.projects.listProjects()).toEqual([])
})

test('a recovery tells its changes in order once it is complete, and queues nothing for the cloud', () => {
  const store = openTestStore({ userId: 'mei' })
  const changes = recordChanges(store)
  // A recovery that fails drops the changes it held back. It also has to clear its running state,
  // or the second recovery below would be refused.
  expect(() =>
    store.recover(() => {
      store.projects.createProject('Dawn')
      throw new Error('The record is damaged.')
    }),
  ).toThrow('The record is damaged.')
  expect(changes).toEqual([])

  store.recover(() => {
    const { id } = store.projects.createProject('Dawn')
    store.canvas.saveCanvasDocument(id, {})
    store.projects.renameProject(id, 'Dusk')
    expect(changes).toEqual([])
  })
  // Each write in a recovery merges its own changes only, so 'projects' appears three times here
  // instead of once.
  expect(changes.map(({ scope }) => scope)).toEqual(['projects', 'canvas', 'projects', 'projects'])
  // Mei's personal workspace would queue these writes at any other time.
  expect(store.repositories.syncOperations.listPending(store.creationWorkspace().id)).toEqual([])
})

test('a listener that fails hides a change from nobody', () => {
  const store = openTestStore()
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => log.mockRestore())
  // Subscribed before the recording listener, and therefore called first: its error must not keep
  // the change from the next one.
  store.subscribe(() => {
    throw new Error('The window is gone.')
  })
  const changes = recordChanges(store)
  store.projects.createProject('Dawn')
  expect(changes).toHaveLength(1)
  expect(log).toHaveBeenCalledOnce()
})

test('asks the workspace folder before a change of content, and not for settings', () => {
  const store = openTestStore()
  const { id } = store.projects.createProject('Dawn')
  // Set after the project was created, since the creation would have to pass this check as well.
  store.setWorkspaceWriteGuard(() => {
    throw new Error('WORKSPACE_WRITE_REQUIRED')
  })
  expect(() => store.projects.renameProject(id, 'Dusk')).toThrow('WORKSPACE_WRITE_REQUIRED')
  expect(store.requireProject(id).name).toBe('Dawn')
  // Goes through although the content check throws, because settings are written without asking
  // it.
  store.settings.setActiveProjectId(id)
  // The result of a generation that was accepted earlier is kept, with all the changes that are part of it.
  store.write(() => store.projects.renameProject(id, 'Dusk'), 'media')
  // The rename joined the outer write, which had asked the media check alone. By itself it would
  // have been refused as above.
  expect(store.requireProject(id).name).toBe('Dusk')
})

test('a write in steps ends when another account has become active, and leaves later work alone', async () => {
  const store = openTestStore({ userId: 'mei' })
  const greeted: (string | null)[] = []
  // This listener writes while the account is being switched inside the running operation. It is
  // called outside that operation, otherwise its write would fail for the changed account.
  store.onAccessChange(() => store.write(() => void greeted.push(store.getAccessContext().userId)))
  let later: Promise<void> | undefined
  const copying = store.writeInSteps(async () => {
    store.projects.createProject('First step')
    // The timer inherits the operation's async context but fires after the operation has ended, so
    // its write is judged as an independent one and goes to the account active by then, 'lan'.
    later = new Promise((resolve) => setTimeout(resolve)).then(() => void store.projects.createProject('By a timer'))
    await Promise.resolve()
    store.setAccessContext('lan')
    // Refused, because the operation began under 'mei'. The first step was a transaction of its
    // own and stays committed.
    store.projects.createProject('Second step')
  })
  await expect(copying).rejects.toThrow('The active account changed during the Workspace operation.')
  await later
  expect(store.projects.listProjects().map(({ name }) => name)).toEqual(['By a timer'])
  store.setAccessContext('mei')
  expect(store.projects.listProjects().map(({ name }) => name)).toEqual(['First step'])
  expect(greeted).toEqual(['lan', 'mei'])
})

test('an account sees its own personal workspace and the shared one, and creates in its own', () => {
  const store = openTestStore({ userId: 'mei' })
  const own = store.projects.createProject('Dawn')
  expect(own.workspaceId).toBe('workspace_personal_mei')
  expect(store.accessibleWorkspaceIds()).toEqual([SHARED, own.workspaceId])
  // The scope names the workspace for new content. Without it the project would go to the personal
  // workspace, as the one before did.
  const shared = withDesktopExecutionScope({ ownerId: 'mei', workspaceId: SHARED }, () => store.projects.createProject('Dusk'))
  expect(shared.workspaceId).toBe(SHARED)

  store.setAccessContext('lan')
  expect(store.projects.listProjects()).toEqual([shared])
  // A project of another account is reported as not found, the same as if it did not exist.
  expect(() => store.requireProject(own.id)).toThrow(`Project ${own.id} was not found.`)
  expect(() => store.requireExecutionWorkspace(own.workspaceId)).toThrow(`Workspace ${own.workspaceId} is not accessible.`)
  // The scope belongs to 'mei' while 'lan' is active, so even the shared workspace takes no new
  // project through it.
  withDesktopExecutionScope({ ownerId: 'mei', workspaceId: SHARED }, () => {
    expect(() => store.projects.createProject('For another account')).toThrow('The active account changed')
  })
})

test('names who generates where, and refuses the cloud to a signed-out user', () => {
  const store = openTestStore()
  expect(() => store.resolveGenerationOwnership(undefined, 'cloud_account')).toThrow('Authentication is required for cloud generation.')
  // Without a workspace id the place for new content is used, which is the shared workspace for a
  // signed-out user. Nobody is billed for generation with own keys, so billingOwnerId is null.
  expect(store.resolveGenerationOwnership(undefined, 'local_byok')).toEqual({
    workspaceId: SHARED,
    targetWorkspaceKind: 'local_shared',
    actorType: 'anonymous',
    actorId: null,
    billingOwnerId: null,
  })
  store.setAccessContext('mei')
  expect(store.resolveGenerationOwnership(SHARED, 'cloud_account')).toMatchObject({
    workspaceId: SHARED,
    actorId: 'mei',
    billingOwnerId: 'mei',
  })
})

test('the choice between the cloud and own providers outlives a restart, and starts afresh with another account', () => {
  const store = openTestStore({ userId: 'mei' })
  const changes = recordChanges(store)
  expect(store.settings.getGenerationSettings().cloudGenerationDefaultEnabled).toBe(true)
  store.settings.setCloudGenerationDefault(false)
  // The account is the same as before, so this returns early: no second 'settings' change, and the
  // choice made above is not touched.
  store.setAccessContext('mei')
  expect(changes).toEqual([{ scope: 'settings' }])
  store.close()

  // The closed store serves as the options, as it still carries its userDataFolder. The new one
  // opens the same database.
  const reopened = new LocalStore(store)
  try {
    // A fresh store has no account yet, so this changes nothing. Signing in as 'mei' next does
    // count as a switch, and must still not overwrite the stored choice.
    reopened.setAccessContext(null)
    reopened.setAccessContext('mei')
    expect(reopened.settings.getGenerationSettings().cloudGenerationDefaultEnabled).toBe(false)
    reopened.setAccessContext('lan')
    expect(reopened.settings.getGenerationSettings().cloudGenerationDefaultEnabled).toBe(true)
  } finally {
    reopened.close()
  }
})

test('repairs at opening what the previous process left behind', () => {
  const store = openTestStore({ userId: 'mei' })
  const world = store.repositories.worlds.createWorld({ name: 'Moon harbour' })
  const project = store.projects.createProjectFromWorld('Dawn', world.id)
  const { syncOperations, worlds, generationTasks } = store.repositories
  const [operation] = syncOperations.listPending(project.workspaceId)
  // Leaves the operation in the middle of a push, as a process that ends there would.
  syncOperations.markPushing([operation!.id])
  // Archiving through the repository leaves the project pointing to a world that is no longer
  // active.
  worlds.archiveWorld(world.id)
  generationTasks.create('task_1', 'image', {}, store.resolveGenerationOwnership(undefined, 'local_byok'))
  store.close()

  // The constructor makes the repairs before an account is set, so they cover the records of every
  // account. Signing in is needed afterwards to read the project.
  const reopened = new LocalStore(store)
  try {
    reopened.setAccessContext('mei')
    expect(reopened.repositories.syncOperations.require(operation!.id)).toMatchObject({ status: 'failed', deliveryUncertain: true })
    expect(reopened.requireProject(project.id).activeWorldId).toBeNull()
    expect(reopened.repositories.generationTasks.require('task_1').status).toBe('failed')
  } finally {
    reopened.close()
  }
})
