import { Readable } from 'node:stream'
import { expect, test, vi } from 'vitest'
import { INTERFACE_ORIGIN } from '../../platform/page-server/own-addresses'
import { passCloudRequests } from './pass-cloud-requests'

async function ask(path: string, { address = 'https://cloud.example/api/', method = 'GET' } = {}) {
  const fetch = vi.fn(async (_url: unknown, _init?: RequestInit) => new Response('<script>', { status: 503 }))
  const headers = { cookie: 'a=b', authorization: 'Bearer c' }
  const request = { url: INTERFACE_ORIGIN + path, method, headers, body: Readable.from([]) }
  const { status, headers: answered, body } = await passCloudRequests({ address, fetch })(request)
  return {
    status,
    type: answered['Content-Type'],
    text: (body as Buffer).toString(),
    sent: fetch.mock.calls.map(([url]) => (url as URL).href),
    fetch,
  }
}

test('the known requests arrive with their known parameters and nothing else', async () => {
  const banners = await ask('/cloud/v1/client-banners/active?placement=home&redirect=x')
  expect(banners).toMatchObject({ status: 503, text: '<script>', type: 'application/json; charset=utf-8' })
  expect(banners.sent).toEqual(['https://cloud.example/api/v1/client-banners/active?placement=home'])
  expect(banners.fetch.mock.calls[0]?.[1]?.headers).toEqual({ Accept: 'application/json' })
  expect((await ask('/cloud/health/redis')).sent).toEqual(['https://cloud.example/api/health/redis'])
})

const refused = [
  { name: 'another path', path: '/cloud/v1/auth/me' },
  { name: 'a way round', path: '/cloud/health/../v1/auth/me' },
  { name: 'another method', path: '/cloud/health', method: 'POST' },
  { name: 'no cloud service', path: '/cloud/health', address: ' ' },
  { name: 'an address that is none', path: '/cloud/health', address: 'file:///etc' },
]
for (const { name, path, ...options } of refused) {
  test(`nothing is sent for ${name}`, async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
    expect(await ask(path, options)).toMatchObject({ status: 404, sent: [] })
    warn.mockRestore()
  })
}

test('a service out of reach is an answer, not a broken page request', async () => {
  const fetch = vi.fn().mockRejectedValue(new Error('getaddrinfo ENOTFOUND'))
  const request = { url: `${INTERFACE_ORIGIN}/cloud/health`, method: 'GET', headers: {}, body: Readable.from([]) }
  expect(await passCloudRequests({ address: 'https://cloud.example', fetch })(request)).toMatchObject({ status: 502 })
})
