import { expect, onTestFinished, test } from 'vitest'
import { type ServiceAnswer, startLoopbackService } from '../../../stand-ins/loopback-service'
import { fetchWithTimeout } from '../provider-http'
import { mediaJson } from './media-api'
import { listMediaModels, selectImageEndpoint } from './media-catalogue'

async function serve(answer: ServiceAnswer) {
  const service = await startLoopbackService({ name: 'any', routes: [{ method: 'GET', path: /.*/, step: 'get', answer: () => answer }] })
  onTestFinished(() => service.close())
  return { ...service, baseUrl: `${service.origin}/v1//`, apiKey: 'key' }
}

test('only the video models with known limits are offered, unless all are asked for', async () => {
  const formats = { supported_durations: [5, 0, 2.5], supported_resolutions: ['720p'] }
  const ids = ['bytedance/seedance-2.5', 'bytedance/seedance-2.5-fast', 'bytedance/seedance-2.0-mini', 'google/veo']
  const config = await serve({
    json: { data: [{ id: 'bare', supported_durations: [5] }, { id: ' ' }, ...ids.map((id) => ({ id, ...formats }))] },
  })
  const models = await listMediaModels(fetch, config, 'openrouter', 'video')
  expect(models.map(({ durations, maxReferences, referenceKinds }) => [durations, maxReferences, referenceKinds.length])).toEqual([
    [[5], 50, 3],
    [[5], 12, 3],
    [[5], 12, 1],
    [[5], 0, 0],
  ])
  expect((await listMediaModels(fetch, config, 'openrouter', 'video', true)).map(({ id }) => id)).toEqual(['bare', ...ids])
  await expect(listMediaModels(fetch, config, 'aipai', 'video')).rejects.toThrow('[MEDIA_MODELS_UNSUPPORTED]')
})

test.each([
  { answer: { status: 403, body: 'secret' }, message: '[PROVIDER_AUTH_FAILED] Media API HTTP 403.' },
  { answer: { status: 302, headers: { location: '/elsewhere' } }, message: 'Media API request interrupted.' },
  { answer: { body: '<html>' }, message: 'Invalid media API JSON response.' },
  { answer: { json: [] }, message: 'Model catalog is missing data.' },
  { answer: { body: Buffer.alloc(8 * 1024 * 1024 + 1) }, message: 'Media response is too large.' },
])('a catalogue fails with "$message"', async ({ answer, message }) => {
  const config = await serve(answer)
  await expect(listMediaModels(fetch, config, 'aipai', 'image')).rejects.toThrow(message)
  expect(config.requests).toHaveLength(1)
})

test('the key stays under the base address', async () => {
  const config = await serve({ json: {} })
  await expect(selectImageEndpoint(fetch, config, '../../../admin', {})).rejects.toThrow('Invalid media API URL.')
  await expect(mediaJson(fetch, { ...config, baseUrl: config.baseUrl.replace('//', '//me:pw@') }, '/models')).rejects.toThrow(
    'Invalid media API URL.',
  )
  expect(config.requests).toEqual([])
})

test('the time limit covers an answer that stalls after its head', async () => {
  const { origin } = await serve({ headers: { 'content-length': '100' }, body: '{' })
  const limits = { timeoutMs: 200, timedOut: () => new Error('Too slow.') }
  await expect(fetchWithTimeout(fetch, origin, {}, limits)).rejects.toThrow('Too slow.')
})
