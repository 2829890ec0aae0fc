import { agentErrorCode } from '../../agent-error'

const STATUS_CODES: Record<number, string> = {
  401: 'AGENT_CLOUD_AUTH_REQUIRED',
  402: 'AGENT_CLOUD_INSUFFICIENT_CREDITS',
  403: 'AGENT_CLOUD_AUTH_REQUIRED',
  413: 'AGENT_CLOUD_REQUEST_TOO_LARGE',
}

export function cloudError(status: number, body: string): Error {
  return new Error(/AGENT_CLOUD_[A-Z_]+|AGENT_ACCESS_DISABLED/.exec(body)?.[0] ?? STATUS_CODES[status] ?? 'AGENT_CLOUD_UNAVAILABLE')
}

/** `signal` is the caller's own: a time-out is a failure of the network, not a cancellation. */
function cloudTransportError(error: unknown, signal: AbortSignal | undefined): Error {
  if (signal?.aborted) return signal.reason instanceof Error ? signal.reason : new DOMException('Assistant request cancelled', 'AbortError')
  return new Error(agentErrorCode(error) ?? 'AGENT_CLOUD_NETWORK_FAILED')
}

/** The log of one request. `fail` answers the error to throw. */
export function watchCloudRequest(signal: AbortSignal | undefined) {
  const startedAt = Date.now()
  const log = (fields: object) =>
    console.info('[TovanStudio][assistant-cloud-request]', JSON.stringify({ ...fields, elapsedMs: Date.now() - startedAt }))
  const fail = (phase: string, error: unknown, timedOut = false): Error => {
    const failure = cloudTransportError(error, signal)
    log({ phase, failure: timedOut ? 'timeout' : signal?.aborted ? 'aborted' : failure.message })
    return failure
  }
  return { log, fail }
}
