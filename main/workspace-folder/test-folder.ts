/*
 * Gives tests a real store, a temporary folder on disk and a started workspace service, with small
 * makers of pictures, media and canvas nodes. The fullest helper joins them: it starts the
 * service, selects the folder, creates a project and waits for the pending changes. Cleaning up is
 * registered with the running test, so the helpers that open something have to be called from
 * within one. The set of running services ties this together, since a folder is removed after they
 * have stopped.
 */
import { mkdirSync, mkdtempSync, readdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import sharp from 'sharp'
import { onTestFinished, vi } from 'vitest'
import type { JsonRecord } from '#schema/record-reading'
import type { LocalStore } from '../store'
import { openTestStore } from '../store/test-store'
import { uniteCanvases, uniteWorlds } from '../sync'
import { LocalWorkspaceService } from './local-workspace-service'
import { listNodes } from './projects/node-content'
import type { FolderDeps } from './service/folder-context'

const nothing = async () => {}
/** On a busy machine all takes longer. */
export const timeLimits = { openingMs: 50_000, lastScanMs: 50_000 }
const running = new Set<LocalWorkspaceService>()

export function newFolder(parent = tmpdir()): string {
  const folder = mkdtempSync(join(parent, 'tovan-folder-'))
  // Stops the services of the whole set, because nothing here records which of them watches this
  // folder.
  onTestFinished(async () => {
    // Windows keeps a folder until those who watched it have let go.
    await Promise.all([...running].map((service) => service.stop()))
    await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 50 })
  })
  mkdirSync(join(folder, 'work'))
  // The test gets the inner folder. What it puts beside that is removed along with the outer one.
  return join(folder, 'work')
}

/** Only files named "broken" are no videos to it. */
export const probeMedia = vi.fn(async (path: string) => {
  // Looks at the whole path, so a folder with "slow" in its name delays each file in it.
  if (path.includes('slow')) await delay(400)
  return path.includes('broken') ? null : { width: 16, height: 9, durationSeconds: 1 }
})

/** A started service on a real store. */
export async function startService(store: LocalStore, deps: Pick<FolderDeps, 'listOtherDataFolders'> = {}) {
  const service = new LocalWorkspaceService({
    store,
    forbiddenFolders: [store.userDataFolder],
    platform: { trashItem: nothing, showItemInFolder: nothing, openPath: nothing },
    probeMedia,
    uniteCanvases,
    uniteWorlds,
    timeLimits,
    ...deps,
  })
  // Added before the start, so that a service that fails to start is stopped too.
  running.add(service)
  onTestFinished(async () => {
    await service.stop()
    running.delete(service)
  })
  await service.start({ waitForScan: true })
  return service
}

/** A store with a chosen folder, and the project "Pilot" in both. */
export async function openTestFolder(root = newFolder()) {
  const store = openTestStore()
  const service = await startService(store)
  await service.selectRoot(root)
  // The name matters: the path helper below expects the folder "Pilot.project".
  const { id: projectId } = store.projects.createProject('Pilot')
  await service.flushPendingChanges()
  return {
    store,
    service,
    root,
    projectId,
    /** Of a file of the project. */
    path: (...names: string[]) => join(root, 'local', 'Pilot.project', ...names),
    /** The folder has followed afterwards. */
    save: async (...windows: JsonRecord[]) => {
      // The nodes given are handed over as the whole list of windows, with no connections, so a
      // test has to repeat those it wants to keep.
      service.saveCanvasDocument(projectId, { windows, connections: [] })
      await service.flushPendingChanges()
    },
    // Reads the store anew at each call, so it shows changes that came from the folder.
    nodes: () => listNodes(store.canvas.getCanvasDocument(projectId)),
  }
}

export function listVisible(folder: string): string[] {
  // Leaves out dot files and the canvas document, and sorts the names so that a test can compare
  // them with a fixed list.
  return readdirSync(folder)
    .filter((name) => !name.startsWith('.') && name !== 'canvas.json')
    .sort()
}

/**
 * One flat colour in 4 by 3 pixels. Another colour gives other content, and so another picture to
 * the store.
 */
export function picture(background: string): Promise<Buffer> {
  return sharp({ create: { width: 4, height: 3, channels: 3, background } })
    .png()
    .toBuffer()
}

/** As a provider's result: its only copy lies in the media store. */
export async function generate(store: LocalStore, content: Buffer | string, kind: 'image' | 'video' = 'image'): Promise<string> {
  // The type comes from the kind alone. The content may be any text, as nothing here checks that
  // it is a picture or a video.
  const [mimeType, fileName] = kind === 'image' ? ['image/png', 'result.png'] : ['video/mp4', 'result.mp4']
  return (await store.assets.storeGeneratedMedia({ kind, content: Buffer.from(content), mimeType, fileName, generationSource: {} }))
    .blobHash
}

/**
 * The title falls back to the id, so textNode('a', 'x') is titled "a".
 */
export const textNode = (id: string, text: string, title = id) => ({ id, type: 'text-editor', title, data: { text } })
export const imageNode = (id: string, imageBlobHash: string, title = id) => ({
  id,
  type: 'image-generation',
  title,
  data: { imageBlobHash },
})
