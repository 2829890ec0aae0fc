import { useQuery } from '@tanstack/react-query'
import { requireBillingApi } from './account-service'

const FRESH_FOR_MS = 30_000

export const billingBalanceQueryKey = (userId: string) => ['account', userId, 'billing', 'balance'] as const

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
