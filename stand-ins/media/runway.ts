/*
 * Answers the requests of a video service on loopback: a file is announced, stored, named as a
 * reference in a submitted clip, and the clip is then polled until it is done or has failed. The
 * uploads map and the desk hold the state that these requests share, both new with each start. A
 * finished clip's link points at the TLS front, which passes the download back to the same
 * service.
 */
import { randomUUID } from 'node:crypto'
import { toList, toRecord, toText } from '#schema/record-reading'
import type { Ledger } from '../ledger'
import { type Route, startLoopbackService } from '../loopback-service'
import { MediaDesk } from './media-desk'
import {
  check,
  checkFields,
  checkOneOf,
  checkPrompt,
  checkSeconds,
  checkSeedanceReferences,
  fetchReferences,
  readForm,
  withKey,
} from './request-checks'
import { startTlsFront } from './tls-front'

const KEY = 'stand-in-runway-key'
/**
 * Sizes as width:height. The small ones are open to the three models, the large ones to seedance2
 * alone.
 */
const SMALL_RATIOS = '992:432 864:496 752:560 640:640 560:752 496:864 1470:630 1280:720 1112:834 960:960 834:1112 720:1280'.split(' ')
const LARGE_RATIOS = '2206:946 1920:1080 1664:1248 1440:1440 1248:1664 1080:1920'.split(' ')
/**
 * Pairs a kind of reference with the request field that lists it. Both the field check and the
 * gathering of references read this table.
 */
const REFERENCE_LISTS = [
  ['image', 'references'],
  ['video', 'referenceVideos'],
  ['audio', 'referenceAudio'],
] as const

/** Runway's API, with its results under HTTPS. Steps: "announce-upload", "upload", "submit", "poll", "download", "credits". */
export async function startRunwayStandIn(ledger?: Ledger) {
  const desk = new MediaDesk()
  const uploads = new Map<string, Buffer>()
  const routes: Route[] = [
    { method: 'GET', path: '/v1/organization', step: 'credits', answer: () => ({ json: { creditBalance: 10_000 } }) },
    {
      method: 'POST',
      path: '/v1/uploads',
      step: 'announce-upload',
      answer({ json, url }) {
        check(json.type === 'ephemeral' && toText(json.filename).includes('.'), 'An ephemeral upload with a file name is required.')
        // One value serves as form field, as key in the uploads map and as the address a later
        // submit refers to.
        const key = `runway://${randomUUID()}`
        return { json: { uploadUrl: `${url.origin}/storage`, fields: { key }, runwayUri: key } }
      },
    },
    {
      method: 'POST',
      path: '/v1/text_to_video',
      step: 'submit',
      async answer({ json, headers }, charge) {
        check(headers['x-runway-version'] === '2024-11-06', 'The X-Runway-Version header is required.')
        checkFields(json, ['model', 'promptText', 'duration', 'ratio', 'audio', ...REFERENCE_LISTS.map(([, list]) => list)])
        const model = checkOneOf('model', json.model, ['seedance2', 'seedance2_fast', 'seedance2_mini'])
        const ratio = checkOneOf('ratio', json.ratio, model === 'seedance2' ? [...SMALL_RATIOS, ...LARGE_RATIOS] : SMALL_RATIOS)
        const references = REFERENCE_LISTS.flatMap(([kind, list]) => toList(json[list]).map((item) => ({ kind, url: toRecord(item).uri })))
        // Comes before startClip and charge, so a reference that can't be read neither starts a
        // clip nor costs anything.
        await checkSeedanceReferences(await fetchReferences(references, readUpload))
        // "1280:720" becomes 1280 and 720. The zeros only satisfy the type, as an accepted ratio
        // has two numbers.
        const [width = 0, height = 0] = ratio.split(':').map(Number)
        const seconds = checkSeconds(json.duration, 15)
        // Sound is left out only for an explicit false; a request that omits the field gets it.
        const { id } = desk.startClip(checkPrompt(json.promptText, 3500), { width, height, seconds, hasSound: json.audio !== false })
        charge({ model, amount: seconds, unit: 'seconds', taskId: id })
        return { json: { id } }
      },
    },
    {
      method: 'GET',
      path: /^\/v1\/tasks\/(?<id>[^/]+)$/,
      step: 'poll',
      answer({ params }) {
        const { id, state, path, reason } = desk.poll(params.id)
        if (state === 'running') return { json: { id, status: 'RUNNING', progress: 0.456 } }
        // The front is set further down, after the service has started. That works because this
        // runs per request, and callers learn the origin only once both are up.
        return {
          json: state === 'done' ? { id, status: 'SUCCEEDED', output: [front.origin + path] } : { id, status: 'FAILED', failure: reason },
        }
      },
    },
  ]
  const storage: Route = {
    method: 'POST',
    path: '/storage',
    step: 'upload',
    async answer(request) {
      const { fields, files, order } = await readForm(request)
      // The upload must come without an authorization header and with the file as the form's last
      // part: key, then file passes; file, then key doesn't.
      check(
        fields.key && files[0] && order.at(-1) === 'file' && !request.headers.authorization,
        'The signed fields, and then the file, are required.',
      )
      uploads.set(fields.key, files[0].bytes)
      return { status: 204 }
    },
  }

  async function readUpload(uri: unknown): Promise<Buffer> {
    const bytes = uploads.get(toText(uri))
    check(bytes, `The reference ${toText(uri)} is invalid.`)
    return bytes
  }

  const errorBody = (_status: number, error: string) => ({ error })
  // Only the API's own routes go through withKey; storage and the desk's downloads are reached
  // without it.
  const service = await startLoopbackService({
    name: 'runway',
    routes: [...withKey(KEY, routes), storage, ...desk.routes],
    errorBody,
    ledger,
  })
  const front: Awaited<ReturnType<typeof startTlsFront>> = await startTlsFront(service.origin)
  // Node reads the extra certificates when a process starts, so these must be in the environment
  // at launch.
  const env = { RUNWAYML_API_SECRET: KEY, RUNWAYML_BASE_URL: service.origin, NODE_EXTRA_CA_CERTS: front.certificatePath }
  return { ...service, desk, env, close: () => service.close().then(() => front.close()) }
}
