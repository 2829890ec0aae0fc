import { request } from './method'

export const ASSISTANT_HOSTS = ['codex', 'claude-code', 'workbuddy'] as const
export type AssistantHost = (typeof ASSISTANT_HOSTS)[number]

/** How to connect an agent by hand, with the static token. */
export interface McpConnectionInfo {
  enabled: boolean
  host: string
  port: number
  path: string
  token: string
  generationConcurrency: number
  url: string
  tokenFilePath: string
  tokenSource: 'environment' | 'file'
  tokenSourceName: string
  authorizationHeader: string
  claudeCodeCommand: string
  workbuddyCommand: string
}

/** An outside agent that may use the studio's tools. Times are milliseconds since the epoch. */
export interface McpConnection {
  clientId: string
  /** What the agent calls itself. */
  clientName: string
  kind: 'oauth' | 'direct' | 'legacy'
  scopes: string[]
  expiresAt?: number
  lastSeenAt?: number
  /** Of the production guide that it last read. */
  guideVersion?: string
}

export interface AssistantInstallRecord {
  version: string
  digest: string
  installedAt: number
  endpoint: string
}

export type AssistantInstallation = Partial<AssistantInstallRecord> & {
  host: AssistantHost
  /** The host's command-line tool was found. */
  available: boolean
}

export type AssistantInstallStatus = 'installed' | 'busy' | 'missing_cli' | 'unsupported_cli' | 'install_failed' | 'server_unavailable'

export interface AssistantConnectionsOverview {
  serverStatus: 'running' | 'unavailable' | 'disabled'
  url: string
  /** Grants outlive a restart. */
  persistentAuthorization: boolean
  guideVersion?: string
  guideDigest?: string
  installations: AssistantInstallation[]
  connections: McpConnection[]
}

export interface AssistantAccessGrant {
  clientId: string
  token: string
  expiresAt: number
  url: string
  persistent: boolean
}

export interface RemoteAssistantInput {
  workspaceId: string
  generationMode: 'local_byok' | 'cloud'
  maxGenerationSubmissions: number
  shareOutputs: boolean
}

/** Assistants that run in the maker's cloud and may use this computer's production tools. */
export interface RemoteAssistantOverview extends Partial<RemoteAssistantInput> {
  /** `disabled`: nothing is bound for the account that is signed in. */
  status: 'disabled' | 'connecting' | 'online' | 'offline' | 'expired'
  /** This build has a cloud to connect to. */
  configured: boolean
  authenticated: boolean
  mcpUrl?: string
  expiresAt?: string
  error?: 'secureStorage' | 'httpsRequired' | 'connection' | 'authorization'
  workspaces: { id: string; name: string; kind: string }[]
}

export const MAX_REMOTE_SUBMISSIONS = 10_000

export const assistantConnections = {
  getMcp: request<() => Promise<McpConnectionInfo>>(),
  getAssistantConnections: request<() => Promise<AssistantConnectionsOverview>>(),
  /** A token with every right, for the user to hand to an agent. */
  createAssistantAccess: request<() => Promise<AssistantAccessGrant>>(),
  installAssistant: request<(host: AssistantHost) => Promise<{ status: AssistantInstallStatus }>>(),
  revokeAssistant: request<(clientId: string) => Promise<void>>(),
  getRemoteAssistant: request<() => Promise<RemoteAssistantOverview>>(),
  /** Asks the user first; a refusal is no failure. */
  enableRemoteAssistant: request<(input: RemoteAssistantInput) => Promise<RemoteAssistantOverview>>(),
  disableRemoteAssistant: request<() => Promise<RemoteAssistantOverview>>(),
  reconnectRemoteAssistant: request<() => Promise<RemoteAssistantOverview>>(),
}
