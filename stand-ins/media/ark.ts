import { randomUUID } from 'node:crypto'
import { type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import type { Ledger } from '../ledger'
import { type Route, startLoopbackService } from '../loopback-service'
import { clipSize, MediaDesk, pictureSize } from './media-desk'
import {
  check,
  checkFields,
  checkOneOf,
  checkPicture,
  checkPrompt,
  checkSeconds,
  checkSeedanceReferences,
  fetchReference,
  fetchReferences,
  MB,
  readWireReferences,
  VIDEO_RATIOS,
  withKey,
} from './request-checks'

const KEY = 'stand-in-ark-key'
const STATUSES = { running: 'running', done: 'succeeded', failed: 'failed' }
const LITE = 'doubao-seedream-5-0-260128'
const IMAGE_MODELS = [LITE, 'doubao-seedream-5-0-pro-260628']
const VIDEO_MODELS = ['doubao-seedance-2-0-260128', 'doubao-seedance-2-0-fast-260128', 'doubao-seedance-2-5-260628']
const ERROR_CODES: Record<number, string> = {
  400: 'InvalidParameter',
  401: 'AuthenticationError',
  404: 'ResourceNotFound',
  429: 'RateLimitExceeded.EndpointRPMExceeded',
}

/** Seedream and Seedance on Volcengine Ark. Steps: "image", "submit", "poll", "download", "models". */
export async function startArkStandIn(ledger?: Ledger) {
  const desk = new MediaDesk()
  const answer = (json: unknown) => ({ json, headers: { 'x-request-id': randomUUID() } })
  const routes: Route[] = [
    {
      method: 'GET',
      path: '/api/v3/models',
      step: 'models',
      answer: () => answer({ object: 'list', data: [...IMAGE_MODELS, ...VIDEO_MODELS].map((id) => ({ id })) }),
    },
    { method: 'GET', path: '/api/v3/contents/generations/tasks', step: 'list', answer: () => answer({ items: [], total: 0 }) },
    {
      method: 'POST',
      path: '/api/v3/images/generations',
      step: 'image',
      async answer({ json, url }, charge) {
        const model = checkOneOf('model', json.model, IMAGE_MODELS)
        const fields = ['model', 'prompt', 'size', 'stream', 'response_format', 'watermark', 'image']
        checkFields(json, model === LITE ? [...fields, 'sequential_image_generation'] : fields)
        const references = [json.image ?? []].flat()
        check(references.length <= (model === LITE ? 14 : 10), 'Too many reference images.')
        for (const reference of references) await checkPicture(await fetchReference(reference, { allowsInline: true }), 10 * MB)
        const size = readImageSize(model, toText(json.size))
        const { path } = desk.startPicture(checkPrompt(json.prompt, Infinity), { ...size, format: 'jpeg' })
        charge({ model, amount: 1, unit: 'images' })
        return answer({ model, data: [{ url: url.origin + path, size: `${size.width}x${size.height}` }] })
      },
    },
    {
      method: 'POST',
      path: '/api/v3/contents/generations/tasks',
      step: 'submit',
      async answer({ json, body }, charge) {
        check(body.length <= 64 * MB, 'The request body is too large.')
        const { model, prompt, ...clip } = await readVideoOrder(json)
        const { id } = desk.startClip(prompt, clip)
        charge({ model, amount: clip.seconds, unit: 'seconds', taskId: id })
        return answer({ id })
      },
    },
    {
      method: 'GET',
      path: /^\/api\/v3\/contents\/generations\/tasks\/(?<id>[^/]+)$/,
      step: 'poll',
      answer({ params, url }) {
        const { id, state, path, reason } = desk.poll(params.id)
        const content = state === 'done' ? { video_url: url.origin + path } : undefined
        return answer({ id, status: STATUSES[state], content, error: state === 'failed' ? { code: 'TaskFailed', message: reason } : null })
      },
    },
  ]
  const errorBody = (status: number, message: string) => ({ error: { code: ERROR_CODES[status] ?? 'InternalServiceError', message } })
  const service = await startLoopbackService({ name: 'ark', routes: [...withKey(KEY, routes), ...desk.routes], errorBody, ledger })
  const baseUrl = `${service.origin}/api/v3`
  const env = {
    VOLCENGINE_ARK_API_KEY: KEY,
    VOLCENGINE_ARK_BASE_URL: baseUrl,
    SEEDREAM_VOLCENGINE_API_KEY: KEY,
    SEEDREAM_IMAGE_BASE_URL: baseUrl,
  }
  return { ...service, desk, env }
}

/** Given only a tier, the model chooses the shape. */
function readImageSize(model: string, size: string) {
  const [tiers, least, most] = model === LITE ? [['2K', '3K', '4K'], 3_686_400, 16_777_216] : [['1K', '1.5K', '2K'], 921_600, 4_624_220]
  if (!size.includes('x')) return pictureSize(checkOneOf('size', size, tiers), '1:1')
  const [width = 0, height = 0] = size.split('x').map(Number)
  check(width * height >= least && width * height <= most, `The parameter size is invalid: ${least} to ${most} pixels.`)
  return { width, height }
}

async function readVideoOrder(json: JsonRecord) {
  const model = checkOneOf('model', json.model, VIDEO_MODELS)
  const is25 = model.includes('-2-5-')
  const fields = ['model', 'content', 'duration', 'generate_audio', 'ratio', 'resolution', 'watermark']
  checkFields(json, is25 ? [...fields, 'omni_reference_task_type'] : fields)
  const [text, ...items] = toList(json.content)
  const references = readWireReferences(items)
  for (const { kind, role, url } of references) {
    check(role === `reference_${kind}`, `The role of a reference ${kind} is invalid.`)
    check(kind !== 'audio' || !url.startsWith('data:') || /^data:audio\/(?:wav|mp3);/.test(url), 'The audio format is invalid: wav or mp3.')
  }
  // Registered assets were checked by their library.
  const unregistered = references.filter(({ url }) => !url.startsWith('asset://'))
  const fetched = await fetchReferences(unregistered, (url, kind) => fetchReference(url, { allowsInline: kind !== 'video' }))
  const [sourceSeconds = 5] = await checkSeedanceReferences(fetched, is25, unregistered.length < references.length)
  const changesVideo = json.omni_reference_task_type === 'edit' || json.omni_reference_task_type === 'extend'
  const ratio = checkOneOf('ratio', json.ratio, changesVideo ? ['adaptive'] : [...VIDEO_RATIOS, 'adaptive'])
  const resolution = checkOneOf('resolution', json.resolution, model.includes('fast') ? ['480p', '720p'] : ['480p', '720p', '1080p'])
  const seconds = json.duration === -1 ? sourceSeconds : checkSeconds(json.duration, is25 ? 30 : 15)
  const prompt = checkPrompt(toRecord(text).text, Infinity)
  return {
    model,
    prompt,
    seconds,
    ...clipSize(resolution, ratio),
    hasSound: json.generate_audio !== false,
    isHevc: is25 && resolution === '1080p',
  }
}
