import { randomUUID } from 'node:crypto'
import type { Agent } from 'node:http'
import type { RemoteAssistantInput, RemoteAssistantOverview } from '#bridge/assistant-connections'
import type { AuthSessionService } from '../account'
import { parseEmbeddedJson } from '../db'
import { createQueue } from '../platform/private-files'
import type { SecureFile } from '../platform/secure-strings'
import type { ProductionServices } from '../production-tools'
import { type CommandContext, executeCommand, flushResults } from './command-runner'
import { isRegistration, isValidBaseUrl, postAsDevice, postToRelay, type RemoteAssistantRegistration } from './relay-api'
import { openRelaySocket, type RemoteMcpCommand } from './relay-socket'
import { createRemoteTools, type RemoteToolSet } from './remote-tools'
import { shareRemoteArtifact } from './share-artifact'

interface Deps {
  appName: string
  isCloudConfigured(): boolean
  stateFile: SecureFile
  account: Pick<AuthSessionService, 'getCredential' | 'requestCloudApi' | 'subscribe'> & {
    getState(): { status: string; user?: { id: string } }
  }
  services: ProductionServices
  network: { fetch: typeof fetch; webSocketAgent?: Agent }
}

const MAX_QUEUED_COMMANDS = 8

/** Binds this desktop to the cloud, so that an assistant that runs there can use its production tools while it is online. */
export class RemoteAssistantClient {
  readonly #deps: Deps
  readonly #commandsInTurn = createQueue()
  readonly #queuedIds = new Set<string>()
  #registration: RemoteAssistantRegistration | undefined
  #tools: Promise<RemoteToolSet> | undefined
  #status: RemoteAssistantOverview['status'] = 'disabled'
  #error: RemoteAssistantOverview['error']
  /** Raised by every attempt and every stop, so that what an earlier one left behind does nothing. */
  #epoch = 0
  #retries = 0
  /** Ends the socket, or the wait for the next attempt. */
  #endTransport: (() => void) | undefined
  #stopListening: (() => void) | undefined
  #hasRecovered = false

  constructor(deps: Deps) {
    this.#deps = deps
  }

  async start(): Promise<void> {
    if (this.#stopListening) return
    const { stateFile, account, services } = this.#deps
    const stops = [account.subscribe(() => this.#followAccount()), services.localStore.onAccessChange(() => this.#followAccount())]
    this.#stopListening = () => stops.forEach((stop) => stop())
    const saved = parseEmbeddedJson((await stateFile.read().catch(() => undefined)) ?? '')
    if (isRegistration(saved)) this.#registration = saved
    void this.#connect()
  }

  /** The registration stays saved. */
  async stop(): Promise<void> {
    this.#stopListening?.()
    this.#stopListening = undefined
    this.#stopTransport()
    await this.#closeTools()
  }

  overview(): RemoteAssistantOverview {
    const { input, credential } = this.#current() ?? {}
    return {
      ...input,
      status: credential ? this.#status : 'disabled',
      configured: this.#deps.isCloudConfigured(),
      authenticated: this.#identity() !== undefined,
      mcpUrl: credential?.mcp_url,
      expiresAt: credential?.device.expires_at,
      error: this.#error,
      workspaces: this.#deps.services.localStore.listWorkspaces().map(({ id, name, kind }) => ({ id, name, kind })),
    }
  }

  /** Who is signed in, and where. */
  authorizationIdentity(): string | undefined {
    const identity = this.#identity()
    return identity && `${identity.ownerId}:${identity.baseUrl}`
  }

  async enable(input: RemoteAssistantInput): Promise<void> {
    const { stateFile, services, network, appName } = this.#deps
    const identity = this.#identity()
    if (!identity) throw new Error('REMOTE_ACCOUNT_REQUIRED')
    if (!(await stateFile.isAvailable())) this.#refuse('secureStorage', 'REMOTE_SECURE_STORAGE_REQUIRED')
    if (!isValidBaseUrl(identity.baseUrl)) this.#refuse('httpsRequired', 'REMOTE_HTTPS_REQUIRED')
    const workspace = services.localStore.listWorkspaces().find(({ id }) => id === input.workspaceId)
    if (!workspace) throw new Error('REMOTE_WORKSPACE_DENIED')
    const installationId = this.#registration?.installationId ?? randomUUID()
    await this.disable()
    try {
      const { catalog } = await this.#requireTools(identity.ownerId, input)
      const credential = await postToRelay(network.fetch, identity, 'devices', {
        name: appName,
        installation_id: installationId,
        workspace_id: workspace.id,
        workspace_name: workspace.name,
        generation_mode: input.generationMode,
        max_generation_submissions: input.maxGenerationSubmissions,
        tools: catalog,
      })
      const registration = { version: 1, ownerId: identity.ownerId, installationId, baseUrl: identity.baseUrl, input, credential }
      if (!isRegistration(registration)) throw new Error('REMOTE_INVALID_MESSAGE')
      this.#registration = registration
      if (!this.#current()) throw new Error('REMOTE_ACCOUNT_CHANGED')
      await stateFile.write(JSON.stringify(registration))
    } catch (error) {
      await this.disable()
      throw error
    }
    await this.reconnect()
  }

  async disable(): Promise<void> {
    const { stateFile, network } = this.#deps
    const registration = this.#registration
    this.#registration = undefined
    this.#stopTransport()
    this.#status = 'disabled'
    if (this.#error === 'connection' || this.#error === 'authorization') this.#error = undefined
    await Promise.allSettled([
      this.#closeTools(),
      stateFile.remove(),
      registration && postAsDevice(network.fetch, registration, 'disconnect', {}),
    ])
  }

  reconnect(): Promise<void> {
    this.#error = undefined
    this.#retries = 0
    return this.#connect()
  }

  #identity() {
    const { user, status } = this.#deps.account.getState()
    const credential = this.#deps.account.getCredential()
    if (status !== 'authenticated' || !user || !credential) return undefined
    return { ownerId: user.id, baseUrl: credential.baseUrl.replace(/\/$/, ''), token: credential.token }
  }

  #isOfSignedInAccount({ ownerId, baseUrl }: RemoteAssistantRegistration): boolean {
    const identity = this.#identity()
    return identity?.ownerId === ownerId && identity.baseUrl === baseUrl
  }

  /** The saved registration, while its account is signed in and its store is open. */
  #current(): RemoteAssistantRegistration | undefined {
    const registration = this.#registration
    const isOwnStore = registration?.ownerId === this.#deps.services.localStore.getAccessContext().userId
    return registration && isOwnStore && this.#isOfSignedInAccount(registration) ? registration : undefined
  }

  #followAccount(): void {
    if (!this.#registration || this.#deps.account.getState().status === 'bootstrapping') return
    if (!this.#isOfSignedInAccount(this.#registration)) void this.disable()
    else if (this.#status === 'disabled') void this.#connect()
  }

  async #connect(): Promise<void> {
    const registration = this.#current()
    if (!registration || !this.#stopListening) return
    this.#stopTransport()
    const epoch = this.#epoch
    if (Date.parse(registration.credential.device.expires_at) <= Date.now()) return this.#lose(true)
    this.#status = 'connecting'
    const { network, services } = this.#deps
    try {
      const context = { ...this.#contextOf(registration), tools: await this.#requireTools(registration.ownerId, registration.input) }
      if (epoch !== this.#epoch) return
      // Before the first socket, so that no command of this run is taken for an interrupted one.
      if (!this.#hasRecovered)
        services.localStore.remoteCommands.recoverRemoteCommands(registration.credential.device.id, registration.input.workspaceId)
      this.#hasRecovered = true
      this.#endTransport = openRelaySocket(registration, network.webSocketAgent, {
        onOpen: () => {
          this.#status = 'online'
          this.#error = undefined
          this.#retries = 0
          void this.#inTurn(() => flushResults(context))
        },
        onHeartbeat: () => this.#followAccount(),
        onCommand: (command) => this.#take(context, command, epoch),
        onClose: (isRefused) => this.#lose(isRefused),
      })
    } catch {
      if (epoch === this.#epoch) this.#lose(false)
    }
  }

  #take(context: CommandContext, command: RemoteMcpCommand, epoch: number): void {
    const queued = this.#queuedIds
    if (Date.parse(command.deadline) <= Date.now() || queued.has(command.id) || queued.size >= MAX_QUEUED_COMMANDS) return
    queued.add(command.id)
    void this.#inTurn(async () => {
      if (epoch === this.#epoch && context.isCurrent()) await executeCommand(context, command)
    }).finally(() => queued.delete(command.id))
  }

  #inTurn(work: () => Promise<void>): Promise<void> {
    return this.#commandsInTurn(work).catch(() => {
      this.#error = 'connection'
    })
  }

  #lose(isRefused: boolean): void {
    this.#status = isRefused ? 'expired' : 'offline'
    this.#error = isRefused ? 'authorization' : 'connection'
    if (isRefused) return
    const delayMs = Math.min(60_000, 1000 * 2 ** this.#retries) * (0.7 + Math.random() * 0.6)
    this.#retries += 1
    const timer = setTimeout(() => void this.#connect(), delayMs).unref()
    this.#endTransport = () => clearTimeout(timer)
  }

  #stopTransport(): void {
    this.#epoch += 1
    this.#endTransport?.()
    this.#endTransport = undefined
  }

  #contextOf(registration: RemoteAssistantRegistration): Omit<CommandContext, 'tools'> {
    const { services, network } = this.#deps
    return { store: services.localStore, fetch: network.fetch, registration, isCurrent: () => this.#current() === registration }
  }

  #requireTools(ownerId: string, { workspaceId, generationMode: route, shareOutputs }: RemoteAssistantInput): Promise<RemoteToolSet> {
    const shareAsset = (blobHash: string) => {
      const registration = this.#current()
      if (!registration?.input.shareOutputs) throw new Error('REMOTE_SHARING_DISABLED')
      return shareRemoteArtifact({ ...this.#contextOf(registration), account: this.#deps.account }, blobHash)
    }
    const grant = { ownerId, workspaceId, route, ...(shareOutputs && { shareAsset }) }
    this.#tools ??= createRemoteTools(this.#deps.services, grant).catch((error) => {
      // The next attempt builds them anew.
      this.#tools = undefined
      throw error
    })
    return this.#tools
  }

  async #closeTools(): Promise<void> {
    const tools = this.#tools
    this.#tools = undefined
    await (await tools?.catch(() => undefined))?.close()
  }

  #refuse(error: RemoteAssistantOverview['error'], code: string): never {
    this.#error = error
    throw new Error(code)
  }
}
