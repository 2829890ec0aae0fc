/*
 * Runs whole uploads against a local HTTP server that plays the storage, with a fake account that
 * records the calls made to the service. Requests enter through the same handlers the windows use,
 * so the reading of the range is tested along with packing and sending. Each test gets a fresh
 * user-data folder and server, while the network sessions are shared and only their connections
 * are closed in between. The server's behaviour is chosen by the path that the fake service hands
 * out as upload address.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingHttpHeaders, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fromBuffer } from 'yauzl'
import type { Sender } from '../../platform/bridge'
import { Requests } from '../../platform/bridge/requests'
import { NetworkSessions } from '../../platform/network'
import { DiagnosticLogService } from './diagnostic-log-service'
import { diagnosticsRequests } from './diagnostics-requests'
import { uploadFile } from './upload-file'

/**
 * Exactly seven days, the longest range allowed. The start is written with an offset to show that
 * the manifest normalizes it.
 */
const RANGE = { rangeStart: '2026-03-01T00:00:00+00:00', rangeEnd: '2026-03-08T00:00:00.000Z' }

let folder: string
/** Takes archives at /put, sends on from /moved, refuses at /refused, breaks off at /broken and never answers at /silent. */
let storage: Server
let uploads: { headers: IncomingHttpHeaders; body: Buffer }[]
let calls: { method: string; path: string; body?: unknown }[]
/**
 * Read when the fake service answers, so a test must set it before it starts the upload.
 */
let uploadPath: string
const sessions = new NetworkSessions(async () => ({}))

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'diagnostics-'))
  mkdirSync(join(folder, 'logs/runtime'), { recursive: true })
  ;[uploads, calls, uploadPath] = [[], [], '/moved']
  storage = createServer((request, response) => {
    void buffer(request).then((body) => {
      if (request.url === '/put') uploads.push({ headers: request.headers, body })
      // The request stays open until the client gives up or the connections are closed after the
      // test.
      if (request.url === '/silent') return
      // Status 307 keeps the method and the body, so the archive has to be sent a second time to
      // the new address.
      if (request.url === '/moved') response.writeHead(307, { location: '/put' })
      if (request.url === '/refused') response.writeHead(403)
      // Promises 100 bytes, sends four and cuts the connection, so the client fails while reading
      // the body, after a good status.
      if (request.url === '/broken') response.writeHead(200, { 'content-length': 100 }).write('half', () => response.destroy())
      else response.end()
    })
  })
  // Port 0 lets the system pick a free one, which is known only after the server listens.
  storage.listen(0, '127.0.0.1')
  await once(storage, 'listening')
})

afterEach(async () => {
  // Closing the server alone would leave the unanswered request of the silent path open.
  storage.closeAllConnections()
  storage.close()
  await sessions.default.closeAllConnections()
  rmSync(folder, { recursive: true, force: true })
})

const storageUrl = (path: string) => `http://127.0.0.1:${(storage.address() as AddressInfo).port}${path}`

function service({ signedIn = true, configured = true } = {}) {
  const account = {
    getCredential: () => (signedIn ? {} : null),
    requestCloudApi: async (method: string, path: string, body?: unknown) => {
      calls.push({ method, path, body })
      // Only the announcement of a report gets a real answer; completing and withdrawing return an
      // empty one.
      if (method !== 'POST' || path.endsWith('/complete')) return {}
      // The id holds a slash to test its encoding, and the headers include two that the upload
      // must not take over.
      return {
        report: { id: 'r/1', support_code: 'ABC-7', expires_at: '2026-04-01' },
        upload_url: storageUrl(uploadPath),
        upload_headers: { 'x-kind': 'logs', Host: 'elsewhere.test', 'Content-Length': '1' },
      }
    },
  }
  const info = { version: '1.2.3', userDataFolder: folder }
  return new DiagnosticLogService({
    info,
    account: configured ? account : undefined,
    runtimeLog: { info: vi.fn() },
    session: sessions.default,
  })
}

function upload(range: unknown, from = service()) {
  const requests = new Requests()
  requests.add('diagnostics', diagnosticsRequests(from))
  return requests.answer('diagnostics.upload', [range], {} as Sender, true)
}

function writeLog(name: string, entries: object[]) {
  writeFileSync(join(folder, 'logs', name), entries.map((entry) => `${JSON.stringify(entry)}\n`).join(''))
}

/**
 * Unpacks the single entry of the archive and parses it line by line, the manifest first.
 */
async function readArchive(archive: Buffer): Promise<Record<string, unknown>[]> {
  const text = await new Promise<string>((resolve, reject) =>
    fromBuffer(archive, (error, zip) => {
      if (error) return reject(error)
      zip.once('entry', (entry) => {
        expect(entry.fileName).toBe('diagnostics.jsonl')
        zip.openReadStream(entry, (_, stream) => void buffer(stream).then((content) => resolve(content.toString())))
      })
    }),
  )
  return text
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line))
}

test('a report holds the entries of the time range without secrets, and the service learns of the failures among them', async () => {
  const inRange = { timestamp: '2026-03-05T00:00:00.000Z', level: 'info' }
  // Two entries lie exactly on the ends of the range and two a millisecond outside, so only
  // "first" and "last" may remain.
  writeLog('startup.log', [
    { ...inRange, timestamp: '2026-02-28T23:59:59.999Z', event: 'too early' },
    { ...inRange, timestamp: '2026-03-01T00:00:00.000Z', event: 'first', file: `${folder}/store.db`, prompt: 'A girl' },
    { ...inRange, timestamp: '2026-03-08T00:00:00.000Z', event: 'last', stage: 'failed', message: 'line\u2028break "token":"abc"' },
    { ...inRange, timestamp: '2026-03-08T00:00:00.001Z', event: 'too late' },
  ])
  // Neither line carries a usable time, so both are left out without stopping the export.
  writeFileSync(join(folder, 'logs/other.log'), 'no JSON\n7\n')
  // Its time would fit, but the name doesn't end like that of a log.
  writeFileSync(join(folder, 'logs/notes.txt'), JSON.stringify(inRange))
  // One entry more than the list of failures can hold, in a rotated file of the subfolder.
  writeLog('runtime/runtime.jsonl.2', Array(501).fill({ ...inRange, level: 'warn', event: 'busy' }))

  expect(await upload(RANGE)).toEqual({ reportId: 'r/1', supportCode: 'ABC-7', expiresAt: '2026-04-01' })

  const [{ headers, body } = expect.fail()] = uploads
  // The host and length are those of the real request, not the ones the service asked for.
  expect(headers).toMatchObject({ 'x-kind': 'logs', host: new URL(storageUrl('/')).host, 'content-length': String(body.length) })
  const [manifest, ...lines] = await readArchive(body)
  expect(manifest).toMatchObject({ type: 'manifest', schemaVersion: 1, appVersion: '1.2.3', rangeStart: '2026-03-01T00:00:00.000Z' })
  // Two from the start-up log and 501 from the runtime log: the limit on failures doesn't shorten
  // the archive.
  expect(lines).toHaveLength(503)
  expect(lines.slice(0, 2)).toMatchObject([
    { type: 'log', source: 'startup.log', entry: { event: 'first', file: '[USER_DATA]/store.db', prompt: '[REDACTED]' } },
    { entry: { event: 'last', message: 'line\u2028break "token":"[REDACTED]"' } },
  ])

  // The file didn't exist before, so the upload itself created the id that is compared with the
  // sent one below.
  const installId = readFileSync(join(folder, 'diagnostics-install-id'), 'utf8')
  expect(calls.map(({ method, path }) => `${method} ${path}`)).toEqual([
    'POST /v1/client-diagnostics/reports',
    'POST /v1/client-diagnostics/reports/r%2F1/complete',
  ])
  // The hash and size are checked against the bytes the storage received, which also shows that
  // the redirect lost nothing.
  expect(calls[0]!.body).toMatchObject({
    install_id: installId,
    range_start: RANGE.rangeStart,
    archive_format: 'zip',
    sha256: `sha256:${createHash('sha256').update(body).digest('hex')}`,
    size_bytes: body.length,
  })
  const { events } = calls[0]!.body as { events: { code: string }[] }
  // There are 502 failures, "last" by its stage and 501 by their level, and the list stops at 500.
  // The start-up log comes first because the main folder is read before its subfolder.
  expect([events.length, events[0]!.code, events[1]!.code]).toEqual([500, 'LAST', 'BUSY'])
  // The staging folder remains, but the archive in it is gone.
  expect(readdirSync(join(folder, 'logs/staging'))).toEqual([])
})

test.each([
  ['/refused', 'Diagnostic upload failed with HTTP 403.'],
  ['/broken', 'Diagnostic upload response was aborted.'],
])('a report whose upload fails (%s) is withdrawn', async (path, message) => {
  uploadPath = path
  await expect(upload(RANGE)).rejects.toThrow(message)
  // The withdrawal is the last call, so the report was never marked complete.
  expect(calls.at(-1)).toMatchObject({ method: 'DELETE', path: '/v1/client-diagnostics/reports/r%2F1' })
  expect(readdirSync(join(folder, 'logs/staging'))).toEqual([])
})

test('an upload that nobody answers ends', async () => {
  const file = join(folder, 'a.zip')
  writeFileSync(file, 'zip')
  const target = { url: storageUrl('/silent'), headers: {} }
  // A limit of 50 milliseconds replaces the usual one. The abort must surface as a timeout, not as
  // the network's own error.
  await expect(uploadFile(sessions.default, file, target, 50)).rejects.toThrow('Diagnostic upload timed out.')
})

/**
 * The first two are refused while the request is read, the next two when the range is checked, and
 * the last two before any archive is begun.
 */
const refusals: [name: string, range: unknown, message: string, from?: Parameters<typeof service>[0]][] = [
  ['a list', [], 'Diagnostic range must be an object.'],
  ['a missing end', { rangeStart: '' }, 'Diagnostic range requires start and end timestamps.'],
  ['an empty range', { ...RANGE, rangeEnd: RANGE.rangeStart }, 'Diagnostic time range is invalid.'],
  ['more than seven days', { ...RANGE, rangeEnd: '2026-03-08T00:00:00.001Z' }, 'Diagnostic time range cannot exceed seven days.'],
  ['a user who is not signed in', RANGE, 'Sign in before uploading diagnostic logs.', { signedIn: false }],
  ['a program without a service', RANGE, '[DIAGNOSTICS_NOT_CONFIGURED]', { configured: false }],
]
test.each(refusals)('refuses %s', async (_, range, message, from) => {
  await expect(upload(range, service(from))).rejects.toThrow(message)
  // No call was made and no staging folder exists, so each refusal came before anything was sent
  // or written.
  expect([calls, existsSync(join(folder, 'logs/staging'))]).toEqual([[], false])
})

test('an installation keeps its id, unless that is damaged', () => {
  const id = service().installId()
  // A second service on the same folder knows the id only from the file.
  expect(service().installId()).toBe(id)
  // Ten characters fall short of the minimum of 16, so a new UUID takes its place.
  writeFileSync(join(folder, 'diagnostics-install-id'), 'ten-chars!')
  expect(service().installId()).toMatch(/^[\da-f-]{36}$/)
})
