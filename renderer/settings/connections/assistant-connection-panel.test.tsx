import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { McpConnection, RemoteAssistantInput, RemoteAssistantOverview } from '#bridge/assistant-connections'
import { I18nProvider } from '../../foundation/texts/i18n'
import { AssistantConnectionPanel } from './assistant-connection-panel'

const url = 'http://127.0.0.1:8787/mcp'
const workspaces = [
  { id: 'shared', name: 'Shared', kind: 'local' },
  { id: 'own', name: 'Mine', kind: 'personal' },
]

async function openPanel(binding?: Partial<RemoteAssistantOverview>) {
  let connections: McpConnection[] = []
  const remote: RemoteAssistantOverview = { status: 'disabled', configured: true, authenticated: true, workspaces, ...binding }
  const settings = {
    getAssistantConnections: async () => ({ serverStatus: 'running', url, guideVersion: '1.0.0', installations: [], connections }),
    async createAssistantAccess() {
      const clientId = crypto.randomUUID()
      connections = [...connections, { clientId, clientName: 'MCP client', kind: 'direct', scopes: [] }]
      return { clientId, token: 'secret-grant', url, expiresAt: Date.now(), persistent: true }
    },
    revokeAssistant: async (id: string) => void (connections = connections.filter(({ clientId }) => clientId !== id)),
    getMcp: async () => ({ url, authorizationHeader: 'Authorization: Bearer secret-static', tokenSourceName: 'TOVAN_MCP_TOKEN' }),
    getRemoteAssistant: async () => remote,
    // As when the user cancels the consent dialog.
    enableRemoteAssistant: vi.fn(async (_input: RemoteAssistantInput) => remote),
  }
  const clipboard = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  Object.defineProperty(window, 'tovan', { value: { settings }, configurable: true })
  onTestFinished(() => {
    clipboard.mockRestore()
    Reflect.deleteProperty(window, 'tovan')
  })
  const queries = new QueryClient()
  const screen = await render(
    <I18nProvider>
      <QueryClientProvider client={queries}>
        <AssistantConnectionPanel />
      </QueryClientProvider>
    </I18nProvider>,
  )
  const held = () => JSON.stringify([...queries.getQueryCache().getAll(), ...queries.getMutationCache().getAll()].map(({ state }) => state))
  const button = (name: string) => screen.getByRole('button', { name, exact: true })
  return { screen, settings, clipboard, held, button, grants: () => connections }
}

test('tokens go to the clipboard and stay nowhere in the page; a grant that could not be copied is revoked', async () => {
  const { screen, clipboard, held, button, grants } = await openPanel()
  clipboard.mockRejectedValueOnce(new Error('Denied'))
  await button('Copy connection').click()
  await expect.element(screen.getByRole('alert')).toBeVisible()
  expect(grants()).toEqual([])

  await button('Copy connection').click()
  await expect.element(screen.getByText('Copied connection')).toBeVisible()
  const [told, pressed] = [screen.getByText('Copied. Paste it to your assistant.'), button('Copy connection')].map((shown) =>
    shown.element().getBoundingClientRect(),
  )
  expect(told!.top - pressed!.bottom).toBeLessThan(40)
  const handoff = clipboard.mock.lastCall![0]
  expect(JSON.parse(handoff.slice(handoff.indexOf('{')))).toEqual({
    mcpServers: { 'tovan-studio': { type: 'http', url, headers: { Authorization: 'Bearer secret-grant' } } },
  })
  await button('Other ways to connect').click()
  await button('Copy token header').click()
  expect(clipboard).toHaveBeenLastCalledWith('Authorization: Bearer secret-static')
  expect(document.body.innerHTML).not.toContain('secret-')
  await button('Hide other ways').click()
  await expect.poll(held).not.toContain('secret-')
})

test('remote access is asked for with the personal workspace and a whole allowance; a cancelled consent is no error', async () => {
  const { screen, settings, button } = await openPanel()
  const [allowance, enable] = [screen.getByRole('spinbutton'), button('Enable remote connection')]
  for (const wrong of ['1.5', '']) {
    await allowance.fill(wrong)
    await expect.element(enable).toBeDisabled()
  }
  await allowance.fill('3')
  await screen.getByRole('switch').click()
  await enable.click()
  await expect.element(enable).toBeEnabled()
  expect(settings.enableRemoteAssistant.mock.calls).toEqual([
    [{ workspaceId: 'own', generationMode: 'local_byok', maxGenerationSubmissions: 3, shareOutputs: true }],
  ])
  await expect.element(screen.getByRole('alert')).not.toBeInTheDocument()
})

test('an expired binding is renewed with its own values', async () => {
  const bound = { workspaceId: 'shared', generationMode: 'cloud', maxGenerationSubmissions: 0, shareOutputs: false } as const
  const { screen, settings, button } = await openPanel({ ...bound, status: 'expired', error: 'authorization' })
  await expect.element(screen.getByRole('spinbutton')).toBeDisabled()
  await expect.element(button('Disconnect and revoke')).toBeEnabled()
  await button('Enable remote connection').click()
  await expect.poll(() => settings.enableRemoteAssistant.mock.calls).toEqual([[bound]])
})
