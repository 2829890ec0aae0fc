import { rm } from 'node:fs/promises'
import type { AssistantConversation } from '#schema/records/assistant-conversation'
import { makeTemporaryFolder } from '../../platform/temporary-folder'
import type { ProductionServices } from '../../production-tools'
import { AssistantResourceScope } from '../access'
import type { AgentConnectOptions, AgentSession, AssistantToolSet } from '../engine-contract'
import type { Engines } from '../engine-list'
import { StudioHarness } from '../harness/studio-harness'
import type { AssistantSkills } from '../skills/assistant-skills'
import { assistantResponseStyle, productionInstructions, READ_ONLY_RULES } from '../skills/instructions'
import { noteGuidance } from '../skills/loaded-guidance'
import type { CloudBilling } from './cloud-billing'
import type { Conversations } from './conversations'
import type { EngineConnection, LiveAssistantConversation } from './live-conversation'
import { assertProject, hasFilm } from './project-access'

interface Deps {
  services: ProductionServices
  engines: Engines
  skills: AssistantSkills
  conversations: Conversations
  billing: CloudBilling
  assertAllowed(): void
}

interface Connecting {
  entry: LiveAssistantConversation
  scope: AssistantResourceScope
  tools: AssistantToolSet
  options: AgentConnectOptions
}

/** Gives a conversation its tools and its engine. All that is opened on the way closes with the conversation's `cleanup`. */
export async function connectEngine(deps: Deps, entry: LiveAssistantConversation): Promise<EngineConnection> {
  const { services, skills } = deps
  const { localStore: store } = services
  const { state, signal } = entry
  const scope = new AssistantResourceScope()
  entry.cleanup = () => scope.close()
  const cwd = scope.own(await makeTemporaryFolder('tovan-agent-'), (folder) => rm(folder, { recursive: true, force: true }), true)

  const guidance = await skills.resolve(state.skills, state.skillSnapshot, { hasFilm: hasFilm(store, state.projectId) })
  signal.throwIfAborted()
  state.skills = guidance.selection
  state.skillSnapshot = guidance.snapshot
  const checkpoint = () => entry.persist({ required: true })
  checkpoint()

  const authorize = (code: string) => {
    assertProject(store, state.projectId, entry.owner)
    deps.assertAllowed()
    if (signal.aborted || !entry.isRunning) throw new Error(code)
  }
  const journal = store.assistant.assistantJournal(state.projectId, state.conversationId)
  const harness = new StudioHarness({ journal, store, state, checkpoint, authorize: () => authorize('AGENT_ACCESS_CHANGED') })
  const options: AgentConnectOptions = {
    cwd,
    instructions: systemInstructions(state, guidance.instructions),
    mcp: { url: '', token: '' },
    signal,
    onEvent: (event) => entry.onEvent(event),
    requestPermission: (question) => entry.requestPermission(question),
  }

  // The protocol's library and the tools' schemas are loaded with the first turn.
  const { createAssistantTools } = await import('../tools/assistant-tools')
  const tools = await createAssistantTools({
    services,
    harness,
    signal,
    authorize: () => authorize('AGENT_BUSY_OR_ENDED'),
    requestPermission: (question) => entry.requestPermission(question),
    record(receipt) {
      deps.conversations.recordOperation(entry, receipt)
      entry.noteToolCall(receipt)
    },
  })
  scope.own(tools, () => tools.close())
  signal.throwIfAborted()
  for (const document of guidance.preloaded) noteGuidance(harness, tools.discovery, document, 'preloaded')

  const connect = state.engine !== 'builtin' ? connectLocalAgent : state.source === 'cloud' ? connectCloud : connectOwnModel
  const session = await connect(deps, { entry, scope, tools, options })
  scope.own(session, () => session.close())
  signal.throwIfAborted()
  entry.connection = { session, harness }
  return entry.connection
}

function systemInstructions({ projectId, editable }: AssistantConversation, guidance: string): string {
  const mode = `Current project ID: ${projectId}. Mode: ${editable ? 'editing.' : `read-only. ${READ_ONLY_RULES}`}`
  return `${productionInstructions}\n${mode}\n\n${guidance}\n\n${assistantResponseStyle}`
}

async function connectOwnModel({ engines }: Deps, { tools, options }: Connecting): Promise<AgentSession> {
  return engines.connectBuiltin(tools, options)
}

async function connectCloud({ engines: { cloud }, services, billing }: Deps, { entry, tools, options }: Connecting): Promise<AgentSession> {
  const { state } = entry
  if (!services.localStore.settings.getGenerationSettings().cloudGenerationAllowed) throw new Error('AGENT_CLOUD_AUTH_REQUIRED')
  if (!state.cloudModelId || !state.pricingVersion) throw new Error('AGENT_CLOUD_PRICE_CHANGED')
  const onRequest = (id: string) => {
    entry.signal.throwIfAborted()
    state.pendingRequests = [...(state.pendingRequests ?? []), id]
    entry.persist({ required: true })
  }
  return cloud.connect(tools, options, state.cloudModelId, state.pricingVersion, onRequest, (id, usage) =>
    billing.recordReceipt(entry.owner, state, id, usage),
  )
}

async function connectLocalAgent({ engines }: Deps, { entry, scope, tools, options }: Connecting): Promise<AgentSession> {
  const { engine, skillSnapshot } = entry.state
  const agents = await engines.discoverAgents({ configurations: await engines.configurations.list() })
  const agent = agents.find(({ id, availability }) => id === engine && availability === 'available')
  if (!agent) throw new Error('AGENT_NOT_AVAILABLE')
  const { createAgentGateway } = await import('../tools/agent-gateway')
  const { url, token, readOnlyTools, hostManagedTools } = scope.own(await createAgentGateway(tools), (gateway) => gateway.close())
  const env = [
    { name: 'TOVAN_AGENT_GATEWAY_URL', value: url },
    { name: 'TOVAN_AGENT_GATEWAY_TOKEN', value: token },
  ]
  const mcp = { url, token, readOnlyTools, hostManagedTools, stdio: { command: process.execPath, args: [engines.stdioBridge], env } }
  const network = await engines.network()
  entry.signal.throwIfAborted()
  const { journal } = tools.harness
  journal.append('external.host_contract', {
    engine,
    sourceId: journal.put({ instructions: options.instructions, tools: tools.definitions, skillSnapshot }),
  })
  const adapter = agent.transport === 'codex' ? engines.codexAdapter : engines.acpAdapter
  return adapter.connect(agent, { ...options, mcp, network, resolveNetwork: (target) => engines.network(target) })
}
