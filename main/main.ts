import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DesktopAccount } from './account'
import { connectCapabilities } from './capabilities'
import { readCloudGenerationConfig } from './cloud'
import { DatabaseMigrationRecoveryService, databaseRecoveryRequests, type RecoveryHooks } from './database-safety'
import { earlierStores } from './earlier-stores'
import { createMediaTools, probeCanvasExternalMedia, WebImages } from './media'
import { createProviderNetwork } from './media-providers'
import { AppLife, appDataFolder, makePrivateFolder, readAppInfo } from './platform/app-life'
import { ScriptBridge } from './platform/bridge'
import { cloudAddressSetting } from './platform/build-settings'
import { PageClipboard } from './platform/clipboard'
import { NativeDialogs } from './platform/dialogs'
import { NetworkSessions } from './platform/network'
import { InterfaceServer } from './platform/page-server/interface-server'
import { INTERFACE_ORIGIN } from './platform/page-server/own-addresses'
import { passToServer } from './platform/page-server/pass-to-server'
import { DEVELOPMENT_SCRIPTS, withScriptPolicy } from './platform/page-server/script-policy'
import { serveFolder } from './platform/page-server/serve-folder'
import { SecureStrings, SystemKeychain } from './platform/secure-strings'
import { openExternal, openPath, showItemInFolder, trashItem } from './platform/system-links'
import type { AppWindow } from './platform/windows/app-window'
import { AppWindows } from './platform/windows/app-windows'
import { ProductionGuide } from './production-guide'
import { RenderWorker } from './render-worker'
import { parseNovelDocument } from './scripts'
import { agentServices } from './shell/agent-services'
import { startAssistant } from './shell/assistant-service'
import { canvasWebpCopies } from './shell/canvas-webp-copies'
import { CLOUD_PATH, passCloudRequests } from './shell/cloud-pass/pass-cloud-requests'
import { createRecoveryDevelopmentUserDataDirectory, resolveDevelopmentUserDataDirectory } from './shell/development-folders'
import { restartDevelopmentDesktop } from './shell/development-restart'
import { DiagnosticLogService, diagnosticsRequests } from './shell/diagnostics'
import { loadDesktopEnvFiles } from './shell/environment-files'
import { RuntimeDiagnostics, StartupDiagnostics, withTimeout } from './shell/logs'
import { folderDialogTitle } from './shell/folder-dialog-title'
import { MainWindow } from './shell/main-window'
import { starterPackagePath } from './shell/open-data'
import { ownKeyServices } from './shell/own-key-services'
import { NetworkProxy, proxyRequests } from './shell/proxy'
import { SaveHandshake } from './shell/save-handshake'
import type { Desktop, DesktopServices } from './shell/services'
import { completePackagedStartupSmoke } from './shell/smoke-check'
import { startDesktop } from './shell/start-desktop'
import { startupFailureDialog } from './shell/startup-page'
import { connectSync } from './shell/sync-services'
import { registerSystemIpc } from './shell/system'
import { connectDesktopUpdates, type DesktopUpdateService } from './shell/updates'
import { type MediaTools, registerLocalStoreIpc, registerTovanAssetProtocol } from './store'
import { LocalWorkspaceService } from './workspace-folder'

/** The services that keep the user's data. */
const dataServices: Pick<DesktopServices, 'databaseRecovery' | 'earlierStores' | 'workspaceFolder'> = {
  databaseRecovery({ info: { userDataFolder: userDataDir, version }, bridge }, hooks) {
    const service = new DatabaseMigrationRecoveryService({ userDataDir, appVersion: version, canUseIsolatedDevelopmentData: !packaged })
    bridge.handle('databaseRecovery', databaseRecoveryRequests(service, hooks))
    return service
  },
  earlierStores,
  workspaceFolder: ({ store }, { forbiddenFolders }) =>
    new LocalWorkspaceService({
      store,
      forbiddenFolders,
      platform: { openPath, showItemInFolder, trashItem },
      probeMedia: probeCanvasExternalMedia,
    }),
}

/** How long the page may take to save its last edits when the program ends or another account takes over. */
const LAST_SAVE_LIMIT_MS = 4000
const PROXY_LIMIT_MS = 10_000

// A terminal that was closed must not end the program.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})

const rootFolder = join(import.meta.dirname, '../..')
const packaged = !existsSync(join(rootFolder, 'package-lock.json'))
loadDesktopEnvFiles({ rootFolder, packaged })
const env = process.env
const developmentFolders = { appDataDir: appDataFolder(), workspaceDirectory: process.cwd() }
const userDataFolder = packaged
  ? undefined
  : resolveDevelopmentUserDataDirectory({ ...developmentFolders, explicitDirectory: env.TOVAN_DESKTOP_USER_DATA_DIR })
const info = readAppInfo({ rootFolder, packaged, userDataFolder })

const dialogs = new NativeDialogs()
/** The user reads why there is no window, and the program ends after that. */
let tellsFailure = false
const life = new AppLife()
life.start()
if (await takeUserDataFolder()) {
  const logs = { runtime: new RuntimeDiagnostics(info.userDataFolder), startup: new StartupDiagnostics(info.userDataFolder) }
  await start(logs).catch((failure) => endWithoutWindow(logs, failure))
} else process.exit()

/** False when the program already runs on the folder. Where nothing can be written there, the user learns it and the program ends. */
async function takeUserDataFolder(): Promise<boolean> {
  try {
    makePrivateFolder(info.userDataFolder)
    return await life.becomeOnlyInstance(info.userDataFolder)
  } catch (failure) {
    await endWithoutWindow(undefined, failure)
    return false
  }
}

interface Logs {
  runtime: RuntimeDiagnostics
  startup: StartupDiagnostics
}

async function start(logs: Logs) {
  logs.runtime.installConsoleCapture()
  const session = { appVersion: info.version, arch: process.arch, platform: process.platform, packaged }
  logs.runtime.info('runtime-session', session)
  logs.startup.startSession(session)

  const network = new NetworkSessions()
  const proxy = new NetworkProxy({ sessions: network, userDataFolder: info.userDataFolder })
  const providerNetwork = createProviderNetwork(network.default, proxy)
  const secureStrings = new SecureStrings(new SystemKeychain(info.name))
  const developmentUrl = packaged ? undefined : env.TOVAN_INTERFACE_URL
  const pages = developmentUrl
    ? withScriptPolicy(passToServer(developmentUrl), DEVELOPMENT_SCRIPTS)
    : withScriptPolicy(serveFolder(join(rootFolder, 'dist/page')))
  const server = new InterfaceServer(pages)
  server.serve(`${CLOUD_PATH}/`, passCloudRequests({ address: cloudAddressSetting(env), fetch: network.default.fetch }))
  await server.start()
  const windows = new AppWindows({
    profileFolder: join(info.userDataFolder, 'browser'),
    own: server,
    // The browser falls back on it only where no graphics card draws the director stage.
    softwareWebGl: true,
    // On Linux the browser doesn't ask the system which language its user speaks.
    switches: [...proxy.configureProxyCommandLineFromEnvironment(), `--accept-lang=${info.locale}`],
    // Lets tests click through the program. Never in an installed one.
    debuggingPort: packaged || !env.TOVAN_DEBUGGING_PORT ? undefined : Number(env.TOVAN_DEBUGGING_PORT),
  })
  const interfaceUrl = `${INTERFACE_ORIGIN}/`
  const pageScript = readFileSync(join(rootFolder, 'dist/bridge/bridge.js'), 'utf8')
  const bridge = new ScriptBridge({ server, pageAddress: interfaceUrl, pageScript })
  bridge.start()
  const saveHandshake = new SaveHandshake(bridge)
  bridge.handle('pageScript', saveHandshake.handlers)

  const saveEditsOf = (opened: AppWindow) =>
    saveHandshake
      .requestWindowSave(opened, LAST_SAVE_LIMIT_MS)
      .catch((error) => console.error('[TovanStudio][app] The last edits could not be saved.', error))
  const saveLastEdits = async () => window.current && saveEditsOf(window.current)
  const readyFile = env.TOVAN_DESKTOP_SMOKE_READY_FILE
  const window = new MainWindow({
    info,
    windows,
    bridge,
    interfaceUrl,
    logs,
    loadMode: developmentUrl ? 'development-url' : 'packaged-file',
    afterLoad: async (opened, outcome) => {
      if (readyFile) await completePackagedStartupSmoke({ info, life, startupLog: logs.startup, readyFile }, opened, outcome)
    },
    beforeClose: saveEditsOf,
    endWithoutWindow: (failure) => endWithoutWindow(logs, failure),
  })
  const closeWindows = () => windows.close()
  const closeWindowsLast = life.beforeQuit('windows', closeWindows)
  life.on('second-instance', () => void window.bringForward())
  life.on('window-all-closed', () => process.platform !== 'darwin' && !tellsFailure && void life.quit())
  windows.on('all-closed', () => life.announce('window-all-closed'))
  windows.on('lost', () => window.recover())

  const productionGuide = new ProductionGuide(join(import.meta.dirname, 'agent-skill/guide.json'))
  let media: MediaTools | undefined
  const mediaTools = ({ store }: Pick<Desktop, 'store'>) => (media ??= createMediaTools(store))
  let updates: DesktopUpdateService | undefined
  try {
    await startDesktop({
      info,
      life,
      bridge,
      windows,
      window,
      logs,
      services: {
        ...dataServices,
        sync: connectSync,
        ...ownKeyServices({ secureStrings, fetch: providerNetwork.fetch }),
        cloudAccount: () =>
          new DesktopAccount({
            userDataFolder: info.userDataFolder,
            cloudAddress: () => readCloudGenerationConfig().baseUrl,
            fetch: network.default.fetch,
            secureStrings,
            bridge,
            windows,
            dialogs,
          }),
        capabilities: (desktop) => connectCapabilities(desktop, providerNetwork, { defaultSession: network.default, proxy }),
        ...agentServices({ secureStrings, dialogs, network: network.default, productionGuide, mediaTools }),
        agentRuntime: (desktop) => startAssistant(desktop, { dialogs, network: network.default, proxy, productionGuide }),
        renderWorker: ({ store }) => new RenderWorker({ windows, findAssetFile: (blobHash) => store.blobs.getAssetFile(blobHash) }),
      },
      recoveryHooks: recoveryHooks(),
      configureProxy: () => withTimeout(proxy.configureDefaultSessionProxy(), PROXY_LIMIT_MS, 'Default session proxy configuration'),
      saveLastEdits,
      connectReports: (cloudAccount) => {
        const account = cloudAccount.isCloudConfigured() ? cloudAccount : undefined
        const reports = new DiagnosticLogService({ info, account, runtimeLog: logs.runtime, session: network.default })
        bridge.handle('diagnostics', diagnosticsRequests(reports))
      },
      connectStore: ({ store, workspaceFolder }) => {
        const clipboard = new PageClipboard(() => window.current!)
        registerSystemIpc(bridge, { info, windows, clipboard, dialogs, openExternal })
        registerTovanAssetProtocol(store, server)
        const webImages = new WebImages(network.default)
        registerLocalStoreIpc(bridge, {
          store,
          workspaceFolder,
          media: mediaTools({ store }),
          acquireWebpCopy: canvasWebpCopies(store),
          parseNovelDocument,
          fetchWebImage: (url) => webImages.fetch(url),
          dialogs,
          findDialogOwner: (opened) => opened,
          starterPackagePath: starterPackagePath(info),
          folderDialogTitle: folderDialogTitle(info.locale),
          styleImageFolder: join(rootFolder, 'dist/page'),
          shareLinks: {
            fetch: (...request) => network.default.fetch(...request),
            temporaryFolder: tmpdir(),
            policy: { shareDomain: env.TOVAN_SHARE_DOMAIN ?? null, allowDevelopmentHosts: !packaged },
          },
        })
        bridge.handle('settings', proxyRequests(proxy))
      },
      connectUpdates: ({ store }, hooks) => {
        updates = connectDesktopUpdates({ info, life, bridge, store, window, saveHandshake, hooks, session: network.default })
      },
    })
    updates?.start()
    // First of all steps from now on: nothing can be edited any more while the services end.
    closeWindowsLast()
    life.beforeQuit('windows', closeWindows)
    life.beforeQuit('last edits', saveLastEdits)
    life.on('activate', () => void window.bringForward())
  } catch (error) {
    // What a start-up misses that was told to quit is no failure.
    if (!life.quitting) await window.showFailure(error)
  }
}

/** Tells the user through the system why nothing appears, and ends the program. */
async function endWithoutWindow(logs: Logs | undefined, failure: unknown) {
  if (life.quitting) return
  tellsFailure = true
  process.exitCode = 1
  console.error('[TovanStudio][app] The program has no window.', failure)
  await dialogs.showMessageDialog(startupFailureDialog(info.locale, { error: failure, logPath: logs?.startup.logPath })).catch(() => {})
  await life.quit()
}

function recoveryHooks(): RecoveryHooks {
  const always = { openPath, quit: () => life.quit() }
  if (packaged) return { ...always, restartAfterRepair: () => life.quit({ relaunch: true }) }
  return {
    ...always,
    restartAfterRepair: () => restartDevelopmentDesktop(info.userDataFolder),
    async restartWithIsolatedDevelopmentData({ incidentId, currentTargetMigrationVersion }) {
      const folder = createRecoveryDevelopmentUserDataDirectory({
        ...developmentFolders,
        incidentId,
        migrationVersion: currentTargetMigrationVersion,
      })
      mkdirSync(folder, { recursive: true })
      await restartDevelopmentDesktop(folder)
    },
  }
}
