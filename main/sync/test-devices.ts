import { onTestFinished, vi } from 'vitest'
import { PASSWORD, testAccount } from '../account/test-account'
import { openTestStore } from '../store/test-store'
import { PersonalSyncService } from './personal-sync-service'

export type TestDevice = Awaited<ReturnType<typeof openTestDevices>>['home']

/** Two computers on which one account is signed in, and the cloud between them. */
export async function openTestDevices() {
  const { cloud, start } = await testAccount()
  const warnings = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => warnings.mockRestore())

  async function openDevice() {
    const [account, store] = [await start(), openTestStore()]
    async function signIn(username: string) {
      await account.authenticate({ path: '/v1/auth/login', body: { username, password: PASSWORD } })
      store.setAccessContext(cloud.accounts.find('username', username)!.id)
    }
    await signIn('lan')
    const service = new PersonalSyncService({ store, account })
    return { store, account, service, signIn, sync: (pull = true) => service.synchronizePersonalWorkspace(pull) }
  }

  const count = (step: string) => cloud.requests.filter((request) => request.step === step).length

  /** Holds the next request of that step which `work` makes, while `meanwhile` runs. */
  async function during<Result>(step: string, work: () => Promise<Result>, meanwhile: () => unknown): Promise<Result> {
    const before = count(step)
    cloud.faults.at(step, {
      kind: 'stall',
      until: vi.waitUntil(() => count(step) > before, { interval: 5 }).then(meanwhile),
    })
    return work()
  }
  return { cloud, count, during, openDevice, home: await openDevice(), studio: await openDevice() }
}

/** A project in a world, with a shot in a scene, on both devices. */
export async function shareProject() {
  const devices = await openTestDevices()
  const { store } = devices.home
  const worldId = store.worlds.createWorld({ name: 'Harbour' }).id
  const sceneId = store.worlds.createScene(worldId, { name: 'Quay' }).id
  const { id } = store.projects.createProjectFromWorld('Dawn', worldId)
  const showId = store.production.createShow({ projectId: id, worldId, title: 'Tides' }).id
  const episodeId = store.production.upsertEpisode({ projectId: id, showId, title: 'One' }).id
  const shotId = store.production.createShot(episodeId, { index: 0, prompt: 'Gulls rise', sceneId }).id
  store.canvas.saveCanvasDocument(id, { text: 'first' })
  await devices.home.sync()
  await devices.studio.sync()
  return {
    ...devices,
    ...{ id, worldId, sceneId, episodeId, shotId },
    write: ({ store }: TestDevice, text: string, more = {}) => store.canvas.saveCanvasDocument(id, { text, ...more }),
    read: ({ store }: TestDevice) => store.canvas.getCanvasDocument(id)?.text,
    status: ({ store }: TestDevice) => store.sync.getPersonalSyncStatus('project', id),
  }
}

/** The same numbers from 0 to 1 for the same seed. */
export function createRandom(seed: number): () => number {
  let state = seed
  return () => {
    state = (state * 48_271) % 2_147_483_647
    return state / 2_147_483_647
  }
}
