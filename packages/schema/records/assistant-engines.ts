const AGENT_IDS = [
  'builtin',
  'codex',
  'claude',
  'qwen-code',
  'codebuddy',
  'gemini',
  'opencode',
  'kimi',
  'workbuddy',
  'doubao',
  'deepseek',
] as const

export type CustomAgentId = `custom:${string}`
export type AgentId = (typeof AGENT_IDS)[number] | CustomAgentId

/** How the agents that the studio knows are started. */
export const AGENT_PRESETS = [
  { id: 'codex', command: 'codex', args: ['app-server'], transport: 'codex' },
  { id: 'claude', command: 'claude-agent-acp', args: [], transport: 'acp' },
  { id: 'qwen-code', command: 'qwen', args: ['--acp'], transport: 'acp' },
  { id: 'codebuddy', command: 'codebuddy', args: ['--acp'], transport: 'acp' },
  { id: 'gemini', command: 'gemini', args: ['--acp'], transport: 'acp' },
  { id: 'opencode', command: 'opencode', args: ['acp'], transport: 'acp' },
  { id: 'kimi', command: 'kimi', args: ['acp'], transport: 'acp' },
  { id: 'deepseek', command: 'dsh', args: ['--profile', 'acp'], transport: 'acp' },
] as const satisfies readonly { id: AgentId; command: string; args: readonly string[]; transport: 'codex' | 'acp' }[]

export function isCustomAgentId(value: unknown): value is CustomAgentId {
  return typeof value === 'string' && /^custom:[a-zA-Z0-9-]{1,64}$/.test(value)
}

export function isAgentId(value: unknown): value is AgentId {
  return AGENT_IDS.some((id) => id === value) || isCustomAgentId(value)
}

/** The user's own way of starting a preset, or an agent of their own. */
export interface AgentConfiguration {
  id: AgentId
  name: string
  command: string
  args: string[]
}

export type AgentProbeResult = { ok: true; name?: string; version?: string; mcpTransport: 'http' | 'stdio' } | { ok: false; error: string }

/** Whose model the built-in engine runs on. */
export type AssistantSource = 'local_byok' | 'cloud'

/** As the cloud's catalogue has it. */
export interface CloudAssistantModel {
  model_id: string
  model_name: string
  available: boolean
  pricing_version: string
  input_credits_per_million: number
  output_credits_per_million: number
  long_context_threshold?: number
  long_context_input_multiplier?: number
  long_context_output_multiplier?: number
  context_window?: number
  default_output_tokens?: number
  max_output_tokens?: number
}

/** What the cloud charged for one request to its model. */
export interface AssistantBillingRecord {
  task_id: string
  input_tokens: number
  output_tokens: number
  credits: number
}

export interface BuiltinEngineInfo {
  id: 'builtin'
  transport: 'builtin'
  availability: 'available' | 'configuration_required'
  textModel?: string
  cloud?: { models: CloudAssistantModel[] }
  /** Why the catalogue could not be read, as a code. */
  cloudError?: string
  defaultSource: AssistantSource
}

export interface LocalAgentInfo {
  id: AgentId
  /** Only of an agent that the user has configured. */
  name?: string
  transport: 'codex' | 'acp' | 'unavailable'
  installed: boolean
  /** "unsupported": found, but it cannot be started without a shell. */
  availability: 'available' | 'unsupported' | 'adapter_required' | 'not_installed'
  configured?: boolean
}

/** Told apart by their `transport`. */
export type AssistantEngineInfo = BuiltinEngineInfo | LocalAgentInfo

export interface AssistantAccessState {
  allowed: boolean
  reason: 'open' | 'allowed' | 'restricted' | 'closed' | 'denied' | 'unavailable'
  /** Only with "unavailable": why no answer could be used. */
  failure?: 'auth' | 'service' | 'invalid_response' | 'identity_changed' | 'timeout' | 'network'
}
