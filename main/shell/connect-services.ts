import { dirname } from 'node:path'
import type { LocalStoreChange } from '#schema/records/local-store-change'
import { AccountSwitch } from './account-switch'
import type { OpenData } from './open-data'
import type { BackgroundService, Desktop, WorkspaceFolderState } from './services'
import type { Startup, UpdateHooks } from './start-desktop'

type Filling<Type> = { -readonly [Name in keyof Type]: Type[Name] }

/** Builds the services over the open store, in the order in which they need each other. They end in the reverse order. */
export async function connectServices(startup: Startup, { signIn, ...data }: OpenData): Promise<void> {
  const { info, bridge, life, services, logs, windows } = startup
  const { storeManager, cloudAccount } = data
  const { store } = storeManager

  const base: Filling<Omit<Desktop, 'accountSwitch'>> = { info, bridge, store, ...data }
  const accountSwitch = new AccountSwitch(base, (name, run) => logs.startup.phase(name, run), startup.saveLastEdits)
  // One object, so that the account switch finds the services that are added below.
  const desktop: Filling<Desktop> = Object.assign(base, { accountSwitch })

  const folder = services.workspaceFolder?.(desktop, {
    forbiddenFolders: [info.userDataFolder, dirname(info.resourcesFolder), info.resourcesFolder],
  })
  desktop.workspaceFolder = folder
  if (folder) life.beforeQuit('workspace folder', () => folder.stop())
  desktop.personalSync = services.personalSync?.(desktop)
  const { settled } = await accountSwitch.initialize(signIn)

  const autoSync = services.autoSync?.(desktop, { mayRun: () => folder?.getState().writable === true })
  desktop.autoSync = autoSync
  accountSwitch.watchFolder()

  desktop.characterAssets = await run(startup, 'character assets', services.characterAssets?.(desktop))
  cloudAccount?.answerRequests((state) => accountSwitch.resolveAuthState(state))
  startup.connectStore(desktop)
  if (autoSync) {
    void settled.then(() => autoSync.start())
    windows.on('focus', () => autoSync.schedule({ pull: true, delayMs: 0 }))
    life.beforeQuit('sync', () => autoSync.stop())
  }

  desktop.capabilities = services.capabilities?.(desktop)
  desktop.renderWorker = services.renderWorker?.(desktop)
  desktop.production = services.production?.(desktop)
  life.beforeQuit('cloud task recovery', recoverCloudTasks(desktop))
  const agentRuntime = services.agentRuntime?.(desktop)
  desktop.agentRuntime = agentRuntime
  if (agentRuntime) life.beforeQuit('assistant', () => agentRuntime.close())
  desktop.mcpServer = await logs.startup.phase('mcp-start', () => run(startup, 'MCP server', services.mcpServer?.(desktop)))
  desktop.remoteAssistant = await run(startup, 'remote assistant', services.remoteAssistant?.(desktop))
  startup.connectUpdates(desktop, updateHooks(desktop))
}

async function run<Service extends BackgroundService>({ life }: Startup, name: string, service: Service | undefined) {
  if (!service) return undefined
  life.beforeQuit(name, () => service.stop())
  await service.start()
  return service
}

/** Tasks of the cloud that were cut off go on as soon as their account and its folder are there. */
function recoverCloudTasks({ store, workspaceFolder, production }: Desktop): () => void {
  if (!production) return () => {}
  // After the write or the change that calls for it.
  const recover = () => queueMicrotask(() => production.generationTasks.recoverInterruptedCloudTasks())
  recover()
  const stops = [
    store.subscribe(({ scope }: LocalStoreChange) => (scope === 'settings' || scope === 'projects') && recover()),
    workspaceFolder?.subscribe(({ status, initializing, writable }: WorkspaceFolderState) => {
      if (status === 'ready' && !initializing && writable) recover()
    }),
  ]
  return () => {
    for (const stop of stops) stop?.()
  }
}

function updateHooks(desktop: Desktop): UpdateHooks {
  const { remoteAssistant, mcpServer, workspaceFolder, characterAssets, storeManager } = desktop
  let stopped: BackgroundService[] = []
  return {
    async prepareApplication() {
      for (const service of [remoteAssistant, mcpServer, workspaceFolder, characterAssets]) {
        if (!service) continue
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
