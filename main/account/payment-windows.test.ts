/*
 * Takes hidden windows through a payment against a local site: a load that fails, pop-ups up to
 * the limit, and a return page that ends it all. The site's origin stands in for the usual address
 * rules, which demand https and Stripe's host. The steps depend on each other, as each counts the
 * windows that the one before has left.
 */
import { randomUUID } from 'node:crypto'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startLoopbackService } from '../../stand-ins/loopback-service'
import { InterfaceServer } from '../platform/page-server/interface-server'
import { AppWindows } from '../platform/windows/app-windows'
import { PaymentWindows } from './payment-windows'

test('a checkout page opens three windows at most, and a return page closes them all', async () => {
  const page = () => ({ headers: { 'content-type': 'text/html' }, body: '<!doctype html><title>Pay</title>' })
  const site = await startLoopbackService({
    name: 'checkout',
    routes: [
      { method: 'GET', path: '/pay', step: 'page', answer: page },
      { method: 'GET', path: '/away', step: 'away', answer: () => ({ status: 302, headers: { location: 'http://localhost:9/' } }) },
      { method: 'GET', path: /return/, step: 'return', answer: page },
    ],
  })
  const own = new InterfaceServer(async () => ({ status: 404, headers: {} }))
  const windows = new AppWindows({ profileFolder: join(tmpdir(), `payment-${randomUUID()}`), own, hidden: true })
  onTestFinished(async () => {
    await windows.close()
    await site.close()
  })
  // The redirect of `/away` leads to another port and so out of this origin, where the window may
  // not go.
  const isSite = (url: URL) => url.origin === site.origin
  const payments = new PaymentWindows(windows, { isCheckout: isSite, isSecure: isSite })
  const parent = await windows.openWebPage(
    { width: 400, height: 300, title: 'Studio', backgroundColor: '#000000' },
    { mayNavigate: () => true },
  )
  // Each call uses the order "a", so `/pay` can open only if the failed `/away` has given up its
  // entry.
  const open = (path: string) =>
    payments.openBillingCheckoutWindow(parent, { orderId: 'a', checkoutUrl: site.origin + path, baseUrl: site.origin })
  const expectWindows = (count: number) => vi.waitFor(() => expect(windows.all()).toHaveLength(count))

  await expect(open('/away')).rejects.toThrow('Unable to open the payment window.')
  // The parent alone is left.
  await expectWindows(1)
  await open('/pay')
  const payment = windows.all()[1]!
  const openPopUp = () => payment.evaluate(`void open('/pay')`, { userGesture: true })
  let isRefused = false
  payment.on('window-refused', () => (isRefused = true))
  // Those of a burst are asked about before the first of them is there to be counted.
  await Promise.all(Array.from({ length: 6 }, openPopUp))
  // Asks again until a refusal is seen, however many of the burst were let through.
  await vi.waitFor(async () => {
    await openPopUp()
    expect(isRefused).toBe(true)
  })
  // The listener is added before the pop-up is asked for, or the refusal could be missed.
  await Promise.all([new Promise((resolve) => payment.on('window-refused', resolve)), openPopUp()])
  // The parent, the payment window and three pop-ups.
  expect(windows.all()).toHaveLength(5)

  // The timeout lets `evaluate` return before the page leaves and its window closes.
  await payment.evaluate(`void setTimeout(() => location.assign('/v1/billing/stripe/return/cancel'))`)
  await expectWindows(1)
  // The return address is recognised before it loads, so the site never gets a request for it.
  expect(site.requests.filter(({ step }) => step === 'return')).toEqual([])
})
