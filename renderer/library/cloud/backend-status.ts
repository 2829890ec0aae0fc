/*
 * Sums up two health checks of the cloud in one snapshot and polls it for React. The service is
 * asked first and its cache second; any error that leaves these steps ends in the offline variant,
 * so a consumer tells the cases apart by the state and not by a failed query.
 */
import { useQuery } from '@tanstack/react-query'
import { ApiError } from './api-error'
import { apiRuntimeConfig, backendApi } from './cloud-api'

interface Checked {
  target: string
  baseURL: string
  /** When the check began. */
  checkedAt: string
}

interface Reached extends Checked {
  state: 'online' | 'degraded'
  service?: string | undefined
  version?: string | undefined
  environment?: string | undefined
  /** Of the service's cache. */
  redis: string
}

export type BackendStatusSnapshot = Reached | (Checked & { state: 'offline'; errorMessage: string })

const POLL_INTERVAL_MS = 30_000

const backendQueryKeys = { status: ['backend', 'status'] as const }

/** Never fails. */
export async function getBackendStatusSnapshot(): Promise<BackendStatusSnapshot> {
  const checked: Checked = { ...apiRuntimeConfig, checkedAt: new Date().toISOString() }
  try {
    // If this fails, the cache isn't asked at all.
    const { service, version, environment } = await backendApi.health()
    const redis = await getRedisStatus()
    return { ...checked, state: redis === 'unavailable' ? 'degraded' : 'online', service, version, environment, redis }
  } catch (error) {
    return { ...checked, state: 'offline', errorMessage: resolveBackendErrorMessage(error) }
  }
}

export function useBackendStatusQuery() {
  // Trying again would be pointless, as the snapshot resolves in the offline case too. The next
  // poll, 30 seconds later, is the new attempt.
  return useQuery({ queryKey: backendQueryKeys.status, queryFn: getBackendStatusSnapshot, refetchInterval: POLL_INTERVAL_MS, retry: false })
}

async function getRedisStatus(): Promise<string> {
  try {
    return (await backendApi.redisHealth()).status
  } catch (error) {
    // A 503 is turned into a value, which makes the snapshot degraded. Any other failure is thrown
    // on and makes it offline, although the service itself has answered.
    if (error instanceof ApiError && error.status === 503) return 'unavailable'
    throw error
  }
}

/**
 * Falls back to a fixed text for a thrown value that is no Error and for an Error with an empty
 * message.
 */
function resolveBackendErrorMessage(error: unknown): string {
  return (error instanceof Error && error.message) || 'Backend request failed.'
}
