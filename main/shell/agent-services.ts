import { join } from 'node:path'
import { readCloudGenerationConfig } from '../cloud'
import { AssistantInstaller, consentDialog, generationConcurrency, LocalMcpEndpoint, mcpSettingsRequests } from '../mcp-endpoint'
import type { Dialogs } from '../platform/dialogs'
import type { NetworkSession } from '../platform/network'
import { SecureFile, type SecureStrings } from '../platform/secure-strings'
import type { ProductionGuide } from '../production-guide'
import { createGenerationQueue, loadToolServer, type ProductionServices } from '../production-tools'
import { RemoteAssistantClient, remoteAssistantRequests } from '../remote-assistant'
import type { MediaTools } from '../store'
import type { Desktop, DesktopServices } from './services'
import { systemLanguage } from './system-language'

interface Deps {
  secureStrings: SecureStrings
  dialogs: Dialogs
  network: NetworkSession
  productionGuide: ProductionGuide
  mediaTools(desktop: Desktop): MediaTools
}

/** What lets agents work in the studio: their queue of generations, the local endpoint, and the line to the cloud's assistants. */
export function agentServices(deps: Deps): Pick<DesktopServices, 'production' | 'mcpServer' | 'remoteAssistant'> {
  const { secureStrings, dialogs, network, productionGuide } = deps
  const { env } = process
  return {
    production(desktop): ProductionServices {
      const { store: localStore, capabilities: capabilityService, renderWorker } = desktop
      if (!capabilityService || !renderWorker) throw new Error('The production tools need the capabilities and the render worker.')
      const generationTasks = createGenerationQueue(localStore, capabilityService, generationConcurrency(env))
      return { localStore, capabilityService, generationTasks, renderWorker, productionGuide, media: deps.mediaTools(desktop) }
    },

    mcpServer({ info: { userDataFolder, locale }, bridge, production }) {
      if (!production) throw new Error('The MCP endpoint needs the production tools.')
      const endpoint = new LocalMcpEndpoint({
        userDataFolder,
        secureStrings,
        env,
        buildServer: async () => (await loadToolServer()).createMcpServer(production),
        confirmAuthorization: (request) => dialogs.showMessageDialog(consentDialog(systemLanguage(locale), request)),
      })
      const root = join(userDataFolder, 'assistant-packages')
      const installer = new AssistantInstaller({ root, guide: productionGuide, env, homepage: env.TOVAN_PRODUCT_URL })
      bridge.handle('settings', mcpSettingsRequests(endpoint, installer, productionGuide))
      return endpoint
    },

    remoteAssistant({ info, bridge, cloudAccount: account, production: services }) {
      if (!account || !services) throw new Error('Remote assistants need the account and the production tools.')
      const client = new RemoteAssistantClient({
        appName: info.name,
        isCloudConfigured: () => readCloudGenerationConfig().baseUrl !== null,
        stateFile: new SecureFile(join(info.userDataFolder, 'remote-assistant.enc'), secureStrings),
        account,
        services,
        network,
      })
      bridge.handle('settings', remoteAssistantRequests(client, dialogs, systemLanguage(info.locale)))
      return client
    },
  }
}
