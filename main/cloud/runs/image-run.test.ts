import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { imageGenerationBatchCandidates } from '#schema/generation/image-batch'
import type { GeneratedImageAsset } from '#schema/generation/results'
import type { Fault } from '../../../stand-ins/faults'
import { withDesktopExecutionScope } from '../../store'
import { openTestCloud } from '../test-cloud'

const REQUEST = { prompt: 'A quay at dawn', generationMode: 'cloud', resolution: '1K', runId: 'run-1', windowId: 'node-1' } as const
const refused = (status: number): Fault => ({ kind: 'fail', status })

test.for(['target', 'batch'] as const)('references go up once and keep their order (%s)', async (uploadWay) => {
  const { ask, cloud, sent, addPicture } = await openTestCloud()
  cloud.assets.uploadWay = uploadWay
  const [first, second, third] = await Promise.all(['1', '2', '3'].map((label) => addPicture(label)))
  await ask('generateImage', { ...REQUEST, referenceImages: [{ blobHash: second }] })
  const referenceImages = [{ blobHash: first, label: '码头' }, { blobHash: second }, { blobHash: third, label: 'shot 1?x=y' }]
  await ask('generateImage', { ...REQUEST, runId: 'run-2', referenceImages })

  const assetIds = sent('submit-image')[1]!.json.asset_ids as string[]
  expect(assetIds.map((id) => cloud.assets.find(id).facts.source_blob_hash)).toEqual([first, second, third])
  expect(sent('upload-init')[1]!.json.items).toMatchObject([{ file_name: 'reference-1.png' }, { file_name: 'shot-1.png' }])
})

test('all images of a task are stored and bound before the service is told', async () => {
  const { ask, cloud, store, user, credential, logged } = await openTestCloud()
  const image = (await ask('generateImage', { ...REQUEST, cloudModelId: 'image-model-youchuan-8-2' })) as GeneratedImageAsset

  const hashes = imageGenerationBatchCandidates(image.generationSource).map(({ blobHash }) => blobHash)
  expect(cloud.assets.all.map(({ materializedAs }) => materializedAs)).toEqual(hashes)
  expect(hashes.map((hash) => store.cloudAssetBindings.getCloudAssetBinding(hash, user.id)?.cloudAssetId)).toEqual(
    cloud.assets.all.map(({ id }) => id),
  )
  expect(cloud.requests.map(({ step }) => step).slice(-4)).toEqual(Array(4).fill('acknowledge'))
  expect(image).toMatchObject({ blobHash: hashes[0], model: 'Image Quartet', width: 1024, generationSource: { billingOwnerId: user.id } })
  expect(logged()).not.toMatch(new RegExp(`${credential.token}|signature=`))
})

test.for<[string, Fault, number, string, number]>([
  ['prepare', refused(503), 4, 'CLOUD_TASK_NOT_SUBMITTED', 0],
  ['submit-image', refused(502), 1, 'CLOUD_REQUEST_TIMEOUT', 0],
  ['submit-image', { kind: 'cut', when: 'after' }, 1, 'CLOUD_NETWORK_ERROR', 1],
  ['poll', refused(503), 99, 'CLOUD_REQUEST_TIMEOUT', 1],
  ['download', refused(404), 99, 'CLOUD_ASSET_RECOVERY_EXHAUSTED', 1],
  ['download', refused(403), 99, 'CLOUD_ASSET_RECOVERY_EXHAUSTED', 1],
  ['signed-url', { kind: 'cut', when: 'before' }, 99, 'CLOUD_NETWORK_ERROR', 1],
])('%s meets %j %i times: %s', async ([step, fault, times, code, charges]) => {
  const { ask, cloud, sent } = await openTestCloud()
  cloud.faults.at(step, fault, { times })
  expect(await ask('generateImage', REQUEST)).toContain(`[${code}]`)
  expect(cloud.ledger.charges).toHaveLength(charges)
  expect(sent('submit-image').length).toBeLessThan(2)
})

test('an image gets through faults that pass', async () => {
  const { ask, cloud, events, sent } = await openTestCloud()
  cloud.faults.at('prepare', { kind: 'cut', when: 'after' })
  cloud.faults.at('poll', refused(503), { times: 5 })
  cloud.faults.at('download', refused(404), { times: 5 })
  cloud.faults.at('download', { kind: 'cut', when: 'midway' })
  cloud.faults.at('acknowledge', refused(500), { times: 4 })
  expect(await ask('generateImage', REQUEST)).toHaveProperty('blobHash', sent('acknowledge')[0]!.json.blob_hash)
  expect(cloud.tasks.all).toHaveLength(1)
  expect(events.find(({ stage }) => stage === 'waiting_for_service')).toMatchObject({ providerStatus: 'http_503', pollAttempt: 5 })
})

test('a service that refuses to look for a task again costs the user no picture', async () => {
  const { ask, cloud, sent } = await openTestCloud()
  const lost = { status: 'submitted', stage: 'provider_status_unknown' }
  cloud.faults.at('poll', { kind: 'fail', status: 200, body: lost }, { times: 30 })
  cloud.faults.at('resume', { kind: 'fail', status: 409, body: { code: 'RESOURCE_CONFLICT' } }, { times: 99 })
  expect(await ask('generateImage', REQUEST)).toHaveProperty('imageUrl')
  expect(sent('resume')).toHaveLength(1)
})

test('bytes that are not the announced ones are never stored', async () => {
  const { ask, cloud, store, sent } = await openTestCloud()
  const spoil = vi.waitUntil(() => cloud.assets.all[0]).then(({ bytes }) => bytes!.fill(0, 100, 200))
  cloud.faults.at('download', { kind: 'stall', until: spoil })
  expect(await ask('generateImage', REQUEST)).toContain('SHA-256 verification failed')
  expect([store.blobs.listAccessibleAssetBlobHashes(), readdirSync(join(store.assetRoot, 'incoming')), sent('acknowledge')]).toEqual([
    [],
    [],
    [],
  ])
})

test('a resumed task is fetched when it was submitted, and closed when it was not', async () => {
  const { ask, cloud, start } = await openTestCloud()
  cloud.faults.at('submit-image', { kind: 'cut', when: 'after' })
  cloud.faults.at('submit-image', { kind: 'cut', when: 'before' })
  await ask('generateImage', REQUEST)
  await ask('generateImage', { ...REQUEST, runId: 'run-2' })
  const [paid, pending] = cloud.tasks.all
  expect(await start().ask('generateImage', { ...REQUEST, cloudTaskId: paid!.id })).toHaveProperty('imageUrl')
  expect(await start().ask('generateImage', { ...REQUEST, runId: 'run-2', cloudTaskId: pending!.id })).toContain(
    '[CLOUD_TASK_NOT_SUBMITTED]',
  )
  expect(cloud.ledger.charges).toHaveLength(1)
})

test('refusals of the service reach the user by their own codes', async () => {
  const { ask, cloud, account, credential } = await openTestCloud()
  expect(await ask('generateImage', { ...REQUEST, prompt: 'A forbidden city' })).toMatch(/POLICY_BLOCKED.*TERMS=\["forbidden"\]$/s)
  cloud.tasks.failNextTask('GENERATION_COPYRIGHT_REJECTED', 'No.')
  expect(await ask('generateImage', { ...REQUEST, runId: 'run-2' })).toContain('[GENERATION_COPYRIGHT_REJECTED]')

  await ask('getCloudGenerationAccount')
  cloud.catalogue.changePrices('image-model-1', { '1K': 50 })
  expect(await ask('generateImage', { ...REQUEST, runId: 'run-3' })).toContain('[GENERATION_PRICE_CHANGED]')
  expect(await ask('getCloudGenerationAccount')).toMatchObject({ balanceCredits: 1000, imageCreditsByResolution: { '1K': 50 } })

  credential.token = 'expired'
  await ask('generateImage', { ...REQUEST, runId: 'run-4' })
  expect(account.invalidateCredential).toHaveBeenCalledExactlyOnceWith('expired')
})

test('an upload path that would lead to another host gets nothing', async () => {
  const { ask, cloud, addPicture } = await openTestCloud()
  const body = { assets: [{ id: 'asset_1' }], upload: { method: 'POST', path: '@elsewhere.example/v1/upload' } }
  cloud.faults.at('upload-init', { kind: 'fail', status: 200, body })
  expect(await ask('generateImage', { ...REQUEST, referenceImages: [{ blobHash: await addPicture('1') }] })).toContain(
    'must begin with /v1/',
  )
})

test('only the requests of a remote command carry its cap', async () => {
  const { provider, store, user, sent } = await openTestCloud()
  const scope = { ownerId: user.id, workspaceId: store.creationWorkspace().id, remoteCommandId: 'command-1', remoteCreditCap: 0 }
  await withDesktopExecutionScope(scope, () => provider.generateImage(REQUEST, () => {}))
  await provider.generateImage({ ...REQUEST, runId: 'run-2' }, () => {})
  expect(sent('submit-image').map(({ headers }) => headers['x-tovan-remote-credit-cap'])).toEqual(['0', undefined])
})
