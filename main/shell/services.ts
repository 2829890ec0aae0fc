import type { LocalWorkspaceState } from '#bridge/local-store/workspace-folder'
import type { AuthSessionService } from '../account'
import type { CapabilityService } from '../capabilities'
import type { VolcengineCharacterAssetManager } from '../character-assets'
import type { DatabaseMigrationRecoveryService, RecoveryHooks } from '../database-safety'
import type { EarlierStores } from '../earlier-stores'
import type { AppInfo } from '../platform/app-life'
import type { ScriptBridge } from '../platform/bridge'
import type { AppWindow } from '../platform/windows/app-window'
import type { ProductionServices } from '../production-tools'
import type { ByokKeyStore } from '../provider-keys'
import type { RenderWorker } from '../render-worker'
import type { AccountLocalStoreManager, LocalStore } from '../store'
import type { LocalWorkspaceService } from '../workspace-folder'
import type { AccountSwitch } from './account-switch'

/** What services are built from. A place stays empty when its service isn't part of this build. */
export interface Desktop {
  readonly info: AppInfo
  readonly bridge: ScriptBridge
  readonly storeManager: AccountLocalStoreManager
  readonly store: LocalStore
  readonly accountSwitch: AccountSwitch
  readonly databaseRecovery?: DatabaseRecovery
  readonly providerKeys?: ProviderKeys
  readonly cloudAccount?: CloudAccount
  readonly workspaceFolder?: WorkspaceFolder
  readonly personalSync?: PersonalSync
  readonly autoSync?: AutoSync
  readonly characterAssets?: CharacterAssets
  readonly capabilities?: CapabilityService
  readonly renderWorker?: RenderWorker
  readonly production?: ProductionServices
  readonly agentRuntime?: AgentRuntime
  readonly mcpServer?: BackgroundService
  readonly remoteAssistant?: BackgroundService
}

/**
 * The services that start-up builds, in its order. A service is added by giving its entry in `main.ts`; one without an entry
 * is absent: its steps are left out, and the interface finds that nobody answers its requests. Each entry also registers the
 * requests that its service answers.
 */
export interface DesktopServices {
  databaseRecovery(desktop: Pick<Desktop, 'info' | 'bridge'>, hooks: RecoveryHooks): DatabaseRecovery
  earlierStores: EarlierStores
  providerKeys(desktop: Pick<Desktop, 'info' | 'bridge'>): ProviderKeys
  cloudAccount(desktop: Pick<Desktop, 'info' | 'bridge'>): CloudAccount
  workspaceFolder(desktop: Desktop, options: { forbiddenFolders: string[] }): WorkspaceFolder
  personalSync(desktop: Desktop): PersonalSync
  autoSync(desktop: Desktop, options: { mayRun: () => boolean }): AutoSync
  characterAssets(desktop: Desktop): CharacterAssets
  capabilities(desktop: Desktop): CapabilityService | undefined
  renderWorker(desktop: Desktop): RenderWorker
  production(desktop: Desktop): ProductionServices
  agentRuntime(desktop: Desktop): AgentRuntime
  mcpServer(desktop: Desktop): BackgroundService
  remoteAssistant(desktop: Desktop): BackgroundService
}

/** Starting a running one and stopping a stopped one does nothing. */
export interface BackgroundService {
  start(): void | Promise<void>
  stop(): void | Promise<void>
}

export type DatabaseRecovery = DatabaseMigrationRecoveryService

export type ProviderKeys = ByokKeyStore

export type SignInState = { status: 'authenticated'; user: { id: string; username?: string | null } } | { status: string; user?: undefined }

type AccountChannel =
  'isCloudConfigured' | 'getCredential' | 'invalidateCredential' | 'requestCloudApi' | 'downloadCloudAsset' | 'subscribe'

export interface CloudAccount extends Pick<AuthSessionService, AccountChannel> {
  /** Restores the stored sign-in. */
  bootstrap(): Promise<SignInState>
  getState(): SignInState
  /** Answers the interface from now on. A request that changes who is signed in waits for `onChange` before it answers. */
  answerRequests(onChange: (state: SignInState) => Promise<void>): void
  /** Has the window open its sign-in dialog; nothing happens once it is closed. */
  requestSignIn(window: AppWindow, reason: string): void
  /** Settles at once when somebody is signed in. Fails when the user cancels the sign-in, and after ten minutes. */
  waitForAuthentication(): Promise<void>
  /** Tells every window. */
  announceState(state: SignInState): void
}

export type WorkspaceFolder = LocalWorkspaceService
export type WorkspaceFolderState = Pick<LocalWorkspaceState, 'status' | 'rootPath' | 'initializing' | 'writable'>

export interface PullProgress {
  phase: string
  completed: number
  total: number | null
}

export interface PersonalSync {
  pullPersonalWorkspace(onProgress: (progress: PullProgress) => void): Promise<unknown>
}

export interface AutoSync {
  start(): void
  stop(): void
  pauseAndDrain(): Promise<void>
  onAccountChanged(): void
  schedule(options: { pull: boolean; delayMs: number }): void
}

export type CharacterAssets = BackgroundService & Pick<VolcengineCharacterAssetManager, 'scheduleRescan' | 'ensureCharacter'>

export interface AgentRuntime {
  /** Saves every conversation before its first wait. */
  close(): Promise<void>
}
