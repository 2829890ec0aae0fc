import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test, vi } from 'vitest'
import type { LocalStore } from '../local-store'
import { addTestBlob, openTestStore } from '../test-store'

const SHARED = 'workspace_local_shared'
const video = {
  kind: 'video',
  mimeType: 'video/mp4',
  width: null,
  height: null,
  durationSeconds: null,
  fileName: 'dawn.mp4',
  extension: '.mp4',
}
const storeVideo = (store: LocalStore, facts: object = {}) =>
  store.blobs.writeAssetBuffer({ ...video, data: Buffer.from('film'), generationSource: { source: 'cloud' }, ...facts })

function fileRows(store: LocalStore) {
  return store.blobs.listAssetFileLocations().map(({ id, filePath }) => ({ id, filePath }))
}

test('bytes that are stored again keep their file, and the last writer says what they are', async () => {
  const store = openTestStore({ userId: 'mei' })
  const first = await storeVideo(store)
  expect(first).toMatchObject({ fileName: 'dawn.mp4', sizeBytes: 4, mimeType: 'video/mp4', previewUrl: null })
  const [file, ...others] = fileRows(store)
  expect(others).toEqual([])
  const again = await storeVideo(store, { kind: 'image', mimeType: 'image/png', width: 640, generationSource: { workspaceId: SHARED } })
  expect(again).toMatchObject({ blobHash: first.blobHash, filePath: first.filePath, previewUrl: pathToFileURL(first.filePath).href })
  expect(fileRows(store)).toEqual([file])
  expect(store.blobs.getAssetFile(first.blobHash)).toMatchObject({ kind: 'image', mimeType: 'image/png', width: 640 })

  store.setAccessContext(null)
  expect(store.blobs.getAssetFile(first.blobHash)).not.toBeNull()
  store.db.prepare('DELETE FROM blob_workspace_refs WHERE workspace_id = ?').run(SHARED)
  expect(store.blobs.getAssetFile(first.blobHash)).toBeNull()
  expect(store.blobs.listAccessibleAssetBlobHashes()).toEqual([])
})

test('nothing is recorded when the account changes or may not write meanwhile', async () => {
  const store = openTestStore({ userId: 'mei' })
  const storing = storeVideo(store)
  store.setAccessContext('lin')
  await expect(storing).rejects.toThrow('Desktop account changed while storing an asset.')
  await expect(storeVideo(store, { generationSource: { workspaceId: 'workspace_personal_mei' } })).rejects.toThrow('is not accessible')
  await expect(storeVideo(store, { data: Buffer.alloc(0) })).rejects.toThrow('Generated asset data is empty.')
  let calls = 0
  store.setWorkspaceMediaWriteGuard(() => {
    calls += 1
    if (calls > 1) throw new Error('WORKSPACE_WRITE_REQUIRED')
  })
  await expect(storeVideo(store)).rejects.toThrow('WORKSPACE_WRITE_REQUIRED')
  expect(fileRows(store)).toEqual([])
})

test('what is unknown of a video is read from it, unless it can not be read', async () => {
  const store = openTestStore()
  const probe = vi.fn(async () => ({ width: 1280, height: 720, durationSeconds: 4.2 }))
  store.blobs.setMediaProbe(probe)
  expect(await storeVideo(store, { width: 640 })).toMatchObject({ width: 640, height: 720, durationSeconds: 4.2 })
  store.blobs.setMediaProbe(() => Promise.reject(new Error('No ffmpeg.')))
  expect(await storeVideo(store)).not.toHaveProperty('width')
})

test('reads the newest copy that exists, and follows the copies that are moved', async () => {
  const store = openTestStore()
  const { blobHash, filePath: first } = await storeVideo(store)
  const [second, third] = [join(store.userDataFolder, 'second.mp4'), join(store.userDataFolder, 'third.mp4')]
  const current = () => store.blobs.getAssetFile(blobHash)?.filePath
  writeFileSync(second, 'film')
  store.blobs.registerAssetFilePath(blobHash, second)
  expect(current()).toBe(second)

  rmSync(second)
  expect(current()).toBe(first)
  writeFileSync(third, 'film')
  store.blobs.registerAssetFilePath(blobHash, third)
  store.blobs.replaceAssetFilePath(blobHash, second, third)
  expect(current()).toBe(third)
  expect(fileRows(store)).toHaveLength(2)
  store.blobs.removeAssetFilePath(blobHash, third)
  expect(current()).toBe(first)
  store.db.prepare(`UPDATE asset_files SET availability = 'missing'`).run()
  expect(current()).toBeUndefined()
  expect(() => store.blobs.registerAssetFilePath('sha256:none', third)).toThrow('Asset sha256:none was not found.')
})

test('finds the files of more blobs than fit into one statement', () => {
  const store = openTestStore()
  const hashes = Array.from({ length: 501 }, (_, index) => addTestBlob(store, `image ${index}`))
  expect([...store.blobs.getExistingAssetFileRows(hashes).keys()].sort()).toEqual(hashes.sort())
})
