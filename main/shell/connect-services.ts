import { dirname } from 'node:path'
import { AccountSwitch } from './account-switch'
import type { OpenData } from './open-data'
import type { AccountDesktop, BackgroundService, Desktop, OpenDesktop } from './services'
import type { Startup, UpdateHooks } from './start-desktop'

/** Builds the services over the open store, in the order in which they need each other. They end in the reverse order. */
export async function connectServices(startup: Startup, data: OpenData): Promise<void> {
  const { life, services, logs } = startup
  const accountDesktop = await connectAccountServices(startup, data)
  const workers = { capabilityService: services.capabilities(accountDesktop), renderWorker: services.renderWorker(accountDesktop) }
  const desktop: Desktop = { ...accountDesktop, production: services.production(accountDesktop, workers) }
  life.beforeQuit('cloud task recovery', recoverAgentTasks(desktop))

  const agentRuntime = services.agentRuntime(desktop)
  life.beforeQuit('assistant', () => agentRuntime.close())
  const mcpServer = await logs.startup.phase('mcp-start', () => run(startup, 'MCP server', services.mcpServer(desktop)))
  const remoteAssistant = await run(startup, 'remote assistant', services.remoteAssistant(desktop))
  const running = [remoteAssistant, mcpServer, desktop.workspaceFolder, desktop.characterAssets]
  startup.connectUpdates(desktop, updateHooks(running, data.storeManager))
}

async function connectAccountServices(startup: Startup, data: OpenData): Promise<AccountDesktop> {
  const { info, bridge, life, services, logs, windows } = startup
  const { storeManager, providerKeys, cloudAccount, signIn } = data
  const open: OpenDesktop = { info, bridge, store: storeManager.store, providerKeys, cloudAccount }
  const workspaceFolder = services.workspaceFolder(open, {
    forbiddenFolders: [info.userDataFolder, dirname(info.resourcesFolder), info.resourcesFolder],
  })
  life.beforeQuit('workspace folder', () => workspaceFolder.stop())
  const desktop: AccountDesktop = {
    ...open,
    workspaceFolder,
    characterAssets: services.characterAssets(open),
    resolveAuthState: () => accountSwitch.resolveAuthState(),
  }
  const { personalSync, autoSync } = services.sync(desktop)
  const followers = { ...desktop, storeManager, personalSync, autoSync }
  const accountSwitch = new AccountSwitch(followers, (name, work) => logs.startup.phase(name, work), startup.saveLastEdits)
  const { settled } = await accountSwitch.initialize(signIn)
  accountSwitch.watchFolder()

  await run(startup, 'character assets', desktop.characterAssets)
  cloudAccount.answerRequests(desktop.resolveAuthState)
  startup.connectStore(desktop)
  void settled.then(() => autoSync.start())
  windows.on('focus', () => autoSync.schedule({ pull: true, delayMs: 0 }))
  life.beforeQuit('sync', () => autoSync.finish(), LAST_SYNC_LIMIT_MS)
  return desktop
}

/** No window is open any more. What can't go by then goes at the next start. */
const LAST_SYNC_LIMIT_MS = 20_000

async function run({ life }: Startup, name: string, service: BackgroundService): Promise<BackgroundService> {
  life.beforeQuit(name, () => service.stop())
  await service.start()
  return service
}

/** Agents' tasks that were cut off go on as soon as their account and its folder are there. */
function recoverAgentTasks({ store, workspaceFolder, production }: Desktop): () => void {
  // After the write or the change that calls for it. Without a folder it would ask the user for one, who has done nothing.
  const recover = () =>
    queueMicrotask(() => {
      if (workspaceFolder.getState().writable) production.generationTasks.recoverInterruptedTasks()
    })
  recover()
  const stops = [
    store.subscribe(({ scope }) => (scope === 'settings' || scope === 'projects') && recover()),
    workspaceFolder.subscribe(({ status, initializing, writable }) => {
      if (status === 'ready' && !initializing && writable) recover()
    }),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

function updateHooks(running: BackgroundService[], storeManager: OpenData['storeManager']): UpdateHooks {
  let stopped: BackgroundService[] = []
  return {
    async prepareApplication() {
      for (const service of running) {
        // Before it stops: one that fails half-way has to be started again too.
        stopped.unshift(service)
        await service.stop()
      }
      storeManager.prepareForAppUpdate()
    },
    async recoverApplication() {
      const services = stopped
      stopped = []
      const failures: unknown[] = []
      for (const service of services) {
        try {
          await service.start()
        } catch (error) {
          failures.push(error)
        }
      }
      if (failures.length > 0) throw new AggregateError(failures, 'Not every service could be started again.')
    },
  }
}
