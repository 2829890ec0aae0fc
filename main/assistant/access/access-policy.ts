import { isOneOf, toRecord } from '#schema/record-reading'
import type { AssistantAccessState } from '#schema/records/assistant-engines'
import { abortable } from './abortable'
import { ACCESS_TIMEOUT_MS, assistantUrl } from './cloud-fetch'

export interface AssistantAccessIdentity {
  /** Null when nobody is signed in. */
  owner: string | null
  credential?: { token: string; baseUrl: string } | null
  baseUrl: string
}

type Failure = NonNullable<AssistantAccessState['failure']>

const FAILURE_CODES: Record<Failure, string> = {
  network: 'AGENT_ACCESS_UNAVAILABLE',
  timeout: 'AGENT_ACCESS_TIMEOUT',
  service: 'AGENT_ACCESS_SERVICE_UNAVAILABLE',
  auth: 'AGENT_ACCESS_AUTH_REQUIRED',
  invalid_response: 'AGENT_ACCESS_RESPONSE_INVALID',
  identity_changed: 'AGENT_ACCESS_CHANGED',
}

/** The code of a state that is not allowed. */
export function assistantAccessError({ reason, failure = 'network' }: AssistantAccessState): string {
  return reason === 'unavailable' ? FAILURE_CODES[failure] : 'AGENT_ACCESS_DISABLED'
}

export function unavailable(failure?: Failure): AssistantAccessState {
  return { allowed: false, reason: 'unavailable', ...(failure && { failure }) }
}

/** Says nothing about what the service would have answered. */
export function isTransient({ failure }: AssistantAccessState): boolean {
  return failure === 'network' || failure === 'timeout' || failure === 'service'
}

/** Asks the cloud whether the assistant may run for this identity. Every failure is a state. */
export async function requestAccessPolicy(
  send: typeof fetch,
  { owner, credential, baseUrl }: AssistantAccessIdentity,
  cancel: AbortSignal,
): Promise<{ state: AssistantAccessState; status?: number }> {
  if (owner !== null && !credential) return { state: unavailable('auth') }
  const timeout = AbortSignal.timeout(ACCESS_TIMEOUT_MS)
  const signal = AbortSignal.any([cancel, timeout])
  const headers: Record<string, string> = credential ? { Authorization: `Bearer ${credential.token}` } : {}
  let status: number | undefined
  try {
    const response = await abortable(send(assistantUrl(baseUrl, '/access'), { headers, signal, redirect: 'error' }), signal)
    status = response.status
    if (status === 403) return { state: { allowed: false, reason: 'denied' }, status }
    if (!response.ok) return { state: unavailable(status === 401 ? 'auth' : 'service'), status }
    return { state: readPolicy(await abortable(response.json(), signal), owner), status }
  } catch (error) {
    if (timeout.aborted) return { state: unavailable('timeout'), status }
    return { state: unavailable(error instanceof SyntaxError ? 'invalid_response' : 'network'), status }
  }
}

function readPolicy(body: unknown, owner: string | null): AssistantAccessState {
  const { allowed, reason, user_id: userId } = toRecord(body)
  const isWellFormed =
    isOneOf(['open', 'allowed', 'restricted', 'closed', 'denied'], reason) &&
    allowed === (reason === 'open' || reason === 'allowed') &&
    (userId === null || typeof userId === 'string')
  if (!isWellFormed) return unavailable('invalid_response')
  return userId === owner ? { allowed, reason } : unavailable('identity_changed')
}
