import { expect, onTestFinished, test, vi } from 'vitest'
import { AccountLocalStoreManager, type EarlierAccountStores } from './account-store-manager'
import { openTestStore } from './test-store'

/**
 * One import the manager is waiting for. `finish` and `fail` settle the very promise that its
 * switch awaits.
 */
interface Import {
  userId: string
  finish(moved: boolean): void
  fail(error: Error): void
}

/** The imports of earlier stores end when the test says so. */
function openManager(earlierStores: Partial<EarlierAccountStores> = {}) {
  // Only the folder of this store is used on. It is closed first because the manager opens its own
  // store there.
  const prepared = openTestStore()
  prepared.close()
  const imports: Import[] = []
  const manager = new AccountLocalStoreManager({
    userDataFolder: prepared.userDataFolder,
    earlierStores: {
      // Null equals no account key, so by default an activation goes the way of the import, which
      // the tests can hold up.
      readUnifiedAdoption: async () => null,
      legacyAccountPaths: (_folder, userId) => ({ accountKey: `key_${userId}`, databasePath: `/earlier/${userId}` }),
      finalizeAdoptedAccountStore: () => true,
      importLegacyAccountStore: ({ userId }) => new Promise((finish, fail) => imports.push({ userId, finish, fail })),
      quarantineAdoptedAccountStore: () => {},
      ...earlierStores,
    },
  })
  onTestFinished(() => manager.close())
  const users: (string | null)[] = []
  // Withdrawing a store that is signed out already must not be announced, since the tests expect
  // lists without null.
  manager.store.onAccessChange(() => users.push(manager.store.getAccessContext().userId))
  const nextImport = async (userId: string) => {
    // An import starts only some promise steps after `activate`, so it has to be waited for.
    // Comparing the user keeps an older import from being taken for the new one.
    await vi.waitFor(() => expect(imports.at(-1)?.userId).toBe(userId))
    return imports.at(-1)!
  }
  return { manager, imports, users, nextImport }
}

test('the store goes to the last account that was asked for, and to none before it', async () => {
  const { manager, users, nextImport } = openManager()
  const first = manager.activate('mei')
  const importOfMei = await nextImport('mei')
  const second = manager.activate('lan')
  const third = manager.activate('kai')
  // By now the epoch is 3. Mei's switch has epoch 1 and gives up after its import, Lan's has 2 and
  // ends before importing anything, and Kai's has 3 and gets the store.
  importOfMei.finish(false)
  ;(await nextImport('kai')).finish(false)
  // Overtaken activations resolve as well; they don't reject.
  await Promise.all([first, second, third])
  expect(users).toEqual(['kai'])
  expect(manager.getActiveUserId()).toBe('kai')
})

test('activates an account once, however often it is asked for', async () => {
  const { manager, imports, nextImport } = openManager()
  const activation = manager.activate('mei')
  expect(manager.activate('mei')).toBe(activation)
  ;(await nextImport('mei')).finish(false)
  await activation
  // The activation is over, so this call takes the other shortcut, the one for the account that is
  // active already.
  await manager.activate('mei')
  expect(imports).toHaveLength(1)
  // The import answered false, so no snapshot of the workspace was queued.
  expect(manager.store.repositories.syncOperations.listPending(manager.store.creationWorkspace().id)).toEqual([])
})

test('signing out during an activation leaves the store signed out', async () => {
  const { manager, users, nextImport } = openManager()
  const activation = manager.activate('mei')
  const running = await nextImport('mei')
  manager.deactivate()
  // True would queue a snapshot, but the sign-out raised the epoch, so the answer is dropped.
  running.finish(true)
  await activation
  expect(users).toEqual([])
  expect(manager.getActiveUserId()).toBeNull()
})

test('a failed import leaves the store signed out and the next activation free to work', async () => {
  const { manager, nextImport } = openManager()
  const failing = manager.activate('mei')
  ;(await nextImport('mei')).fail(new Error('The earlier store is damaged.'))
  await expect(failing).rejects.toThrow('The earlier store is damaged.')
  expect([manager.getActiveUserId(), manager.store.getAccessContext().userId]).toEqual([null, null])
  // The failed switch is the link before this one in the chain. This activation works only because
  // the chain swallows the error that the first caller received.
  const next = manager.activate('lan')
  ;(await nextImport('lan')).finish(false)
  await next
  expect(manager.getActiveUserId()).toBe('lan')
})

test('finishes the adoption of the account’s earlier store, and queues what came with it for the cloud', async () => {
  const adopted: unknown[] = []
  const { manager, imports } = openManager({
    readUnifiedAdoption: async () => ({ accountKey: 'key_mei', sourceSnapshotSha256: 'abc' }),
    // The database is split off so that `adopted` holds plain values that can be compared.
    finalizeAdoptedAccountStore: ({ db, ...adoption }) => {
      adopted.push(adoption)
      const { workspaces } = manager.store.repositories
      const insert = `INSERT INTO projects (id, workspace_id, name, document_storage_key, created_at, updated_at) VALUES ('old', ?, 'Dawn', 'key', '', '')`
      // The adoption runs before the store is opened to the account, so the workspace is looked up
      // by the user's id.
      db.prepare(insert).run(workspaces.ensurePersonal('mei').id)
      return true
    },
  })
  await manager.activate('mei')
  expect(adopted).toEqual([{ userId: 'mei', accountKey: 'key_mei', sourceDatabasePath: '/earlier/mei', sourceSnapshotSha256: 'abc' }])
  expect(imports).toEqual([])
  const queued = manager.store.repositories.syncOperations.listPending(manager.store.creationWorkspace().id)
  expect(queued.map(({ entityId }) => entityId)).toEqual(['old'])
})

test('gives the characters of the account the voices that fit them by now', async () => {
  const { manager } = openManager({ importLegacyAccountStore: async () => false })
  await manager.activate('mei')
  const { worlds } = manager.store.repositories
  const { id } = worlds.createCharacter(worlds.createWorld({ name: 'Moon harbour' }).id, { name: 'Lin', gender: 'male' })
  // Without signing out, the next call would return at once and the repair of the voices would not
  // run.
  manager.deactivate()
  await manager.activate('mei')
  expect(worlds.requireCharacter(id).voiceProfile).toMatchObject({ gender: 'male', bindingSource: 'automatic' })
})
