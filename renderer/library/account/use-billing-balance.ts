import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { GenerationProgressEvent, GenerationStage } from '#schema/generation/progress'
import { requireBillingApi } from './account-service'

const FRESH_FOR_MS = 30_000
/** Where a run is charged, settled or refunded. */
const BILLED_STAGES: readonly GenerationStage[] = ['submitted', 'complete', 'failed']
/** The runs of a batch share one reading. */
const GATHER_MS = 500

const billingBalanceQueryKey = (userId: string) => ['account', userId, 'billing', 'balance'] as const

/** In credits; null when the account has no balance. */
export function useBillingBalanceQuery(userId: string) {
  return useQuery({
    queryKey: billingBalanceQueryKey(userId),
    queryFn: () => requireBillingApi().getBillingBalance(),
    staleTime: FRESH_FOR_MS,
    refetchInterval: FRESH_FOR_MS,
    refetchOnWindowFocus: 'always',
    retry: false,
  })
}

/** Has the balance read again as soon as a run on credits has changed it. */
export function useBalanceAfterRuns(userId: string): void {
  const client = useQueryClient()
  useEffect(() => {
    const capabilities = window.tovan?.capabilities
    if (!capabilities) return
    let timer: ReturnType<typeof setTimeout> | undefined
    function follow({ provider, stage }: GenerationProgressEvent) {
      if (provider !== 'cloud' || !BILLED_STAGES.includes(stage)) return
      timer ??= setTimeout(() => {
        timer = undefined
        void client.invalidateQueries({ queryKey: billingBalanceQueryKey(userId) })
      }, GATHER_MS)
    }
    const stopListening = [
      capabilities.onImageGenerationProgress(follow),
      capabilities.onVideoGenerationProgress(follow),
      capabilities.onScriptGenerationProgress(follow),
    ]
    return () => {
      clearTimeout(timer)
      for (const stop of stopListening) stop()
    }
  }, [client, userId])
}
