// What an outside agent's calls cost beside the plainest way of doing the same.
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { NodeStreamableHTTPServerTransport } from '@modelcontextprotocol/node'
import Database from 'better-sqlite3'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { startMcpHttpServer } from '../main/mcp-endpoint/mcp-http-server'
import { createGenerationQueue, loadToolServer, type ProductionServices } from '../main/production-tools'
import { LocalStore } from '../main/store'
import { againstAim } from './figures/against-aim'

/**
 * The number of timed reads, of images in the batch and of nodes on the large canvas.
 */
const [READS, IMAGES, NODES] = [500, 50, 500]
/** Queued, generating, complete. */
const STATES = 3

const { createMcpServer } = await loadToolServer()
const userDataFolder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
const store = new LocalStore({ userDataFolder })
const picture = await store.assets.storeGeneratedMedia({
  kind: 'image',
  mimeType: 'image/png',
  fileName: 'a.png',
  content: Buffer.from('png'),
  generationSource: {},
})
/**
 * Answers each image request with the one picture stored above, so the batch time includes no real
 * image generation.
 */
const capabilityService = { usesCloudGeneration: () => false, generateImage: async () => ({ ...picture, generationSource: {} }) } as never
const services = {
  localStore: store,
  capabilityService,
  generationTasks: createGenerationQueue({ localStore: store, capabilityService, renderWorker: {} as never }),
} as unknown as ProductionServices
/**
 * Port 0 lets the system choose a free port, so callers take the address from endpoint.url. The
 * token has to match the Bearer header that call sends.
 */
const endpoint = await startMcpHttpServer({
  host: '127.0.0.1',
  port: 0,
  path: '/mcp',
  token: 'bench',
  // A factory rather than a finished server, unlike the plain side below, which keeps one prebuilt
  // server for all its requests.
  buildServer: () => createMcpServer(services),
})

const prebuilt = createMcpServer(services)
/**
 * The baseline: one MCP server for every request. It can hold one transport at a time, so the
 * previous connection is closed before the new one is made. This relies on requests coming one
 * after another, as an overlapping request would close the connection of the one before it.
 * Without a session id generator the transport is stateless, so a tools/call is accepted with no
 * initialize before it.
 */
const plain = createServer((request, response) => {
  const transport = new NodeStreamableHTTPServerTransport({ sessionIdGenerator: undefined })
  void prebuilt
    .close()
    .then(() => prebuilt.connect(transport))
    .then(() => transport.handleRequest(request, response))
})
// The port is known only once the server listens, so the address below must be read after this.
await once(plain.listen(0, '127.0.0.1'), 'listening')
const plainUrl = `http://127.0.0.1:${(plain.address() as AddressInfo).port}/mcp`

const times = { ours: 0, plain: 0 }
// Rounds -100 to -1 warm up both servers and are not added; rounds 0 to 499 are, which is why the
// sums are divided by READS.
for (let round = -100; round < READS; round++) {
  // The two awaits run in order, so the calls take turns and don't overlap.
  const [ours, theirs] = [await timed(() => call(endpoint.url, 'list_projects')), await timed(() => call(plainUrl, 'list_projects'))]
  if (round >= 0) Object.assign(times, { ours: times.ours + ours, plain: times.plain + theirs })
}
console.log(
  `A small read: ${(times.ours / READS).toFixed(2)} ms, ${againstAim(times.ours / times.plain, 1.5)} times that of a server built once`,
)

const { id: projectId } = store.projects.createProject('Large')
/**
 * The prompt is 44 characters repeated 12 times, 528 in all, so the prompts of 500 nodes alone
 * make 264,000 characters of canvas.
 */
const data = { status: 'idle', prompt: 'A lighthouse on a rock in a storm at night. '.repeat(12) }
const windows = Array.from({ length: NODES }, (_, index) =>
  createSampleWindow({ id: `node-${index}`, type: 'image-generation', x: -700, y: index * 400, data }),
)
store.canvas.saveCanvasDocument(projectId, createSampleDocument(windows))
const batchMs = await timed(async () => {
  await call(endpoint.url, 'submit_image_generation_batch', {
    items: Array.from({ length: IMAGES }, () => ({ projectId, prompt: 'A lamp' })),
  })
  // The clock runs until the store lists all 50 tasks as completed, not just until the batch is
  // accepted. The store is new, so no earlier tasks are counted. Looking every 5 ms adds a few
  // milliseconds at most to the result.
  while (store.tasks.listGenerationTasks({ status: 'completed' }).length < IMAGES) await new Promise((resolve) => setTimeout(resolve, 5))
})
const plainDatabase = new Database(join(userDataFolder, 'plain.db'))
plainDatabase.pragma('journal_mode = WAL')
plainDatabase.exec('CREATE TABLE canvas (id INTEGER PRIMARY KEY, text TEXT)')
const write = plainDatabase.prepare('REPLACE INTO canvas VALUES (1, ?)')
const document = store.canvas.getCanvasDocument(projectId)
/**
 * 50 images with 3 states each make 150 writes. Each turns the whole document into text again and
 * replaces row 1, and the changing title makes every text differ from the last.
 */
const writesMs = await timed(async () => {
  for (let step = 0; step < IMAGES * STATES; step++) write.run(JSON.stringify({ ...document, title: `${step}` }))
})
plainDatabase.close()
console.log(
  `${IMAGES} images on ${NODES} nodes: ${batchMs.toFixed(0)} ms, ${againstAim(batchMs / writesMs, 1.5)} times writing the canvas as one text at each change of state`,
)

// Connections that fetch keeps alive would hold the server open, so they are cut before it is
// closed. The store is closed before its folder is deleted.
plain.closeAllConnections()
plain.close()
await endpoint.close()
store.close()
rmSync(userDataFolder, { recursive: true })

/**
 * Sends one tool call and waits for the whole answer, so the time covers reading it too. The
 * answer is checked as text, which works for plain JSON as well as for an event stream. A missing
 * result or any mention of isError throws and ends the run, so a failed call can't pass for a fast
 * one.
 */
async function call(url: string, name: string, args = {}): Promise<void> {
  const response = await fetch(url, {
    method: 'POST',
    headers: { authorization: 'Bearer bench', 'content-type': 'application/json', accept: 'application/json, text/event-stream' },
    body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name, arguments: args } }),
  })
  const answer = await response.text()
  if (!answer.includes('"result"') || answer.includes('"isError"')) throw new Error(answer)
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}
