import { existsSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { openTestStore } from '../../store/test-store'
import { generate, imageNode, listVisible, newFolder, startService } from '../test-folder'
import { removeAbandonedFiles } from './new-files'

vi.mock('./indexed-files', async (importOriginal) => ({
  ...(await importOriginal<typeof import('./indexed-files')>()),
  createTurnLimit: () => {
    let count = 0
    return () => count++ > 0
  },
}))

const CLIPS = ['one', 'two', 'three', 'one']

/** A library from before it had a folder. Each turn writes a single file. */
async function fillFolder() {
  const [store, root] = [openTestStore(), newFolder()]
  const { id: projectId } = store.projects.createProject('Pilot')
  const { id: worldId } = store.worlds.createWorld({ name: 'Salt' })
  const blobHashes = await Promise.all(CLIPS.map((clip) => generate(store, clip)))
  const windows = blobHashes.map((blobHash, index) => imageNode(`${index}`, blobHash, 'Shot'))
  store.canvas.saveCanvasDocument(projectId, { windows, connections: [] })
  for (const blobHash of new Set(blobHashes)) {
    const { id } = store.worlds.createCharacter(worldId, { name: `Mara ${blobHash.slice(-4)}` })
    store.worlds.attachCharacterAsset(id, { blobHash, role: 'character_sheet', mimeType: 'image/png' })
  }
  const service = await startService(store)
  await service.selectRoot(root)
  const [project, world] = [join(root, 'local/Pilot.project'), join(root, 'local/Salt.world')]
  const manifests = [join(project, '.tovan-project.json'), join(world, '.tovan-world.json')]
  const readAssets = (path: string) => JSON.parse(readFileSync(path, 'utf8')).assets
  return {
    service,
    manifests,
    /** Waits until all is indexed, which goes on after the folder has opened. */
    read: async () => {
      await expect.poll(() => manifests.map((path) => readAssets(path).length)).toEqual([4, 3])
      await service.waitForCurrentScan()
      return {
        clips: listVisible(project).map((name) => readFileSync(join(project, name), 'utf8')),
        nodes: store.canvas.getCanvasDocument(projectId)?.windows,
        characters: readdirSync(join(world, 'characters')).length,
        cast: store.worlds.getWorld(worldId)?.characters.length,
      }
    },
    filled: { clips: ['two', 'three', 'one', 'one'], nodes: windows, characters: 3, cast: 3 },
  }
}

test('a folder that takes many turns to fill gets every file, and those of one name in the order of their nodes', async () => {
  const { read, filled } = await fillFolder()
  expect(await read()).toEqual(filled)
})

test('files that were written right before a kill, and not indexed, are doubled on neither side', async () => {
  const { service, manifests, read, filled } = await fillFolder()
  await read()
  await service.stop()
  for (const path of manifests) writeFileSync(path, JSON.stringify({ ...JSON.parse(readFileSync(path, 'utf8')), assets: [] }))
  await service.start({ waitForScan: true })
  expect(await read()).toEqual(filled)
})

test('a copy that is still being written stays, though it has the time of its original', async () => {
  const folder = newFolder()
  const path = join(folder, 'Clip.mp4.tovan-tmp-1')
  writeFileSync(path, 'half a clip')
  utimesSync(path, 0, 0)
  await removeAbandonedFiles(folder)
  expect(existsSync(path)).toBe(true)
})
