/** The code that a failure carries as its whole message, if it does. */
export function agentErrorCode(error: unknown): string | undefined {
  return error instanceof Error && /^AGENT_[A-Z_]+$/.test(error.message) ? error.message : undefined
}
