/** The code that a failure carries as its whole message, if it does. */
export function agentErrorCode(error: unknown): string | undefined {
  return error instanceof Error && /^AGENT_[A-Z_]+$/.test(error.message) ? error.message : undefined
}

/** The same failure with what it says of its cause, for whoever hears only the message. */
export function withCause(error: unknown): unknown {
  return error instanceof Error && typeof error.cause === 'string' ? new Error(`${error.message}: ${error.cause}`) : error
}
