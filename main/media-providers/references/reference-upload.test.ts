/*
 * Exercises reference uploads at two levels. The first test sends an image through the uploader
 * that chooseUploader picks, against a test cloud that is told to fail. The others call
 * uploadDirectTaskReferenceBatch through the batch helper, whose stub callbacks stand in for the
 * service and record the stages.
 */
import { expect, test } from 'vitest'
import { requestsOf, startTestProviders } from '../test-providers'
import { chooseUploader } from './choose-uploader'
import { type DirectTaskReferenceBatchOptions, type TaskUploadTarget, uploadDirectTaskReferenceBatch } from './direct-task-upload'

const INPUT = { kind: 'image', mimeType: 'image/png', fileName: 'a.png', data: Buffer.alloc(2000, 1) } as const

test('a batch request is repeated under one client id, and a refused send is not', async () => {
  const { services, cloud } = await startTestProviders({ hasUploadService: true })
  const uploader = await chooseUploader(services)
  // Two failures wait on the batch route, yet the call must still end with its one address.
  cloud.faults.at('upload-batch', { kind: 'fail', status: 503 })
  cloud.faults.at('upload-batch', { kind: 'cut', when: 'midway' })
  expect(await uploader.uploadReferences([INPUT])).toHaveLength(1)
  // The set collapses equal ids, so a size of 1 means that no repeat came with a new one.
  expect(new Set(requestsOf(cloud, 'upload-batch').map(({ headers }) => headers['x-tovan-client-id'])).size).toBe(1)

  cloud.faults.at('upload', { kind: 'fail', status: 403 })
  await expect(uploader.uploadReferences([INPUT])).rejects.toThrow('Platform reference upload failed (HTTP 403).')
  // One send from the first call and one that got the 403: a repeat would make it three.
  expect(requestsOf(cloud, 'upload')).toHaveLength(2)
})

/**
 * The stubs succeed at once, and more is spread last so that a test can replace any of them. The
 * steps array fills while the batch runs, so read it after awaiting done.
 */
function batch(targets: TaskUploadTarget[], more: Partial<DirectTaskReferenceBatchOptions<TaskUploadTarget>>) {
  const steps: string[] = []
  const done = uploadDirectTaskReferenceBatch({
    targets,
    fileSizes: [],
    timeoutMs: 60_000,
    onStage: ({ stage, assetId }) => steps.push(`${stage} ${assetId}`),
    isTransient: () => false,
    isPending: () => false,
    refresh: async (id) => ({ asset_id: id }),
    complete: async () => {},
    upload: async () => {},
    ...more,
  })
  return { steps, done }
}

test('an address that is about to expire is renewed, and a failed send counts when the service confirms it', async () => {
  const expiring = { asset_id: 'a', upload: { expires_at: new Date(Date.now() + 20_000).toISOString() } }
  // Target b is marked as uploaded and so adds no steps. The send of a fails, but complete
  // resolves, and that is enough for the batch to succeed.
  const { steps, done } = batch([expiring, { asset_id: 'b', uploaded: true }], { upload: () => Promise.reject(new Error('Reset')) })
  await done
  expect(steps).toEqual(['refresh a', 'upload a', 'verify a'])
})

test('the first failure stops the other sends and is the one that is thrown', async () => {
  const { done } = batch([{ asset_id: 'a' }, { asset_id: 'slow' }], {
    // The slow send settles only when its signal is aborted, while a gets through its send at once
    // and fails in complete.
    upload: async ({ asset_id: id }, signal) => id === 'slow' && new Promise((resolve) => signal.addEventListener('abort', resolve)),
    complete: (id) => Promise.reject(new Error(`Refused ${id}`)),
  })
  await expect(done).rejects.toThrow('Refused a')
})
