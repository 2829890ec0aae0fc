// The first pull of 200 projects and a 1 GB video, against plain downloads of the same bytes into files, and saving a large canvas
// signed in, against saving it signed out. Run with `npm run bench sync`; at most 1.5, in flat memory, and 1.2 are wanted.
import { fork } from 'node:child_process'
import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createWriteStream, mkdtempSync, rmSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { AuthSessionService } from '../main/account'
import { MemoryKeychain, SecureStrings } from '../main/platform/secure-strings'
import { LocalStore } from '../main/store'
import { PersonalSyncService } from '../main/sync'
import { createStoredProduction } from '../packages/schema/canvas/sample-production'
import { LINES, MB, paced } from './transfers/paced-line'

const PROJECTS = 200
const NODES_PER_PROJECT = 50
const VIDEO_MB = 1024
const LARGE_CANVAS_NODES = 5000
const SAVES = 21

/**
 * Both processes run this line, so each has a folder of its own and removes it at the end.
 */
const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
try {
  // Started without an address the script is the service; it then starts itself again with its
  // address, and that second process measures.
  const [origin] = process.argv.slice(2)
  if (origin) {
    for (const line of Object.keys(LINES)) await comparePull(`${origin}/${line}`, line)
    compareSaves()
  } else await serve()
} finally {
  rmSync(folder, { recursive: true })
}

/**
 * Each call gets a fresh folder, so no store sees the data of another. A null user stands for
 * signed out.
 */
function openStore(userId: string | null): LocalStore {
  const store = new LocalStore({ userDataFolder: mkdtempSync(join(folder, 'store-')) })
  store.setAccessContext(userId)
  return store
}

/** The measures are taken in a second process, which the service's work and memory don't touch. A path begins with its line. */
async function serve(): Promise<void> {
  const block = randomBytes(MB)
  // The list holds one block 1024 times by reference, so a video of 1 GB takes 1 MB of memory. The
  // hash below runs over all the repeats and so fits the bytes that are sent.
  const video = Array.from({ length: VIDEO_MB }, () => block)
  const blobHash = `sha256:${video.reduce((hash, piece) => hash.update(piece), createHash('sha256')).digest('hex')}`
  const page = Buffer.from(JSON.stringify(pageOfProjects(blobHash)))

  async function answer({ url = '', headers }: IncomingMessage, response: ServerResponse) {
    // The address handed to the measures ends with the name of the line, so /name/v1/sync/pull
    // gives name here.
    const line = url.split('/')[1] as keyof typeof LINES
    if (url.includes('/sync/pull')) return pipeline(paced([page], LINES[line]), response)
    if (url.endsWith('/video')) return pipeline(paced(video, LINES[line]), response)
    // One answer that holds what any of the other requests is asked for.
    const asset = { id: 'a', kind: 'video', content_type: 'video/mp4' }
    response.setHeader('authorization', 'Bearer token')
    // The address of the video repeats the line's name, so its download is paced like the pull.
    response.end(JSON.stringify({ user: { id: 'mei' }, asset, url: `http://${headers.host}/${line}/video` }))
  }

  const server = createServer((request, response) => void answer(request, response))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  // The server must stay up until the second process has ended, so its exit is awaited before the
  // close.
  await once(fork(process.argv[1]!, [`http://127.0.0.1:${(server.address() as AddressInfo).port}`]), 'exit')
  server.close()
}

/**
 * Lets a real store produce the page: projects are saved as a signed-in user would save them, and
 * the operations then pending become the entities of the answer.
 */
function pageOfProjects(blobHash: string) {
  const store = openStore('mei')
  const { id: workspaceId } = store.creationWorkspace()
  store.repositories.worlds.ensureAssetBlob({ blobHash, kind: 'video' })
  store.blobReferences.bindBlobToWorkspace(blobHash, workspaceId, 'stored_asset', blobHash)
  const document = createStoredProduction(NODES_PER_PROJECT)
  for (let index = 0; index < PROJECTS; index++) {
    // Only the first project names the video, while all 200 share the same nodes.
    store.canvas.saveCanvasDocument(store.projects.createProject(`Film ${index}`).id, { ...document, ...(index === 0 && { blobHash }) })
  }
  // Revisions count from 1, so with one pending operation for each project the last is 200, which
  // is also the next_revision given below.
  const entities = store.repositories.syncOperations.listPending(workspaceId).map((operation, index) => ({
    ...{ workspace_id: workspaceId, entity_type: 'project', entity_id: operation.entityId, deleted_at: null },
    ...{ payload: store.sync.withSnapshot(operation).payload, server_revision: index + 1 },
  }))
  store.close()
  return { entities, has_more: false, next_revision: PROJECTS, latest_revision: PROJECTS }
}

/**
 * Signing in comes before both measures and counts for neither. The user is the one that the
 * service's answer names, so the store and the account agree.
 */
async function comparePull(address: string, line: string): Promise<void> {
  const store = openStore('mei')
  const secureStrings = new SecureStrings(new MemoryKeychain())
  const account = new AuthSessionService({ userDataFolder: store.userDataFolder, secureStrings, fetch, cloudAddress: () => address })
  await account.authenticate({ path: '/v1/auth/login', body: {} })
  const plain = await measure(async () => {
    for (const [index, path] of ['/v1/sync/pull', '/video'].entries()) {
      await pipeline((await fetch(address + path)).body!, createWriteStream(join(folder, `plain-${index}`)))
    }
  })
  // Frees the 1 GB before the store writes its own copy. The small file stays and is overwritten
  // for the next line.
  rmSync(join(folder, 'plain-1'))
  const ours = await measure(() => new PersonalSyncService({ store, account }).pullPersonalWorkspace())
  // A pull that ended early would look fast, so the number of projects is checked before the times
  // are printed.
  if (store.projects.listProjects().length !== PROJECTS) throw new Error('Not every project has arrived.')
  store.close()
  rmSync(store.userDataFolder, { recursive: true })
  console.log(`first pull, ${line}: ${ours.text}, plain downloads ${plain.text}: ${(ours.ms / plain.ms).toFixed(2)}`)
}

/**
 * Memory is sampled every 20 ms, so a shorter peak can be missed. The peak begins at the first
 * reading and can't fall below it: from 200 MB up to 260 MB reads as 60 MB more. The collection
 * before it happens only where Node exposes gc.
 */
async function measure(work: () => Promise<void>) {
  globalThis.gc?.()
  const [before, began] = [process.memoryUsage.rss(), performance.now()]
  let peak = before
  const watch = setInterval(() => (peak = Math.max(peak, process.memoryUsage.rss())), 20)
  await work()
  clearInterval(watch)
  const ms = performance.now() - began
  return { ms, text: `${(ms / 1000).toFixed(1)} s and ${((peak - before) / MB).toFixed(0)} MB more memory` }
}

function compareSaves(): void {
  const document = createStoredProduction(LARGE_CANVAS_NODES)
  const sides = ['mei', null].map(openStore).map((store) => ({ store, id: store.projects.createProject('Film').id, times: [] as number[] }))
  // They take turns, so that whatever else the machine does slows down both.
  for (let save = 0; save < SAVES; save++) {
    // Moves the first window to another x each time, so no save repeats the one before. The copy
    // leaves the shared document as it was.
    const edited = { ...document, windows: document.windows.with(0, { ...document.windows[0]!, x: save }) }
    for (const { store, id, times } of sides) {
      const began = performance.now()
      store.canvas.saveCanvasDocument(id, edited)
      times.push(performance.now() - began)
    }
  }
  // The sides keep the order of the list above, signed in first. Of 21 sorted times index 10 is
  // the middle, so a few slow first saves don't count.
  const [signedIn = 0, signedOut = 0] = sides.map(({ times }) => times.sort((one, other) => one - other)[SAVES >> 1])
  for (const { store } of sides) store.close()
  const ratio = (signedIn / signedOut).toFixed(2)
  console.log(`save ${LARGE_CANVAS_NODES} nodes: signed in ${signedIn.toFixed(0)} ms, signed out ${signedOut.toFixed(0)} ms: ${ratio}`)
}
