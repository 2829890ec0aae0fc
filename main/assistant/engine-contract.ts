import type { CallToolResult, Client, Tool } from '@modelcontextprotocol/client'
import type { AssistantPermissionRequest, AssistantPhase } from '#schema/records/assistant-conversation'
import type { StudioHarness } from './harness/studio-harness'
import type { ModelStep } from './tools/model-step'
import type { StudioToolDiscovery } from './tools/tool-discovery'

export type ToolDefinition = Tool
export type ToolResult = CallToolResult

/** A conversation's tools. Every call of every engine goes through `call`, which checks, orders, budgets and records it. */
export interface AssistantToolSet {
  harness: StudioHarness
  discovery: StudioToolDiscovery
  resources: Pick<Client, 'listResources' | 'listResourceTemplates' | 'readResource'>
  definitions: ToolDefinition[]
  /** A tool's own failure is a result; only a refused call rejects. Without a step the call was made by itself. */
  call(name: string, args: unknown, step?: ModelStep): Promise<ToolResult>
  close(): Promise<void>
}

export type AgentEvent =
  | { type: 'status'; phase: AssistantPhase }
  /** The next piece of the answer. */
  | { type: 'text'; text: string }
  /** A tool has started. */
  | { type: 'activity'; text: string }

export type PermissionQuestion = Omit<AssistantPermissionRequest, 'id'>

/** Without `proxyUrl` the agent is told to use no proxy. */
export interface AgentNetwork {
  proxyUrl?: string
  noProxy?: string
}

/** Where an agent in another process reaches the conversation's tools. */
export interface AgentMcpServer {
  url: string
  token: string
  readOnlyTools?: string[]
  hostManagedTools?: string[]
  /** For agents that speak MCP only over standard streams. */
  stdio?: { command: string; args: string[]; env: { name: string; value: string }[] }
}

export interface AgentConnectOptions {
  /** A private, empty folder that lasts as long as the connection. */
  cwd: string
  instructions: string
  mcp: AgentMcpServer
  signal: AbortSignal
  /** Throws "AGENT_OUTPUT_LIMIT" when the answer would grow too long. */
  onEvent(event: AgentEvent): void
  requestPermission(question: PermissionQuestion): Promise<boolean>
  /** Without one a local agent keeps the proxy variables of the studio's own environment. */
  network?: AgentNetwork
  resolveNetwork?(url: string): Promise<AgentNetwork | undefined>
}

export interface AssistantMediaPart {
  type: 'image' | 'audio'
  mediaType: string
  /** In base64. */
  data: string
  /** Its blob hash. */
  source: string
  estimatedTokens?: number
}

export interface AgentSession {
  /** One turn. Rejects with a code that begins with "AGENT_", or with the signal's reason. */
  send(prompt: string, signal: AbortSignal, media?: AssistantMediaPart[]): Promise<void>
  close(): void | Promise<void>
}
