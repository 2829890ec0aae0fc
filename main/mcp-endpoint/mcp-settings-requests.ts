import { ASSISTANT_HOSTS, type AssistantConnectionsOverview, type AssistantHost } from '#bridge/assistant-connections'
import { isOneOf } from '#schema/record-reading'
import { answer, type Handlers } from '../platform/bridge'
import type { ProductionGuide } from '../production-guide'
import type { LocalMcpEndpoint } from './local-mcp-endpoint'
import type { AssistantInstaller } from './plugins/assistant-installer'

const UNAVAILABLE_CONNECTION = 'Unavailable connection.'

export function mcpSettingsRequests(
  endpoint: LocalMcpEndpoint,
  installer: AssistantInstaller,
  guide: ProductionGuide,
): Handlers<'settings'> {
  return {
    getMcp: () => endpoint.connectionInfo(),

    async getAssistantConnections(): Promise<AssistantConnectionsOverview> {
      const [configured, bundle, installations] = await Promise.all([
        endpoint.connectionInfo(),
        guide.load().catch(() => undefined),
        installer.overview(),
      ])
      const { handle } = endpoint
      const whenStopped = configured.enabled ? 'unavailable' : 'disabled'
      return {
        serverStatus: handle ? 'running' : whenStopped,
        url: handle?.url ?? configured.url,
        persistentAuthorization: handle?.persistentAuthorization ?? false,
        guideVersion: bundle?.manifest.version,
        guideDigest: bundle?.digest,
        installations,
        connections: handle?.connections() ?? [],
      }
    },

    async createAssistantAccess() {
      const { handle } = endpoint
      if (!handle) throw new Error('MCP server is unavailable.')
      return { ...(await handle.createDirectAccessGrant()), url: handle.url, persistent: handle.persistentAuthorization }
    },

    installAssistant: answer(readHost, async (host) => ({
      status: endpoint.handle ? await installer.install(host, endpoint.handle.url) : ('server_unavailable' as const),
    })),

    revokeAssistant: answer(readClientId, (clientId) => {
      if (!endpoint.handle) throw new Error(UNAVAILABLE_CONNECTION)
      return endpoint.handle.revokeClient(clientId)
    }),
  }
}

function readHost(host: unknown): [AssistantHost] {
  if (!isOneOf(ASSISTANT_HOSTS, host)) throw new Error('Unsupported assistant.')
  return [host]
}

function readClientId(clientId: unknown): [string] {
  if (typeof clientId !== 'string' || clientId.length > 200) throw new Error(UNAVAILABLE_CONNECTION)
  return [clientId]
}
