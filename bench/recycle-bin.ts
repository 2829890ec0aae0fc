// A recycle bin of 2,000 nodes. Run with `npm run bench recycle-bin`.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { LocalStore } from '../main/store'
import { accessibleScopes } from '../main/workspace-folder/formats'
import { moveCanvasNodesToRecycleBin, type RecycleBinHost, returnCanvasNodeFiles } from '../main/workspace-folder/recycle-bin'
import { describeTrash, resolveRecycleBinItems } from '../main/workspace-folder/recycle-bin/trash-listing'

const rootPath = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
const store = new LocalStore({ userDataFolder: join(rootPath, 'user-data') })
const { id: projectId, workspaceId, name } = store.projects.createProject('Pilot')
/**
 * Takes the first scope that the store can reach below the root; there has to be one.
 */
const directory = join(accessibleScopes(store, rootPath)[0]!.rootPath, 'Pilot.project')
mkdirSync(directory, { recursive: true })
// The marker names the project and its workspace by the ids from the store, so that the directory
// belongs to the project just created.
writeFileSync(
  join(directory, '.tovan-project.json'),
  JSON.stringify({ format: 'tovan-project-directory', version: 1, projectId, workspaceId, name }),
)
/**
 * Answers at once with the one directory and does nothing on the other calls, so that the times
 * hold the work on the bin and none of the host's own.
 */
const host: RecycleBinHost = {
  store,
  requireActiveRoot: () => rootPath,
  findEntityDirectory: async () => directory,
  hasStayed: async () => false,
  reconcileFromStore: async () => {},
  acknowledgeClientEntityDeletion: () => {},
  unwatchEntity: () => {},
  markDirty: () => {},
  requestFullScan: () => {},
}

/**
 * No node called "new" ever goes into the bin, so there is nothing to return, and the search can
 * be repeated without changing the bin.
 */
const addNode = () => returnCanvasNodeFiles(host, projectId, ['new'])
/**
 * Has to run before the nodes are moved, as it is the figure for an empty bin.
 */
const besideNoneMs = await medianMs(addNode)
/**
 * Each node holds 600 characters of text, and its id is its own, since the ids choose what is
 * moved.
 */
const windows = Array.from({ length: 2000 }, (_, index) => ({
  id: `node ${index}`,
  type: 'text-editor',
  data: { text: 'Rain. '.repeat(100) },
}))
const entries = await moveCanvasNodesToRecycleBin(
  host,
  projectId,
  { windows },
  windows.map(({ id }) => id),
)
/**
 * The yardstick for the listing: reading and parsing the 2,000 manifests, all begun at once.
 */
const readMs = await medianMs(() =>
  Promise.all(entries.map(async ({ itemPath }) => JSON.parse(await readFile(join(itemPath, 'item.json'), 'utf8')))),
)
/**
 * Resolves the items anew in each round, so that finding them on the disk counts along with
 * describing them.
 */
const listMs = await medianMs(async () => describeTrash(host, await resolveRecycleBinItems(host)))
console.log(`Listing: ${listMs.toFixed(0)} ms, ${(listMs / readMs).toFixed(1)} times the reading of the manifests`)
// The same search as at the start, now beside 2,000 items; the two figures show how it grows with
// the bin.
console.log(`Looking for an added node: ${(await medianMs(addNode)).toFixed(1)} ms, and ${besideNoneMs.toFixed(1)} ms in an empty bin`)
store.close()
rmSync(rootPath, { recursive: true })

async function medianMs(work: () => Promise<unknown>): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < 5; round++) {
    const start = performance.now()
    await work()
    times.push(performance.now() - start)
  }
  // The middle one of the five rounds, so a single slow round doesn't matter.
  return times.sort((one, other) => one - other)[2]!
}
