import type { AssistantConversation, AssistantRecoverySnapshot, AssistantTurnInput } from '#schema/records/assistant-conversation'
import type {
  AgentConfiguration,
  AgentId,
  AgentProbeResult,
  AssistantAccessState,
  AssistantEngineInfo,
} from '#schema/records/assistant-engines'
import type { AssistantHistoryPage } from '#schema/records/assistant-history'
import type { AssistantImportFile, AssistantImportResult, AssistantMention } from '#schema/records/assistant-inputs'
import type { AssistantSkillCatalog } from '#schema/records/assistant-skills'
import { sha256Hex } from '../db'
import type { ProductionServices } from '../production-tools'
import type { LocalStore } from '../store'
import { type AssistantAccessClient, assistantAccessError } from './access'
import { agentErrorCode } from './agent-error'
import { prepareTurn } from './conversation/admit-turn'
import { CloudBilling } from './conversation/cloud-billing'
import { connectEngine } from './conversation/connect-engine'
import { Conversations } from './conversation/conversations'
import type { LiveAssistantConversation } from './conversation/live-conversation'
import { activeUser, assertProject, hasProject } from './conversation/project-access'
import { restoredState } from './conversation/restored-state'
import { runTurn } from './conversation/run-turn'
import { type Engines, listEngines, probeAgent } from './engine-list'
import { AssistantInputCache, assistantMentions, importAssistantFile } from './inputs'
import type { AssistantSkills } from './skills/assistant-skills'

export interface AgentRuntimeHost {
  services: ProductionServices
  engines: Engines
  skills: AssistantSkills
  /** Without a cloud to ask, everybody may use the assistant. */
  access?: Pick<AssistantAccessClient, 'read' | 'assertAllowed' | 'subscribe' | 'close'>
}

const ACCESS_REFRESH_MS = 15_000

/** The assistant: one conversation for each project, one turn at a time. Every state that it answers is a copy. */
export class DesktopAgentRuntime {
  readonly #host: AgentRuntimeHost
  readonly #store: LocalStore
  readonly #conversations: Conversations
  readonly #billing: CloudBilling
  readonly #inputCache = new AssistantInputCache()
  /** By project: requests whose turn has not started yet. */
  readonly #pendingSends = new Map<string, AbortController>()
  #probeController: AbortController | undefined
  #stops: (() => void)[] = []

  constructor(host: AgentRuntimeHost) {
    this.#host = host
    this.#store = host.services.localStore
    this.#conversations = new Conversations(this.#store)
    this.#billing = new CloudBilling({ store: this.#store, conversations: this.#conversations, cloud: host.engines.cloud })
  }

  start(): void {
    const { access } = this.#host
    this.#stops.push(this.#store.subscribe(() => this.#detach(({ owner, state }) => !hasProject(this.#store, state.projectId, owner))))
    if (!access) return
    const refresh = setInterval(() => void access.read(), ACCESS_REFRESH_MS).unref()
    const unsubscribe = access.subscribe(({ allowed }) => {
      if (allowed) return
      this.#probeController?.abort()
      this.#detach(() => true)
    })
    this.#stops.push(() => clearInterval(refresh), unsubscribe)
  }

  /** Saves every conversation before its first wait. */
  async close(): Promise<void> {
    for (const stop of this.#stops.splice(0)) stop()
    this.#host.access?.close()
    this.#inputCache.clear()
    for (const controller of [this.#probeController, ...this.#pendingSends.values()]) controller?.abort()
    await this.#conversations.close()
  }

  async access(force = false): Promise<AssistantAccessState> {
    return this.#host.access?.read(force) ?? { allowed: true, reason: 'open' }
  }

  /** Answers as soon as the turn has started. A stop while the access is still being read counts too. */
  async sendAuthorized(input: AssistantTurnInput): Promise<AssistantConversation> {
    const { projectId } = input
    if (this.#conversations.isClosing || this.#pendingSends.has(projectId)) throw new Error('AGENT_BUSY_OR_ENDED')
    const preparation = new AbortController()
    this.#pendingSends.set(projectId, preparation)
    try {
      const owner = activeUser(this.#store)
      const access = await this.access(true)
      assertProject(this.#store, projectId, owner)
      if (!access.allowed) throw new Error(assistantAccessError(access))
      return await this.#sendTurn(input, preparation.signal)
    } finally {
      this.#pendingSends.delete(projectId)
    }
  }

  state(projectId: string): AssistantConversation | null {
    assertProject(this.#store, projectId)
    const live = this.#conversations.live(projectId)
    if (live && live.owner !== activeUser(this.#store)) return null
    if (live?.state.persistenceError) live.persist()
    const stored = live ? undefined : this.#conversations.stored(projectId)
    const state = stored ? restoredState(stored) : structuredClone(live?.state ?? null)
    if (state) this.#billing.reconcile(state)
    return state
  }

  permission(projectId: string, id: string, allow: boolean): void {
    if (allow) this.#assertAllowed()
    assertProject(this.#store, projectId)
    const live = this.#conversations.live(projectId)
    if (!live || live.state.permission?.id !== id) throw new Error('AGENT_PERMISSION_EXPIRED')
    live.resolvePermission(allow)
  }

  async stop(projectId: string): Promise<void> {
    assertProject(this.#store, projectId)
    this.#pendingSends.get(projectId)?.abort(new Error('AGENT_BUSY_OR_ENDED'))
    const live = this.#conversations.live(projectId)
    if (!live) return
    // A turn that has just ended keeps its outcome, or the page would offer to run it again.
    if (live.isRunning) live.state.status = 'stopped'
    live.abort()
    live.persist()
    await live.settle()
  }

  reset(projectId: string): Promise<void> {
    assertProject(this.#store, projectId)
    return this.#select(projectId, null)
  }

  history(projectId: string, offset = 0): AssistantHistoryPage {
    assertProject(this.#store, projectId)
    return this.#store.assistant.listAssistantHistory(projectId, offset)
  }

  async restore(projectId: string, conversationId: string): Promise<AssistantConversation> {
    assertProject(this.#store, projectId)
    const stored = this.#conversations.stored(projectId, conversationId)
    if (!stored) throw new Error('AGENT_HISTORY_NOT_FOUND')
    this.#assertIdle(projectId)
    const live = this.#conversations.live(projectId)?.state
    if (live?.conversationId === conversationId && live.status === 'ready') return structuredClone(live)
    await this.#select(projectId, conversationId)
    return restoredState(stored)
  }

  /** Takes over a conversation that an older version kept in the page's own storage, once. */
  recover(snapshot: AssistantRecoverySnapshot, scopeKey: string): void {
    const { projectId, messages } = snapshot
    const owner = activeUser(this.#store)
    assertProject(this.#store, projectId)
    if (scopeKey !== (owner ?? 'anonymous')) throw new Error('AGENT_ACCESS_CHANGED')
    if (!messages[0]) return
    const conversationId = `recovered:${sha256Hex(JSON.stringify([scopeKey, projectId, messages[0].id]))}`
    if (this.#conversations.stored(projectId, conversationId)) return
    const hasCurrent = this.#conversations.live(projectId) ?? this.#conversations.stored(projectId)
    const now = Date.now()
    this.#store.assistant.saveAssistantConversation(owner, { ...snapshot, conversationId, createdAt: now, updatedAt: now }, !hasCurrent)
  }

  mentions(projectId: string): AssistantMention[] {
    this.#assertAllowed()
    assertProject(this.#store, projectId)
    return assistantMentions(this.#store, projectId).map(({ content: _content, ...mention }) => mention)
  }

  /** A file that cannot be taken does not keep the others out. */
  async importFiles(projectId: string, files: readonly AssistantImportFile[]): Promise<AssistantImportResult[]> {
    const owner = activeUser(this.#store)
    const check = () => {
      this.#assertAllowed()
      assertProject(this.#store, projectId, owner)
    }
    await this.access()
    check()
    const results: AssistantImportResult[] = []
    for (const file of files) {
      try {
        results.push({ name: file.name, attachment: await importAssistantFile(this.#store, projectId, file) })
      } catch (error) {
        const code = agentErrorCode(error)
        results.push({ name: file.name, error: code?.startsWith('AGENT_INPUT_') ? code : 'AGENT_INPUT_PARSE' })
      }
      check()
    }
    return results
  }

  skills(): Promise<AssistantSkillCatalog> {
    return this.#host.skills.catalog()
  }

  async discover(): Promise<AssistantEngineInfo[]> {
    const { allowed } = await this.access()
    return allowed ? listEngines(this.#host.engines, this.#store.settings.getGenerationSettings()) : []
  }

  async probe(configuration: AgentConfiguration): Promise<AgentProbeResult> {
    const access = await this.access(true)
    if (!access.allowed) return { ok: false, error: assistantAccessError(access) }
    if (this.#probeController) return { ok: false, error: 'AGENT_CONFIG_BUSY' }
    const controller = (this.#probeController = new AbortController())
    const result = await probeAgent(this.#host.engines, configuration, controller.signal)
    controller.abort()
    this.#probeController = undefined
    return result
  }

  configurations(): Promise<AgentConfiguration[]> {
    return this.#host.engines.configurations.list()
  }

  async saveConfiguration(configuration: AgentConfiguration): Promise<void> {
    this.#assertNotInUse(configuration.id)
    await this.#host.engines.configurations.save(configuration)
  }

  async removeConfiguration(id: AgentId): Promise<void> {
    this.#assertNotInUse(id)
    await this.#host.engines.configurations.remove(id)
  }

  async #sendTurn(input: AssistantTurnInput, preparation: AbortSignal): Promise<AssistantConversation> {
    const deps = {
      ...this.#host,
      store: this.#store,
      conversations: this.#conversations,
      billing: this.#billing,
      inputCache: this.#inputCache,
      assertAllowed: () => this.#assertAllowed(),
    }
    const admit = await prepareTurn(deps, input, preparation)
    const turn = admit()
    turn.entry.task = runTurn({ ...deps, connect: (entry) => connectEngine(deps, entry) }, turn)
    return structuredClone(turn.entry.state)
  }

  /** The conversation that was current stays in the history. */
  async #select(projectId: string, conversationId: string | null): Promise<void> {
    this.#assertIdle(projectId)
    const live = this.#conversations.live(projectId)
    live?.persist({ required: true })
    this.#store.assistant.selectAssistantConversation(projectId, conversationId)
    if (live) await this.#conversations.detach(live)
  }

  #detach(isAffected: (entry: LiveAssistantConversation) => boolean): void {
    for (const entry of this.#conversations.listLive().filter(isAffected)) void this.#conversations.detach(entry)
  }

  #assertAllowed(): void {
    this.#host.access?.assertAllowed()
  }

  #assertIdle(projectId: string): void {
    if (this.#conversations.live(projectId)?.isRunning || this.#pendingSends.has(projectId)) throw new Error('AGENT_BUSY_OR_ENDED')
  }

  /** An agent that is connected was started with the old command. */
  #assertNotInUse(id: AgentId): void {
    const isInUse = this.#conversations
      .listLive()
      .some(({ state, connection, isRunning }) => state.engine === id && (connection || isRunning))
    if (isInUse) throw new Error('AGENT_CONFIG_BUSY')
  }
}
