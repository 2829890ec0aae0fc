import type { JsonRecord } from '../record-reading'
import type { AssistantBudget, AssistantGoal } from './assistant-budget'
import type { AgentId, AssistantBillingRecord, AssistantSource } from './assistant-engines'
import type { AssistantAttachmentSelection, AssistantInputManifest, AssistantMentionSelection } from './assistant-inputs'
import type { AssistantUsage } from './assistant-journal'
import type { AssistantRequestContext, AssistantSelectionEntry } from './assistant-request-context'
import type { AssistantSkillSelection, AssistantSkillSnapshot } from './assistant-skills'

/** What a connection to an engine is made for. A request that names another route gets a new connection. */
export interface AssistantRoute {
  engine: AgentId
  /** The assistant may change the project. */
  editable: boolean
  source?: AssistantSource
  cloudModelId?: string
  /** Of the prices that the user has accepted. */
  pricingVersion?: string
}

export interface AssistantTurnInput extends AssistantRoute {
  projectId: string
  skills?: AssistantSkillSelection
  prompt: string
  selection?: AssistantSelectionEntry[]
  retryMessageId?: string
  budget?: AssistantBudget
  goal?: AssistantGoal
  attachments?: AssistantAttachmentSelection[]
  mentions?: AssistantMentionSelection[]
}

/** The ids that stand together in one object of a call's arguments or result. */
export type AssistantReference = Record<string, string | number>

/** One tool call. All times of a conversation are milliseconds since the epoch. */
export interface AssistantOperationReceipt {
  id: string
  tool: string
  /** "returned" says that the tool answered, not that what it started is finished. */
  status: 'pending' | 'returned' | 'failed' | 'declined' | 'unknown' | 'not_started'
  startedAt: number
  finishedAt?: number
  dispatched: boolean
  operationId?: string
  evidenceId?: string
  references: AssistantReference[]
}

export interface AssistantMessage {
  id: string
  role: 'user' | 'assistant'
  text: string
  /** Of a user's message: its own id, or that of the request which it tries again. */
  requestId?: string
  input?: AssistantInputManifest
  context?: AssistantRequestContext
  /** Of the assistant's message. */
  operations?: AssistantOperationReceipt[]
}

/** The work on one request, over all its attempts. */
export interface AssistantRun {
  requestId: string
  startedAt: number
  limits: AssistantBudget
  goal?: AssistantGoal
  /** The request's selection, kept in step with the assistant's own changes. */
  targetBaseline?: AssistantRequestContext
  /** What people have decided in each of its nodes, as the assistant knows it. */
  targetDecisions?: Record<string, string>
  usage: AssistantUsage
  status: 'working' | 'waiting' | 'completed' | 'needs_attention' | 'budget_exhausted' | 'stopped'
  repairPasses: number
  taskIds: string[]
  /** The operations that the model has ordered under ids of its own. */
  takes?: Record<string, string>
  /** The limit that refused its last call. */
  exhausted?: keyof AssistantBudget
  /** Blob hashes of the results that were found stored. */
  evidence: string[]
  repairShotIds?: string[]
  repairSubmittedShotIds?: string[]
  /** The first video submissions of the selected shots. */
  repairInputs?: JsonRecord[]
}

export interface AssistantPermissionRequest {
  id: string
  title: string
  details: string
  /** What the call would touch, by the names that the user knows. Only the studio tells it, never an agent. */
  subjects?: string
  /** The finished clips that would leave the film. None are named while its canvas can't be read. */
  leavingClips?: string[]
}

/** How full the model's window was at the last step, in tokens. */
export interface AssistantContextMetrics {
  estimatedTokens: number
  inputBudget: number
  windowSource: 'catalog' | 'estimated'
  estimateSource: 'observed_prefix' | 'estimated'
  preparationMs: number
  toolSetVersion: string
  compactions: number
  composition: { instructions: number; tools: number; history: number; outputReserve: number }
  actualInputTokens?: number
  inputEstimateRatio?: number
}

export type AssistantPhase = 'connecting' | 'thinking' | 'reconnecting' | 'responding' | 'tool'

export interface AssistantConversation extends AssistantRoute {
  conversationId: string
  projectId: string
  createdAt: number
  updatedAt: number
  /** Fixed for the whole conversation; absent in one that an older version kept. */
  skills?: AssistantSkillSelection
  skillSnapshot?: AssistantSkillSnapshot
  status: 'ready' | 'running' | 'stopped' | 'failed'
  phase?: AssistantPhase
  /** The tool that is running. */
  activity?: string
  permission?: AssistantPermissionRequest
  messages: AssistantMessage[]
  run?: AssistantRun
  /** Requests to the cloud's model that were sent and are not billed yet. */
  pendingRequests?: string[]
  usage?: AssistantBillingRecord[]
  contextMetrics?: AssistantContextMetrics
  /** The code of the last turn's failure. */
  error?: string
  /** It comes from storage, and no engine has been told its history yet. */
  restored?: boolean
  /** Its last turn was cut off by something other than the user's stop. */
  interrupted?: boolean
  /** Of the current turn. */
  startedAt?: number
  persistenceError?: boolean
}

/** A conversation as older versions kept it in the page's own storage. */
export interface AssistantRecoverySnapshot extends Pick<AssistantConversation, 'projectId' | 'engine' | 'editable' | 'status'> {
  messages: Pick<AssistantMessage, 'id' | 'role' | 'text'>[]
}
