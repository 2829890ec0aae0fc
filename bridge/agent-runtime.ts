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
import { request } from './method'

/** The assistant. It announces nothing: the page reads `state`. A refusal's whole message is a code that begins with "AGENT_". */
export const agentRuntime = {
  access: request<(force?: boolean) => Promise<AssistantAccessState>>(),
  mentions: request<(projectId: string) => Promise<AssistantMention[]>>(),
  /** Without files the user chooses them. */
  importFiles: request<(projectId: string, files?: AssistantImportFile[]) => Promise<AssistantImportResult[]>>(),
  discover: request<() => Promise<AssistantEngineInfo[]>>(),
  configurations: request<() => Promise<AgentConfiguration[]>>(),
  saveConfiguration: request<(configuration: AgentConfiguration) => Promise<void>>(),
  removeConfiguration: request<(id: AgentId) => Promise<void>>(),
  probe: request<(configuration: AgentConfiguration) => Promise<AgentProbeResult>>(),
  chooseExecutable: request<() => Promise<string | null>>(),
  skills: request<() => Promise<AssistantSkillCatalog>>(),
  state: request<(projectId: string) => Promise<AssistantConversation | null>>(),
  /** Answers as soon as the turn has started. */
  send: request<(input: AssistantTurnInput) => Promise<AssistantConversation>>(),
  stop: request<(projectId: string) => Promise<void>>(),
  /** The next request begins a new conversation; this one stays in the history. */
  reset: request<(projectId: string) => Promise<void>>(),
  history: request<(projectId: string, offset?: number) => Promise<AssistantHistoryPage>>(),
  restore: request<(projectId: string, conversationId: string) => Promise<AssistantConversation>>(),
  /** `scopeKey` is the user's id, or "anonymous". */
  recover: request<(snapshot: AssistantRecoverySnapshot, scopeKey: string) => Promise<void>>(),
  permission: request<(projectId: string, requestId: string, allow: boolean) => Promise<void>>(),
}
