import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { isOnline } from '../../platform/network'
import { openTestCloud } from '../test-cloud'

vi.mock('../../platform/network', async (original) => ({ ...(await original<object>()), isOnline: vi.fn<() => boolean>(() => true) }))

const REQUEST = { prompt: 'A quay at dawn', generationMode: 'cloud', resolution: '1K' } as const

test.for(['target', 'batch'] as const)('a reference that is moved as its upload begins is sent from its new place (%s)', async (way) => {
  const { ask, cloud, store, sent, addPicture } = await openTestCloud()
  cloud.assets.uploadWay = way
  const blobHash = await addPicture('Mei')
  const file = store.blobs.getAssetFile(blobHash)!
  const stale = { ...file, filePath: join(store.userDataFolder, 'gone.png') }
  let isMoved = false
  vi.spyOn(store.blobs, 'getAssetFile').mockImplementation(() => {
    if (isMoved || sent('upload-init').length === 0) return file
    isMoved = true
    return stale
  })
  expect(await ask('generateImage', { ...REQUEST, referenceImages: [{ blobHash }] })).toHaveProperty('imageUrl')
  expect([isMoved, cloud.assets.all[0]!.isComplete]).toEqual([true, true])
})

test('a task that the service lost sight of is resumed once a minute, and no more where the service cannot', async () => {
  const { ask, cloud, sent } = await openTestCloud()
  const body = { status: 'submitted', resume_available: true, provider_task_id: 'provider-1' }
  cloud.faults.at('poll', { kind: 'fail', status: 200, body }, { times: 90 })
  cloud.faults.at('resume', { kind: 'fail', status: 503 })
  cloud.faults.at('resume', { kind: 'fail', status: 200, body: { enqueued: true } })
  cloud.faults.at('resume', { kind: 'fail', status: 404 })
  expect(await ask('generateImage', REQUEST)).toHaveProperty('imageUrl')
  expect(sent('resume').map(({ json }) => json.provider_task_id)).toEqual(Array(3).fill('provider-1'))
})

test('going offline ends a request that hangs, and nothing is submitted', async () => {
  const { ask, cloud, credential, sent } = await openTestCloud()
  // The same service, under a name that doesn't count as this computer.
  credential.baseUrl = cloud.origin.replace('127.0.0.1', '[::ffff:127.0.0.1]')
  cloud.faults.at('prepare', { kind: 'stall' })
  const outcome = ask('generateImage', REQUEST)
  await vi.waitUntil(() => sent('prepare').length > 0)
  vi.mocked(isOnline).mockReturnValue(false)
  onTestFinished(() => void vi.mocked(isOnline).mockReturnValue(true))
  expect(await outcome).toContain('[CLOUD_TASK_NOT_SUBMITTED]')
  expect([sent('prepare').length, sent('submit-image')]).toEqual([1, []])
})
