/*
 * Checks that the service closes the watches inside a folder before it moves that folder. The real
 * `watch` and `rename` are wrapped so that the place of each open watcher is known, and a move
 * with a watcher beneath it is noted. The test renames and recycles a project and a world and
 * expects no note.
 */
import { type FSWatcher, type watch as Watch, watch } from 'node:fs'
import { type rename as Rename, rename } from 'node:fs/promises'
import { sep } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openTestFolder } from '../test-folder'

vi.mock('node:fs', { spy: true })
vi.mock('node:fs/promises', { spy: true })

/** Every folder that was moved while one inside it was watched, which Windows refuses. */
async function noteMovesOfWatchedFolders() {
  // The real functions, since calling the mocked ones from their own replacements would never end.
  const { watch: realWatch } = await vi.importActual<{ watch: typeof Watch }>('node:fs')
  const { rename: realRename } = await vi.importActual<{ rename: typeof Rename }>('node:fs/promises')
  const places = new Map<FSWatcher, string>()
  const moves: string[] = []
  vi.mocked(watch).mockImplementation(((path: string, options: object, listener: () => void) => {
    const watcher = realWatch(path, options, listener)
    const close = watcher.close.bind(watcher)
    watcher.close = () => (places.delete(watcher), close())
    places.set(watcher, path)
    return watcher
  }) as typeof Watch)
  vi.mocked(rename).mockImplementation(async (source, target) => {
    const from = String(source)
    await realRename(source, target)
    for (const [watcher, place] of places) {
      // A watcher on the moved folder itself isn't noted, only one beneath it, but both are
      // carried along to the new path for later moves.
      if (place.startsWith(from + sep)) moves.push(from)
      if (place === from || place.startsWith(from + sep)) places.set(watcher, String(target) + place.slice(from.length))
    }
  })
  onTestFinished(() => {
    vi.mocked(watch).mockReset()
    vi.mocked(rename).mockReset()
  })
  return moves
}

test('a project or World that is renamed or deleted is not watched on its way', async () => {
  // Before the folder is opened, so that its first watchers are tracked, too.
  const moves = await noteMovesOfWatchedFolders()
  const { store, service, projectId } = await openTestFolder()
  const { id: worldId } = store.worlds.createWorld({ name: 'Harbour' })
  await service.flushPendingChanges()
  await service.renameProject(projectId, 'Dawn')
  store.worlds.updateWorld(worldId, { name: 'Coast' })
  await service.flushPendingChanges()
  await service.recycleBin.moveProjectToRecycleBin(projectId)
  await service.recycleBin.moveWorldToRecycleBin(worldId)
  // Two items show that the deletions took place, without which an empty list would prove little.
  expect(await service.recycleBin.listRecycleBinItems()).toHaveLength(2)
  expect(moves).toEqual([])
})
