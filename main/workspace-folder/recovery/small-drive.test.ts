import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { openTestStore } from '../../store/test-store'
import { generate, newFolder, startService, textNode } from '../test-folder'

const drive = vi.hoisted(() => ({ freeBytes: 1 }))
vi.mock('node:fs/promises', async (importOriginal) => ({
  ...(await importOriginal<typeof import('node:fs/promises')>()),
  statfs: async () => ({ bavail: drive.freeBytes, bsize: 1 }),
}))

test('a folder whose drive has no room for the media of earlier versions can be worked in, and gets them once it has', async () => {
  const [store, root] = [openTestStore(), newFolder()]
  const { id: projectId } = store.projects.createProject('Pilot')
  const blobHash = await generate(store, 'a picture that no node shows')
  const service = await startService(store)
  await service.selectRoot(root)
  await expect
    .poll(() => service.getState())
    .toMatchObject({ status: 'error', writable: true, message: expect.stringContaining('WORKSPACE_STORAGE_FULL') })
  service.saveCanvasDocument(projectId, { windows: [textNode('Story', 'Rain')], connections: [] })
  await service.flushPendingChanges()
  expect(readFileSync(join(root, 'local/Pilot.project/Story.md'), 'utf8')).toBe('Rain')

  drive.freeBytes = 1000
  expect(await service.rescan()).toMatchObject({ status: 'ready', message: null })
  expect(store.blobs.getAssetFile(blobHash)?.filePath).toContain(root)
})
