/*
 * Drives `DesktopAccount` against a test cloud by the requests a page would make, with a stub in
 * place of the window and the bridge. `answering` builds the account and returns `ask`, which
 * sends one `auth` request, and `events`, where loads, closes and session changes are written as
 * they happen. The tests compare that list with what should have followed.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import type { Sender } from '../platform/bridge'
import { Requests } from '../platform/bridge/requests'
import { ScriptedDialogs } from '../platform/dialogs'
import type { AppWindow } from '../platform/windows/app-window'
import { DesktopAccount } from './desktop-account'
import { PASSWORD, testAccount } from './test-account'

/** Signed in as "lan", by a token of the last run that the service refuses when `refused`. `events` has what happened, in its order. */
async function answering({ refused = false } = {}) {
  const { cloud, deps, login } = await testAccount()
  if (refused) {
    // Signed in before the account below is built, so that `bootstrap` meets a token that has
    // since been revoked.
    await login('lan')
    cloud.accounts.revokeTokens()
  }
  const events: string[] = []
  const requests = new Requests()
  const window = {
    // Listeners are never called, so a "close" in `events` comes from the code asking for it, not
    // from a window event.
    on: () => () => {},
    loadUrl: async (url: string) => void events.push(`load ${url}`),
    show: async () => {},
    close: async () => void events.push('close'),
  } as Partial<AppWindow> as AppWindow
  const account = new DesktopAccount({
    ...deps,
    bridge: { handle: (namespace, handlers) => requests.add(namespace, handlers), send() {}, broadcast() {} },
    windows: { openWebPage: async () => window },
    dialogs: new ScriptedDialogs(),
  })
  await account.bootstrap()
  account.answerRequests(async ({ status }) => {
    // Makes the change take a turn of the event loop. A request that didn't wait for `onChange`
    // would fail before the status is in the list.
    await nextTurn()
    events.push(status)
  })
  const ask = (name: string, ...args: unknown[]) => requests.answer(`auth.${name}`, args, { window } as Sender, true)
  // A sign-in here would replace the refused session that the test is about.
  if (refused) return { cloud, account, events, ask }
  await ask('login', { identifier: 'lan', password: PASSWORD })
  // `splice` also empties the list, so that each test starts without the sign-in in it.
  expect(events.splice(0)).toEqual(['authenticated'])
  return { cloud, account, events, ask }
}

test('a request that costs the session closes the payment window and is followed before it fails', async () => {
  const { cloud, events, ask } = await answering()
  await ask('createBillingCheckout', 'starter_20', 'stripe')
  // Two at once, like a double click: both must share one window, and so one load.
  await Promise.all([ask('openBillingCheckout', 'order-1'), ask('openBillingCheckout', 'order-1')])
  cloud.accounts.revokeTokens()
  await expect(ask('getBillingBalance')).rejects.toThrow('[TOKEN_INVALID]')
  // The set drops repeats but keeps the order of first appearance: load, close, then the new
  // state. Since repeats are lost here, the loads are counted apart below.
  expect([...new Set(events)]).toEqual(['load https://checkout.stripe.com/c/pay/order-1', 'close', 'anonymous'])
  expect(events.filter((event) => event.startsWith('load'))).toHaveLength(1)
})

test('a session of the last run that the service refuses is followed too', async () => {
  const { events } = await answering({ refused: true })
  // The stored session is validated in the background, so the result may come after `answering`
  // has returned.
  await vi.waitFor(() => expect(events).toContain('anonymous'))
})

test('a session that a generation loses is followed without any request of the page', async () => {
  const { account, events } = await answering()
  await account.invalidateCredential(account.getCredential()?.token)
  await vi.waitFor(() => expect(events).toEqual(['anonymous']))
})

test('only a pending card order at Stripe gets a window, which goes when the order is paid', async () => {
  const { cloud, events, ask } = await answering()
  // Without a provider this becomes a `wechatpay` order, "order-1". The loop adds "order-2" to
  // "order-4" for Stripe.
  await ask('createBillingCheckout', { customAmountCents: 5000 })
  for (let count = 0; count < 3; count++) await ask('createBillingCheckout', 'starter_20', 'stripe')
  // The index is one below the number in the id: this is "order-2", and the next line changes
  // "order-3".
  cloud.orders.all[1]!.expires_at = '2020-01-01T00:00:00Z'
  // Begins like Stripe's host but is another one, so a check of the beginning alone would let it
  // pass.
  cloud.orders.all[2]!.checkout_url = 'https://checkout.stripe.com.example/pay'
  await ask('openBillingCheckout', 'order-1')
  await expect(ask('openBillingCheckout', 'order-2')).rejects.toThrow('Payment order expired.')
  await expect(ask('openBillingCheckout', 'order-3')).rejects.toThrow('Invalid Stripe checkout URL.')
  // Neither the quiet refusal nor the two errors may have loaded a page.
  expect(events).toEqual([])

  await ask('openBillingCheckout', 'order-4')
  cloud.orders.pay('order-4')
  // This request also closes the window, as the order is no longer pending.
  expect(await ask('getBillingOrder', 'order-4')).toMatchObject({ status: 'paid', currency: 'USD', amountCents: 300 })
  expect(await ask('getBillingBalance')).toBe(1200)
  // The limit of 0 is raised to 1 and the offset of -1 to 0, so one of the two transactions comes
  // back.
  expect(await ask('getBillingTransactions', 0, -1)).toMatchObject({ total: 2, transactions: [{ amountCredits: 200 }] })
  expect(events.at(-1)).toBe('close')
})

test('wrong arguments are refused before anything is sent', async () => {
  const { cloud, ask } = await answering()
  const refused: [string, unknown[], string][] = [
    ['createBillingCheckout', [{}, 'cash'], 'Invalid billing payment provider.'],
    ['createBillingCheckout', [{ customAmountCents: 1.5 }], 'Invalid billing selection.'],
    ['createBillingCheckout', [{ customAmountCents: 100, more: 1 }], 'Invalid billing selection.'],
    ['resetPassword', [{ challengeId: 'a', verificationCode: '123456', newPassword: 'seven77' }], 'New password length is invalid.'],
  ]
  for (const [name, args, message] of refused) await expect(ask(name, ...args)).rejects.toThrow(message)
  // The one request is the sign-in of `answering`; the four refused calls have added none.
  expect(cloud.requests).toHaveLength(1)
})
