import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { openTestStore } from '../../store/test-store'
import { generate, listVisible, newFolder, startService } from '../test-folder'

const SLOW_MS = 1100

vi.mock('../recycle-bin/registered-files', async (importOriginal) => {
  const original = await importOriginal<typeof import('../recycle-bin/registered-files')>()
  return {
    ...original,
    /** As on a slow drive, a file with other content takes longer than a turn. */
    holdsBlob: async (path: string, blobHash: string) => {
      const holds = await original.holdsBlob(path, blobHash)
      if (!holds) await delay(SLOW_MS)
      return holds
    },
  }
})

test('a medium that is broken on disk keeps nothing else from the folder', async () => {
  const [store, root] = [openTestStore(), newFolder()]
  const { id: projectId } = store.projects.createProject('Pilot')
  const [former, current, broken] = await Promise.all(['former', 'current', 'broken'].map((clip) => generate(store, clip, 'video')))
  const save = (clips: Record<string, string | undefined>) => {
    const windows = Object.entries(clips).map(([id, videoBlobHash]) => ({
      id,
      type: 'video-generation',
      title: id,
      data: { videoBlobHash },
    }))
    store.canvas.saveCanvasDocument(projectId, { windows, connections: [] })
  }
  save({ clip: former })
  for (const blobHash of [former!, current!]) {
    store.mediaVersions.upsertCanvasMediaVersion({
      ...{ projectId, windowId: 'clip', mediaKind: 'video', blobHash, mimeType: 'video/mp4', sizeBytes: 7, source: 'generated' },
      ...{ width: null, height: null, durationSeconds: null, generationRunId: null, generationTaskId: null, generationSnapshot: {} },
      createdAt: new Date().toISOString(),
    })
  }
  save({ clip: current, broken })
  writeFileSync(store.blobs.getAssetFile(broken!)!.filePath, 'BROKEN')

  const service = await startService(store)
  await service.selectRoot(root)
  const folder = join(root, 'local/Pilot.project')
  await expect.poll(() => listVisible(folder)).toEqual(['clip.mp4', 'media-versions'])
  await service.flushPendingChanges()
  expect(listVisible(join(folder, 'media-versions'))).toHaveLength(1)
})
