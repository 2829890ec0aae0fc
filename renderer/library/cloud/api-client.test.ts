/*
 * Checks the JSON client and the snapshot of the cloud's state against a replaced window.fetch, so
 * no request leaves the browser. Each test first lays down its answers by the end of the address
 * and then calls the real code. Two tables drive the cases: one for what an error keeps of a
 * failed answer, one for how two health checks add up to one state.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { ApiClient } from './api-client'
import { getBackendStatusSnapshot } from './backend-status'

/** Each answer is [status, body], by the end of the address. */
function answer(answers: Record<string, [status: number, body: string] | Error>) {
  const fetch = vi.spyOn(window, 'fetch').mockImplementation(async (input) => {
    const url = String(input as string)
    // Only the end of the address is compared, so '/cloud/health' doesn't also catch
    // '/cloud/health/redis'. An address without an answer fails as a broken network would.
    const found = Object.entries(answers).find(([end]) => url.endsWith(end))?.[1] ?? new Error('Failed to fetch')
    if (found instanceof Error) throw found
    return new Response(found[1], { status: found[0], statusText: 'Bad Gateway' })
  })
  onTestFinished(() => fetch.mockRestore())
  return fetch
}

/**
 * The base ends in a slash and the endpoint "banners" below starts without one; exactly one must
 * stand between them.
 */
const client = new ApiClient({ baseURL: 'https://cloud.example/api/', getAuthToken: () => 'key' })

test('equal questions share one request while it runs', async () => {
  const fetch = answer({ '/banners?page=0': [200, '{"banners":[]}'] })
  // Page 0 has to stay in the address although it is falsy, while the undefined placement has to
  // go.
  const ask = () => client.get('banners', { params: { page: 0, placement: undefined } })
  expect(await Promise.all([ask(), ask()])).toEqual([{ banners: [] }, { banners: [] }])
  // By now the shared request is done, so this question is sent anew: three questions make two
  // requests.
  await ask()
  expect(fetch.mock.calls.map(([url]) => url)).toEqual(Array(2).fill('https://cloud.example/api/banners?page=0'))
  expect(new Headers(fetch.mock.calls[0]?.[1]?.headers).get('Authorization')).toBe('Bearer key')
})

/**
 * Where the body offers no message, the status text "Bad Gateway" steps in. In the third case the
 * code false isn't null, so "X" is never reached, and false is then dropped because it is neither
 * text nor number.
 */
const failures = [
  { name: 'a text', body: 'bad gateway', error: { message: 'bad gateway', body: 'bad gateway', code: undefined } },
  { name: 'nothing', body: '', error: { message: 'Bad Gateway', body: undefined } },
  { name: 'a code that is none', body: '{"code":false,"error_code":"X","detail":"No"}', error: { message: 'No', code: undefined } },
  { name: 'details', body: '{"errorCode":7,"retryable":true}', error: { message: 'Bad Gateway', code: 7, retryable: true, status: 502 } },
]
for (const { name, body, error } of failures) {
  test(`a failed answer tells what it can: ${name}`, async () => {
    answer({ '/x': [502, body] })
    await expect(client.post('/x', {})).rejects.toMatchObject({ name: 'ApiError', ...error })
  })
}

const HEALTHY = [200, '{"service":"cloud"}'] as [number, string]
/**
 * Only a 503 from the cache counts as degraded; a 500 from it makes the whole state offline. A web
 * page sent with status 200 must not pass for a healthy service.
 */
const states = [
  { name: 'all is well', health: HEALTHY, cache: [200, '{"status":"ok"}'], state: { state: 'online', service: 'cloud', redis: 'ok' } },
  { name: 'its cache is away', health: HEALTHY, cache: [503, ''], state: { state: 'degraded', redis: 'unavailable' } },
  { name: 'its cache fails', health: HEALTHY, cache: [500, ''], state: { state: 'offline' } },
  { name: 'nobody is there', health: new Error('No network'), cache: [200, ''], state: { state: 'offline', errorMessage: 'No network' } },
  { name: 'a page answers instead', health: [200, '<html>'], cache: [200, '<html>'], state: { state: 'offline' } },
] as { name: string; health: [number, string]; cache: [number, string]; state: object }[]
for (const { name, health, cache, state } of states) {
  test(`the state of the cloud is known: ${name}`, async () => {
    answer({ '/cloud/health': health, '/cloud/health/redis': cache })
    // The offline rows are awaited like the others, because the snapshot resolves even when the
    // requests fail.
    expect(await getBackendStatusSnapshot()).toMatchObject(state)
  })
}
