import type { AssistantConversation, AssistantOperationReceipt } from '#schema/records/assistant-conversation'

/** A call whose turn has ended is pending no more. */
export function interruptedOperation(receipt: AssistantOperationReceipt): AssistantOperationReceipt {
  return receipt.status === 'pending' ? { ...receipt, status: receipt.dispatched ? 'unknown' : 'not_started' } : receipt
}

export function interruptOperations({ messages }: AssistantConversation): void {
  for (const message of messages) message.operations &&= message.operations.map(interruptedOperation)
}

/** A copy that is ready for its next turn, on an engine that knows nothing of it yet. */
export function restoredState(stored: AssistantConversation): AssistantConversation {
  const {
    error: _error,
    permission: _permission,
    activity: _activity,
    phase: _phase,
    startedAt: _startedAt,
    ...state
  } = structuredClone(stored)
  if (state.run?.status === 'working' || state.run?.status === 'waiting') state.run.status = 'needs_attention'
  interruptOperations(state)
  return { ...state, status: 'ready', restored: true, interrupted: stored.status === 'running' || stored.interrupted === true }
}
