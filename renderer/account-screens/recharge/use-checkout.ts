/*
 * Carries a purchase from the chosen package to the refreshed balance. `confirm` obtains an order,
 * which is then polled until it is no longer pending; once paid, it is forgotten as pending and
 * `onPaid` runs. The current order is the polled one, or the created one until there is a poll
 * result.
 */
import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { BillingCheckout, BillingSelection, CreditOrder, PaymentProvider } from '#bridge/billing'
import { useI18n } from '../../foundation/texts/i18n'
import type { AccountService } from '../../library/account/account-service'
import { PendingCheckouts } from './pending-checkouts'

export type Checkout = ReturnType<typeof useCheckout>

const POLL_INTERVAL_MS = 2000

const orderQueryKey = (orderId: string | undefined) => ['account', 'billing-order', orderId]
/**
 * No data yet counts as open, so polling doesn't stop before the first answer.
 */
const isOpenOrder = (order: CreditOrder | undefined) => !order || order.status === 'pending'

/** One purchase, from the choice to the new balance. It goes on while the dialog is closed. */
export function useCheckout(api: AccountService, onPaid: () => Promise<void>) {
  const { t } = useI18n()
  const client = useQueryClient()
  // Made once per mount, so that earlier orders are found again.
  const [pendingCheckouts] = useState(() => new PendingCheckouts(api))
  const [checkout, setCheckout] = useState<BillingCheckout | null>(null)
  /** No state: the second click of a double click comes before the next render. */
  const submitting = useRef(false)

  const paymentWindow = useMutation({ mutationFn: (orderId: string) => api.openBillingCheckout(orderId) })
  const browser = useMutation({
    async mutationFn() {
      if (!window.tovan || !checkout?.checkoutUrl) throw new Error(t('common.errors.requestFailed'))
      await window.tovan.system.openExternalUrl(checkout.checkoutUrl)
    },
  })
  const refresh = useMutation({ mutationFn: onPaid })
  const creation = useMutation({
    mutationFn: (choice: [BillingSelection, PaymentProvider]) => pendingCheckouts.obtain(...choice),
    onSuccess(created) {
      const { order } = created
      // Fills the cache before the query for this order starts, so its status is known at once.
      client.setQueryData(orderQueryKey(order.id), order)
      setCheckout(created)
      if (order.provider === 'stripe' && order.status === 'pending') paymentWindow.mutate(order.id)
    },
    // Runs after a failure too, or no further attempt would get through.
    onSettled: () => void (submitting.current = false),
  })
  const orderQuery = useQuery({
    queryKey: orderQueryKey(checkout?.order.id),
    queryFn: () => api.getBillingOrder(checkout!.order.id),
    enabled: checkout?.order.status === 'pending',
    refetchInterval: ({ state }) => isOpenOrder(state.data) && POLL_INTERVAL_MS,
    // The user pays in another window, or on their phone.
    refetchIntervalInBackground: true,
    // `'always'` asks again even if the data is still fresh, as the user may just be back from
    // paying.
    refetchOnWindowFocus: ({ state }) => state.data?.status !== 'paid' && 'always',
  })
  const order = checkout && (orderQuery.data ?? checkout.order)

  const paidOrderId = order?.status === 'paid' ? order.id : undefined
  const settle = useEffectEvent((orderId: string) => {
    pendingCheckouts.forget(orderId)
    refresh.mutate()
  })
  // Depends on the id alone, so further renders of the same paid order don't refresh again.
  useEffect(() => {
    if (paidOrderId) settle(paidOrderId)
  }, [paidOrderId])

  function clearRequests() {
    for (const request of [creation, paymentWindow, browser, refresh]) request.reset()
  }

  return {
    order,
    checkoutUrl: checkout?.checkoutUrl,
    orderError: orderQuery.error,
    creation,
    paymentWindow,
    browser,
    refresh,
    confirm: (selection: BillingSelection, provider: PaymentProvider) => {
      if (submitting.current) return
      submitting.current = true
      creation.mutate([selection, provider])
    },
    // The pending orders are kept: choosing the same package again leads back to the same order.
    changePackage: () => {
      setCheckout(null)
      clearRequests()
    },
    /** False while an order is being made: the dialog has to stay for it. */
    leave: (): boolean => {
      if (submitting.current) return false
      // A pending order stays and is shown again on reopening; a paid one is done with.
      if (paidOrderId) setCheckout(null)
      clearRequests()
      return true
    },
  }
}
