import { createHash, randomBytes } from 'node:crypto'
import { existsSync, writeFileSync } from 'node:fs'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { readReferenceFileDetail } from '#schema/generation/error-details'
import type { WorldBundle } from '#schema/records/world'
import { openTestCloud } from '../test-cloud'
import { normalizeCloudImageReferences } from './cloud-references'
import { ImageUploadCache } from './image-upload-cache'
import { resolveCloudWorldReferences } from './world-references'

const attachment = (parentId: string, id: string, role: string, day: number) => ({
  parentId,
  id,
  role,
  blobHash: id,
  createdAt: `2026-01-0${day}`,
})
const WORLD = {
  characters: [{ id: 'mei', revision: 4, primarySheetBlobHash: 'sheet', voiceProfile: {} }],
  characterAssets: [attachment('mei', 'sheet', 'character_sheet', 1), attachment('mei', 'newer', 'character_sheet', 2)],
  scenes: [{ id: 'quay', revision: 4 }],
  sceneAssets: [
    attachment('quay', 'old', 'reference', 1),
    attachment('quay', 'main', 'reference', 2),
    attachment('quay', 'photo', 'generation_reference', 3),
  ],
  props: [{ id: 'key', revision: 4, status: 'deleted' }],
} as unknown as WorldBundle
const PICKED = { blobHash: 'gone', worldId: 'world', worldEntityType: 'scene', worldEntityId: 'quay', worldEntityRevision: 1 } as const
const MEI = { worldEntityType: 'character', worldEntityId: 'mei' } as const
const resolve = (change: object) => resolveCloudWorldReferences(normalizeCloudImageReferences([{ ...PICKED, ...change }]), () => WORLD)

test.for([
  ['the picked picture while it is there', { worldAttachmentId: 'old' }, 'old'],
  ["a scene's main picture, and not the user's inspiration", {}, 'main'],
  ["a character's primary sheet", MEI, 'sheet'],
] as const)('a world reference sends %s', ([, change, blobHash]) => {
  expect(resolve(change)).toMatchObject([{ blobHash, worldAttachmentId: blobHash, worldEntityRevision: 4 }])
})

test.for([
  ['WORLD_REFERENCE_IDENTITY_INCOMPLETE', { worldEntityRevision: undefined }],
  ['WORLD_LOCAL_ASSET_DELETED', { worldEntityType: 'prop', worldEntityId: 'key' }],
  ['WORLD_LOCAL_VOICE_PROFILE_MISSING', { ...MEI, referenceRole: 'audio' }],
] as const)('a world reference fails with %s', ([code, change]) => {
  expect(() => resolve(change)).toThrow(code)
})

test('a large phone photo is sent as an upright, smaller copy, and a spoilt copy is made again', async () => {
  const { ask, cloud, store } = await openTestCloud()
  const content = await sharp(randomBytes(1200 * 800 * 3), { raw: { width: 1200, height: 800, channels: 3 } })
    .withMetadata({ orientation: 6 })
    .jpeg({ quality: 100, chromaSubsampling: '4:4:4' })
    .toBuffer()
  const photo = await store.assets.storeGeneratedMedia({
    kind: 'image',
    content,
    mimeType: 'image/jpeg',
    fileName: 'a.jpg',
    generationSource: {},
  })
  await ask('generateImage', { prompt: 'A quay', generationMode: 'cloud', windowId: 'node', resolution: '1K', referenceImages: [photo] })
  const { bytes, facts } = cloud.assets.all[0]!
  expect(await sharp(bytes).metadata()).toMatchObject({ format: 'webp', width: 800, height: 1200 })
  expect(facts.origin_json).toMatchObject({ originalBlobHash: photo.blobHash })

  const full = new ImageUploadCache(`${store.userDataFolder}/cache/image-uploads-v1`, { bytes: 0, entries: 0 })
  const acquire = () => full.acquire(photo.blobHash, photo.filePath, photo.sizeBytes)
  const first = await acquire()
  writeFileSync(first.copy!.filePath, 'spoilt')
  const second = await acquire()
  expect(second.copy!.hash).toBe(`sha256:${createHash('sha256').update(bytes!).digest('hex')}`)
  await Promise.all([first.release(), first.release()])
  expect(existsSync(second.copy!.filePath)).toBe(true)
  await second.release()
  expect(existsSync(second.copy!.filePath)).toBe(false)
})

test.for(['generateImage', 'generateVideo'] as const)(
  '%s names a picture that is too large, before the cloud has a task',
  async (request) => {
    const { ask, sent, store } = await openTestCloud()
    const content = Buffer.concat([
      await sharp({ create: { width: 400, height: 400, channels: 3, background: 'red' } })
        .png()
        .toBuffer(),
      Buffer.alloc(10 * 1024 * 1024),
    ])
    const file = { kind: 'image', content, mimeType: 'image/png', fileName: 'Pier.png', generationSource: {} } as const
    const { blobHash } = await store.assets.storeGeneratedMedia(file)
    const order = { prompt: 'A quay', generationMode: 'cloud', referenceImages: [{ blobHash, label: 'Pier' }] }
    const { name, limitMegabytes } = readReferenceFileDetail(String(await ask(request, order)))!
    expect([name, limitMegabytes, sent('prepare')]).toEqual(['Pier', 10, []])
  },
)

test("a picture is put into the provider's library once", async () => {
  const { ask, addPicture, sent } = await openTestCloud()
  const picture = [await addPicture('Mei'), 'image']
  expect(await ask('getBaiduReferenceAssetStatus', ...picture)).toBe(false)
  expect(await ask('registerBaiduReferenceAsset', ...picture)).toEqual(await ask('registerBaiduReferenceAsset', ...picture))
  expect([await ask('getBaiduReferenceAssetStatus', ...picture), sent('upload').length]).toEqual([true, 1])
})
