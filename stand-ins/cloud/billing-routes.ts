/*
 * Serves the money side of an account: balance, credit history, products, checkout and the state
 * of an order. Each route resolves the caller's token first, and what it reads of credits or
 * orders is limited to that account. Credits and orders are kept elsewhere; the routes here only
 * look them up or pass the request on.
 */
import type { Route } from '../loopback-service'
import { type CloudDesk, cloudRefusal } from './cloud-desk'
import { type Orders, PRODUCTS } from './orders'

export function billingRoutes({ accounts, credits }: CloudDesk, orders: Orders): Route[] {
  return [
    {
      method: 'GET',
      path: '/v1/billing/balance',
      step: 'balance',
      answer: (request) => ({ json: { balance_credits: credits.balance(accounts.of(request).id) } }),
    },
    {
      method: 'GET',
      path: '/v1/billing/transactions',
      step: 'transactions',
      answer(request) {
        const history = credits.history(accounts.of(request).id)
        // A missing parameter becomes 0, so `offset` may be left out but `limit` may not. Text
        // that is no number becomes NaN, which fails the comparisons below and is refused too.
        const [limit, offset] = [Number(request.url.searchParams.get('limit')), Number(request.url.searchParams.get('offset'))]
        if (!(limit >= 1 && limit <= 200 && offset >= 0)) throw cloudRefusal(422, 'VALIDATION_ERROR', 'The page is not valid.')
        // The history runs from the newest entry, so offset 100 with limit 50 gives entries 100 to
        // 149. An offset past the end gives an empty page, with `total` still the full count.
        return { json: { items: history.slice(offset, offset + limit), total: history.length } }
      },
    },
    {
      method: 'GET',
      path: '/v1/billing/products',
      step: 'products',
      answer(request) {
        accounts.of(request)
        return { json: PRODUCTS }
      },
    },
    {
      method: 'POST',
      path: '/v1/billing/checkout',
      step: 'checkout',
      answer(request) {
        const { id } = accounts.of(request)
        const order = orders.create(id, request.json)
        return { json: { order, checkout_url: order.checkout_url, balance_credits: credits.balance(id) } }
      },
    },
    {
      method: 'POST',
      path: /^\/v1\/billing\/orders\/(?<id>[^/]+)\/refresh$/,
      step: 'order',
      answer(request) {
        const account = accounts.of(request)
        // The owner is part of the search, so another account's order gets the same 404 as one
        // that doesn't exist.
        const order = orders.all.find(({ id, account_id }) => id === request.params.id && account_id === account.id)
        if (!order) throw cloudRefusal(404, 'BILLING_ORDER_NOT_FOUND', 'There is no such order.')
        return { json: order }
      },
    },
  ]
}
