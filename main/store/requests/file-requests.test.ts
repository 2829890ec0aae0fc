import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test, vi } from 'vitest'
import { addTestBlob } from '../test-store'
import { openTestRequests } from './test-requests'

function openFiles(options?: Parameters<typeof openTestRequests>[0]) {
  const requests = openTestRequests(options)
  const write = (name: string, content: string | Buffer = name) => {
    const path = join(requests.store.userDataFolder, name)
    writeFileSync(path, content)
    return path
  }
  return { ...requests, write }
}

const picture = (format: 'png' | 'jpeg' | 'webp', orientation?: number) =>
  sharp({ create: { width: 30, height: 20, channels: 3, background: 'teal' } })
    .withMetadata({ orientation })
    .toFormat(format)
    .toBuffer()

test('takes the files that the user gave this window, and tells which of them failed', async () => {
  const { localStore, give, write, store, openPage } = openFiles()
  const [one, two] = [write('one.txt'), write('two.png')]
  const missing = join(store.userDataFolder, 'gone.txt')
  await give(one, two, missing)
  const { assets, failed } = await localStore.importAssetFilePaths([one, missing, two], { kind: 'note', extensions: ['txt', '.PNG'] })
  expect(assets).toMatchObject([
    { fileName: 'one.txt', kind: 'note' },
    { fileName: 'two.png', kind: 'note' },
  ])
  expect(failed).toEqual([{ fileName: 'gone.txt', message: expect.stringContaining('ENOENT') }])
  await expect(openPage().localStore.importAssetFilePaths([one])).rejects.toThrow('one.txt was neither dropped on this window')
})

test('each dialog begins where the user last found a file', async () => {
  const { localStore, dialogs, write, store } = openFiles()
  mkdirSync(join(store.userDataFolder, 'voices'))
  dialogs.answers.push([write('voices/lin.wav')], [], [write('mo.wav')])
  const extensions = ['wav']
  expect(await localStore.importAssetFile({ extensions })).toMatchObject({ fileName: 'lin.wav', kind: 'audio' })
  expect(await localStore.importAssetFile({ extensions: 'wav' as never })).toBeNull()
  await localStore.importAssetFile()
  expect(dialogs.shown).toEqual([
    { pick: 'file', filters: [{ name: expect.objectContaining({ en: 'Assets' }), extensions }] },
    { pick: 'file', defaultPath: join(store.userDataFolder, 'voices') },
    { pick: 'file', defaultPath: join(store.userDataFolder, 'voices') },
  ])
})

test('images on a canvas are what their bytes say, and stand upright', async () => {
  const { localStore, give, write, store } = openFiles()
  const { id: projectId } = await localStore.createProject('Dawn')
  mkdirSync(join(store.userDataFolder, 'folder.png'))
  const files = [
    { windowId: 'renamed', filePath: write('sea.webp', await picture('png')) },
    { windowId: 'turned', filePath: write('pier.JPG', await picture('jpeg', 6)) },
    { windowId: 'unturned', filePath: write('dock.webp', await picture('webp', 6)) },
    { windowId: 'text', filePath: write('text.png') },
    { windowId: 'folder', filePath: join(store.userDataFolder, 'folder.png') },
    { windowId: 'page', filePath: write('page.svg') },
  ]
  await give(...files.map(({ filePath }) => filePath))
  const failed = (windowId: string, fileName: string, errorCode: string) => ({ status: 'failed', windowId, fileName, errorCode })
  const { items } = await localStore.importCanvasExternalMedia({ projectId, files })
  expect(items).toEqual([
    { status: 'imported', windowId: 'renamed', media: expect.objectContaining({ mimeType: 'image/png', width: 30, height: 20 }) },
    { status: 'imported', windowId: 'turned', media: expect.objectContaining({ mimeType: 'image/jpeg', width: 20, height: 30 }) },
    { status: 'imported', windowId: 'unturned', media: expect.objectContaining({ width: 30, height: 20 }) },
    failed('text', 'text.png', 'invalid_media'),
    failed('folder', 'folder.png', 'read_failed'),
    failed('page', 'page.svg', 'unsupported_format'),
  ])
})

test('a sound that finds no room on the drive counts as readable', async () => {
  const media = { probeCanvasExternalMedia: async () => ({ width: null, height: null, durationSeconds: 3 }) }
  const { localStore, give, write, store } = openFiles({ media: media as never })
  vi.spyOn(store.assets, 'importCanvasExternalMedia').mockRejectedValue(Object.assign(new Error('ENOSPC: write'), { code: 'ENOSPC' }))
  const { id: projectId } = await localStore.createProject('Dawn')
  const filePath = write('rain.mp3')
  await give(filePath)
  const { items } = await localStore.importCanvasExternalMedia({ projectId, files: [{ windowId: 'rain', filePath }] })
  expect(items).toMatchObject([{ errorCode: 'drive_full' }])
})

test('videos and sounds on a canvas are probed first', async () => {
  const probe = vi.fn(async (_path: string, kind: string) => (kind === 'video' ? { width: 64, height: 36, durationSeconds: 2 } : null))
  const { localStore, give, write } = openFiles({ media: { probeCanvasExternalMedia: probe } as never })
  const { id: projectId } = await localStore.createProject('Dawn')
  const files = [
    { windowId: 'clip', filePath: write('clip.mov') },
    { windowId: 'silent', filePath: write('silent.mp3') },
    { windowId: 'image', filePath: write('sea.png', await picture('png')) },
  ]
  await give(...files.map(({ filePath }) => filePath))
  expect((await localStore.importCanvasExternalMedia({ projectId, files })).items).toMatchObject([
    { media: { kind: 'video', mimeType: 'video/quicktime', width: 64, durationSeconds: 2 } },
    { status: 'failed', errorCode: 'invalid_media' },
    { media: { kind: 'image', width: 30, durationSeconds: null } },
  ])
})

test('a story is kept with its text, and what keeps it out is part of the answer', async () => {
  const parseNovelDocument = async (filePath: string) => {
    if (filePath.endsWith('.pdf')) throw Object.assign(new Error(), { code: 'encrypted_pdf' })
    return { text: 'Once', fileName: 'story.txt', format: 'txt' as const, mimeType: 'text/plain', sizeBytes: 4, warnings: [] }
  }
  const { localStore, give, dialogs, write, store } = openFiles({ parseNovelDocument })
  dialogs.answers.push([], [write('story.txt')])
  expect(await localStore.importNovelDocument()).toEqual({ status: 'canceled' })
  expect(await localStore.importNovelDocument()).toMatchObject({
    status: 'imported',
    document: { text: 'Once', sourceBlobHash: expect.stringMatching(/^sha256:/) },
  })
  const locked = write('locked.pdf')
  await give(locked)
  expect(await localStore.importNovelDocumentFile({ filePath: locked })).toEqual({ status: 'failed', errorCode: 'encrypted_pdf' })
  store.setWorkspaceWriteGuard(() => {
    throw new Error('WORKSPACE_WRITE_REQUIRED')
  })
  dialogs.answers.push([write('story.txt')])
  expect(await localStore.importNovelDocument()).toEqual({ status: 'failed', errorCode: 'read_failed' })
})

test('the system opens what the studio has written for the user, and nothing else that a page names', async () => {
  const systemLinks = { openPath: vi.fn(async () => {}), showItemInFolder: vi.fn(async () => {}) }
  const { localStore, dialogs, store } = openFiles({ systemLinks })
  dialogs.answers.push('/films/dawn.mp4')
  await localStore.exportMediaFile({ blobHash: addTestBlob(store), kind: 'image' }).catch(() => {})
  await localStore.openExportedFile('/films/dawn.mp4')
  await localStore.revealExportedFile('/films/dawn.mp4')
  await expect(localStore.openExportedFile('/films/other.sh')).rejects.toThrow('not exported')
  await expect(localStore.revealExportedFile('/films')).rejects.toThrow('not exported')
  const opened = [systemLinks.openPath, systemLinks.showItemInFolder].map(({ mock }) => mock.calls)
  expect(opened).toEqual([[['/films/dawn.mp4']], [['/films/dawn.mp4']]])
})
