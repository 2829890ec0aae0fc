import { rm } from 'node:fs/promises'
import type { AgentConfiguration, AgentProbeResult, AssistantEngineInfo, BuiltinEngineInfo } from '#schema/records/assistant-engines'
import type { GenerationSettings } from '#schema/records/generation-settings'
import { makeTemporaryFolder } from '../platform/temporary-folder'
import type { AgentConfigurations } from './agent-configurations'
import { agentErrorCode } from './agent-error'
import type { AgentConnectOptions, AgentNetwork, AgentSession, AssistantToolSet } from './engine-contract'
import type { acpAdapter, AssistantCloudClient, codexAdapter, discoverAgents, probeAcpAgent } from './engines'

/** All that a conversation can run on. */
export interface Engines {
  /** The name of the user's own text model. Fails when there is none. */
  readTextModel(): Promise<string>
  connectBuiltin(tools: AssistantToolSet, options: AgentConnectOptions): AgentSession | Promise<AgentSession>
  cloud: Pick<AssistantCloudClient, 'catalog' | 'status' | 'connect'>
  configurations: AgentConfigurations
  discoverAgents: typeof discoverAgents
  codexAdapter: typeof codexAdapter
  acpAdapter: typeof acpAdapter
  probeAcpAgent: typeof probeAcpAgent
  /** The proxy that a local agent is to use, for that address when one is known. */
  network(targetUrl?: string): Promise<AgentNetwork | undefined>
  /** The script through which an agent reaches the gateway over standard streams. */
  stdioBridge: string
}

const PROBE_LIMIT_MS = 15_000

/** Where the agents are installed stays in the main process. */
export async function listEngines(engines: Engines, settings: GenerationSettings): Promise<AssistantEngineInfo[]> {
  // The settings tell when they can't be read. The built-in engine works without them.
  const configurations = await engines.configurations.list().catch(() => [])
  const [builtin, agents] = await Promise.all([describeBuiltin(engines, settings), engines.discoverAgents({ configurations })])
  return [
    builtin,
    ...agents.map(({ id, name, transport, installed, availability, configured }) => ({
      id,
      name,
      transport,
      installed,
      availability,
      configured,
    })),
  ]
}

async function describeBuiltin(engines: Engines, settings: GenerationSettings): Promise<BuiltinEngineInfo> {
  const { cloudGenerationAllowed, cloudGenerationDefaultEnabled } = settings
  const [textModel, catalogue] = await Promise.all([
    engines.readTextModel().catch(() => undefined),
    cloudGenerationAllowed ? readCloudCatalogue(engines) : undefined,
  ])
  const isAvailable = textModel !== undefined || catalogue?.cloud?.models.some(({ available }) => available)
  return {
    id: 'builtin',
    transport: 'builtin',
    availability: isAvailable ? 'available' : 'configuration_required',
    textModel,
    ...catalogue,
    defaultSource: cloudGenerationAllowed && cloudGenerationDefaultEnabled ? 'cloud' : 'local_byok',
  }
}

async function readCloudCatalogue({ cloud }: Engines): Promise<Pick<BuiltinEngineInfo, 'cloud' | 'cloudError'>> {
  try {
    return { cloud: await cloud.catalog() }
  } catch (error) {
    return { cloudError: agentErrorCode(error) ?? 'AGENT_CLOUD_UNAVAILABLE' }
  }
}

/** Starts an agent as that configuration would, greets it, and ends it again. Never fails. */
export async function probeAgent(engines: Engines, configuration: AgentConfiguration, signal: AbortSignal): Promise<AgentProbeResult> {
  let cwd: string | undefined
  try {
    const agents = await engines.discoverAgents({ configurations: [configuration] })
    const agent = agents.find(({ id }) => id === configuration.id)
    if (agent?.availability !== 'available')
      throw new Error(agent?.installed ? 'AGENT_WINDOWS_LAUNCHER_UNSUPPORTED' : 'AGENT_NOT_INSTALLED')
    if (agent.transport !== 'acp') throw new Error('AGENT_PROBE_ACP_ONLY')
    cwd = await makeTemporaryFolder('tovan-agent-probe-')
    const silent = { instructions: '', mcp: { url: '', token: '' }, onEvent: () => {}, requestPermission: async () => false }
    return {
      ok: true,
      ...(await engines.probeAcpAgent(agent, { ...silent, cwd, signal, network: await engines.network() }, PROBE_LIMIT_MS)),
    }
  } catch (error) {
    return { ok: false, error: agentErrorCode(error) ?? 'AGENT_CONNECTION_FAILED' }
  } finally {
    if (cwd) await rm(cwd, { recursive: true, force: true }).catch(() => {})
  }
}
