export { AssistantAccessClient, createAssistantCloudFetch } from './access'
export { AgentConfigurations } from './agent-configurations'
export { registerAgentRuntimeIpc } from './agent-runtime-requests'
export { DesktopAgentRuntime } from './desktop-agent-runtime'
export type { Engines } from './engine-list'
export {
  acpAdapter,
  AssistantCloudClient,
  codexAdapter,
  connectBuiltin,
  discoverAgents,
  probeAcpAgent,
  resolveAgentNetwork,
} from './engines'
export { AssistantSkills } from './skills/assistant-skills'
