import { readTechnicalErrorMessage } from '../foundation/errors'

export type AgentRuntime = NonNullable<Window['tovan']>['agentRuntime']

/** For whatever is shown only once the runtime has allowed the assistant, which it never does without a bridge. */
export function agentRuntime(): AgentRuntime {
  if (!window.tovan) throw new Error('AGENT_NOT_AVAILABLE')
  return window.tovan.agentRuntime
}

/** The runtime's code in a failure or a text; empty when there is none. */
export function readAgentCode(failure: unknown): string {
  return /\bAGENT_[A-Z_]+/.exec(readTechnicalErrorMessage(failure))?.[0] ?? ''
}
