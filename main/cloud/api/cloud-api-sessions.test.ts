import { expect, onTestFinished, test, vi } from 'vitest'
import type { NetworkSession } from '../../platform/network'
import { CloudApiSessions } from './cloud-api-sessions'

test.for([
  { direct: 401, system: null, chosen: 'direct' },
  { direct: 200, system: 404, chosen: 'direct' },
  { direct: null, system: 200, chosen: 'system' },
  { direct: 407, system: 502, chosen: 'system' },
] as const)('direct $direct against system $system: $chosen, by one pair of probes', async ({ chosen, ...statuses }) => {
  const log = vi.spyOn(console, 'info').mockImplementation(() => {})
  onTestFinished(() => log.mockRestore())
  const answering = (status: number | null) =>
    ({
      fetch: vi.fn<typeof fetch>(async () => (status ? new Response('', { status }) : Promise.reject(new Error('Blocked')))),
    }) as unknown as NetworkSession
  const ways = { direct: answering(statuses.direct), system: answering(statuses.system) }
  const proxy = { getDirectCloudApiSession: () => ways.direct, logProxyResolutionForUrl: async () => {} }
  const sessions = new CloudApiSessions({ defaultSession: ways.system, proxy })
  const resolve = () => sessions.resolveCloudApiSession('auto', 'http://localhost:1', {})
  for (const session of await Promise.all([resolve(), resolve()])) expect(session).toBe(ways[chosen])
  expect(ways.direct.fetch).toHaveBeenCalledOnce()
})
