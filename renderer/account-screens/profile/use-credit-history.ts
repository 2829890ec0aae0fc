/*
 * Loads a user's credit history page by page; the user id in the key keeps accounts apart in the
 * cache, and nextHistoryOffset turns the pages loaded so far into the next request's offset.
 */
import { useInfiniteQuery } from '@tanstack/react-query'
import { requireBillingApi } from '../../library/account/account-service'
import { nextHistoryOffset } from './transaction-rules'

export type CreditHistoryQuery = ReturnType<typeof useCreditHistory>

const BILLING_PAGE_SIZE = 20

export function useCreditHistory(userId: string) {
  return useInfiniteQuery({
    queryKey: ['account', userId, 'billing', 'transactions'],
    // pageParam is a row offset, not a page number: 0, then 20 after a full first page.
    queryFn: ({ pageParam }) => requireBillingApi().getBillingTransactions(BILLING_PAGE_SIZE, pageParam),
    initialPageParam: 0,
    getNextPageParam: nextHistoryOffset,
    staleTime: 30_000,
  })
}
