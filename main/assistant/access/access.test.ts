import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { AssistantAccessState } from '#schema/records/assistant-engines'
import {
  AssistantAccessClient,
  type AssistantAccessIdentity,
  AssistantResourceScope,
  assistantAccessError,
  createAssistantCloudFetch,
} from '.'

const baseUrl = 'https://cloud.example'
const policy = (changes?: object) => Response.json({ allowed: true, reason: 'allowed', user_id: 'ann', ...changes })
const status = (code: number) => new Response('', { status: code })

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

describe('the lease', () => {
  function open() {
    const identity: AssistantAccessIdentity = { owner: 'ann', credential: { token: 'token', baseUrl }, baseUrl }
    const send = vi.fn<typeof fetch>(async () => policy())
    const client = new AssistantAccessClient({ identity: () => ({ ...identity }), fetch: send })
    const published: AssistantAccessState[] = []
    client.subscribe((state) => published.push(state))
    return { client, identity, send, published }
  }

  test('outlasts network trouble until its minute is over', async () => {
    const { client, send, published } = open()
    await Promise.all([client.read(), client.read(true)])
    vi.advanceTimersByTime(29_000)
    await client.read()
    expect(send).toHaveBeenCalledOnce()

    vi.advanceTimersByTime(11_000)
    send.mockRejectedValue(new TypeError('fetch failed'))
    expect([await client.read(), await client.read()]).toMatchObject([{ allowed: true }, { allowed: true }])
    expect(send).toHaveBeenCalledTimes(2)
    expect(await client.read(true)).toMatchObject({ allowed: false, failure: 'network' })
    client.assertAllowed()

    vi.advanceTimersByTime(20_000)
    expect(published.filter(({ allowed }) => !allowed)).toEqual([{ allowed: false, reason: 'unavailable' }])
    expect(() => client.assertAllowed()).toThrow('AGENT_ACCESS_DISABLED')
  })

  test.each([
    ['AGENT_ACCESS_DISABLED', status(403)],
    ['AGENT_ACCESS_DISABLED', policy({ allowed: false, reason: 'closed' })],
    ['AGENT_ACCESS_AUTH_REQUIRED', status(401)],
    ['AGENT_ACCESS_RESPONSE_INVALID', policy({ reason: 'restricted' })],
    ['AGENT_ACCESS_RESPONSE_INVALID', new Response('<html>')],
    ['AGENT_ACCESS_CHANGED', policy({ user_id: 'bob' })],
  ])('ends at once with %s (%#)', async (code, answer) => {
    const { client, send, published } = open()
    await client.read()
    send.mockResolvedValue(answer)
    expect(assistantAccessError(await client.read(true))).toBe(code)
    expect(published.at(-1)?.allowed).toBe(false)
    expect(() => client.assertAllowed()).toThrow()
  })

  test('never passes to another identity', async () => {
    const { client, identity, send } = open()
    await client.read()
    const underWay = client.read(true)
    Object.assign(identity, { owner: 'bob', credential: null })
    expect(() => client.assertAllowed()).toThrow()
    expect(await underWay).toMatchObject({ failure: 'identity_changed' })
    expect(await client.read()).toMatchObject({ failure: 'auth' })
    expect(send).toHaveBeenCalledTimes(2)
  })
})

describe('the routes', () => {
  function open(mode: 'auto' | 'system' = 'auto') {
    const [system, direct] = [vi.fn<typeof fetch>(async () => status(503)), vi.fn<typeof fetch>(async () => status(200))]
    const send = createAssistantCloudFetch({ system, direct, mode: () => mode })
    return {
      system,
      direct,
      send,
      read: async () => (await send(`${baseUrl}/v1/assistant/models`)).status,
      submit: () => send(`${baseUrl}/v1/assistant/chat/completions`, { method: 'POST' }),
    }
  }

  test('a submission takes the route that has answered, and is never sent twice', async () => {
    const { system, direct, read, submit } = open()
    expect(await read()).toBe(200)
    direct.mockRejectedValueOnce(new TypeError('fetch failed'))
    await expect(submit()).rejects.toThrow('fetch failed')
    expect(system).toHaveBeenCalledOnce()
    expect((await submit()).status).toBe(503)
    expect(direct).toHaveBeenCalledTimes(2)
  })

  test('a silent route is overtaken after a second, and given up', async () => {
    const { system, read } = open()
    system.mockReturnValue(new Promise(() => {}))
    const reading = read()
    await vi.advanceTimersByTimeAsync(1000)
    expect(await reading).toBe(200)
    expect(system.mock.calls[0]?.[1]?.signal?.aborted).toBe(true)
  })

  test('a refusal is an answer, and a failed response counts for more than an error', async () => {
    const { system, direct, read, send } = open()
    system.mockResolvedValueOnce(status(404))
    direct.mockRejectedValue(new TypeError('fetch failed'))
    expect([await read(), await read(), await open('system').read()]).toEqual([404, 503, 503])
    await expect(send(`${baseUrl}/v1/billing/orders`, { method: 'POST' })).rejects.toThrow('ASSISTANT_CLOUD_ROUTE_INVALID')
  })
})

test('a scope closes the newest first and its folder last, whatever fails or hangs', async () => {
  const scope = new AssistantResourceScope()
  const closed: string[] = []
  scope.own('folder', (name) => closed.push(name), true)
  scope.own('tools', (name) => closed.push(name))
  scope.own('gateway', () => Promise.reject(new Error('Broken')))
  scope.own('session', (name) => new Promise(() => closed.push(name)))
  await scope.close()
  expect(() => scope.own('late', (name) => closed.push(name))).toThrow('AGENT_BUSY_OR_ENDED')
  expect(closed).toEqual(['session', 'tools', 'folder', 'late'])
})
