import type { AgentAdapter } from './local/agent-process'

export { AssistantCloudClient } from './cloud/cloud-client'
export { resolveAgentNetwork } from './local/agent-network'
export { codexAdapter } from './local/codex-adapter'
export { type DiscoveredAgent, discoverAgents } from './local/discover-agents'

// The libraries of the models and of the agents' protocol are loaded with the first conversation, not at every start.
const loadOwnKeyEngine = () => import('./builtin/own-key-model')
const loadAcpEngine = () => import('./local/acp-adapter')

export const connectBuiltin: Awaited<ReturnType<typeof loadOwnKeyEngine>>['connectBuiltin'] = async (...args) =>
  (await loadOwnKeyEngine()).connectBuiltin(...args)

export const acpAdapter: AgentAdapter = { connect: async (...args) => (await loadAcpEngine()).connectAcpAgent(...args) }

export const probeAcpAgent: Awaited<ReturnType<typeof loadAcpEngine>>['probeAcpAgent'] = async (...args) =>
  (await loadAcpEngine()).probeAcpAgent(...args)
