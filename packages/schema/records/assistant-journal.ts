export type AssistantOperationStatus = 'prepared' | 'dispatched' | 'returned' | 'failed' | 'declined' | 'unknown'

/** The lasting identity of one tool call that changes something. */
export interface AssistantOperation {
  id: string
  requestId: string
  tool: string
  inputHash: string
  status: AssistantOperationStatus
  /** Evidence of the result or, while there is none, of the last change that it committed. */
  resultId?: string
  taskIds: string[]
}

/** What a request may spend. */
export interface AssistantSpendingLimits {
  textCalls: number
  totalTokens: number
  mediaGenerations: number
  cloudCredits?: number
}

/** What a request has spent, and what is set aside for its calls that are not settled yet. */
export interface AssistantUsage {
  textCalls: number
  tokens: number
  mediaGenerations: number
  cloudCredits: number
  reservedTokens: number
  reservedCredits: number
}
