/*
 * Opens a checkout page in a window of its own and closes it, with its pop-ups, when the payment
 * ends. `#entries` holds what is open by order id, from the first request until `close` takes it
 * out. A return page, a failed load, the user closing the window and the caller all end a payment
 * through `close`. Callbacks of a window first check that their entry is still the current one.
 */
import type { AppWindow } from '../platform/windows/app-window'
import type { AppWindows } from '../platform/windows/app-windows'

/** Which addresses a payment window may show. */
export interface PaymentAddresses {
  /**
   * Asked about the first address only. Later navigation and pop-ups are judged by `isSecure`.
   */
  isCheckout(url: URL): boolean
  isSecure(url: URL): boolean
}

export interface Checkout {
  orderId: string
  checkoutUrl: string
  /** The cloud service, whose return pages end the payment. */
  baseUrl: string
}

interface Entry {
  /**
   * A promise, so that an order can be closed while its window is still being opened.
   */
  window: Promise<AppWindow>
  /**
   * Settles once the page has loaded, and also without an error when the window was closed
   * meanwhile.
   */
  shown: Promise<void>
}

const isSecure = (url: URL) => url.protocol === 'https:' && !url.username && !url.password

/**
 * `host` includes a port other than the default, so "checkout.stripe.com:8443" is refused, as is
 * "checkout.stripe.com.example".
 */
const STRIPE_ADDRESSES: PaymentAddresses = { isSecure, isCheckout: (url) => isSecure(url) && url.host === 'checkout.stripe.com' }

const RETURN_PATHS = ['/v1/billing/stripe/return/success', '/v1/billing/stripe/return/cancel']
const MAX_POP_UPS = 3

/** At most one guarded window for each order. A window proves no payment; only the order does. */
export class PaymentWindows {
  readonly #windows: Pick<AppWindows, 'openWebPage'>
  readonly #addresses: PaymentAddresses
  readonly #entries = new Map<string, Entry>()

  constructor(windows: Pick<AppWindows, 'openWebPage'>, addresses = STRIPE_ADDRESSES) {
    this.#windows = windows
    this.#addresses = addresses
  }

  async openBillingCheckoutWindow(parent: AppWindow, checkout: Checkout): Promise<void> {
    const url = URL.parse(checkout.checkoutUrl)
    if (!url || !this.#addresses.isCheckout(url)) throw new Error('Invalid Stripe checkout URL.')
    // Entered before anything is awaited, so that a double click finds it.
    const entry = this.#entries.get(checkout.orderId) ?? this.#enter(parent, checkout)
    // A second caller waits for the same load and gets the same error if it fails.
    await entry.shown
    const window = await entry.window
    if (!window.destroyed) await window.show()
  }

  close(orderId: string): void {
    const entry = this.#entries.get(orderId)
    // Taken out first, so that the "closed" event that follows finds no entry and doesn't close
    // again.
    this.#entries.delete(orderId)
    entry?.window.then((window) => window.close()).catch(() => {})
  }

  closeAll(): void {
    // A map may lose keys while it is iterated; the rest are still visited.
    for (const orderId of this.#entries.keys()) this.close(orderId)
  }

  #enter(parent: AppWindow, checkout: Checkout): Entry {
    // Compares the entry, not just the id. If an order is closed and opened again, late events of
    // the old window must not close the new one. `entry` is assigned below, so this must not run
    // before then.
    const isEntered = () => this.#entries.get(checkout.orderId) === entry
    const end = () => {
      if (isEntered()) this.close(checkout.orderId)
    }
    const window = this.#openGuarded(parent, checkout, end)
    const shown = window
      .then((opened) => opened.loadUrl(checkout.checkoutUrl))
      .catch((cause) => {
        // Closing the window breaks off its loading too, and is no failure.
        if (!isEntered()) return
        // Gives up the entry before the error reaches the caller, so that another try opens a new
        // window.
        end()
        throw new Error('Unable to open the payment window. Try the browser option.', { cause })
      })
    const entry = { window, shown }
    this.#entries.set(checkout.orderId, entry)
    return entry
  }

  async #openGuarded(parent: AppWindow, { baseUrl }: Checkout, end: () => void): Promise<AppWindow> {
    // Shared by the window and all pop-ups below it, so the limit of three holds for the whole
    // payment.
    const popUps = new Set<AppWindow>()
    const isAllowed = (address: string) => URL.canParse(address) && this.#addresses.isSecure(new URL(address))
    const window = await this.#windows.openWebPage(
      { width: 1080, height: 800, title: 'TovanStudio · Stripe', backgroundColor: '#ffffff', parent },
      {
        mayNavigate(address) {
          if (!isReturnPage(address, baseUrl)) return isAllowed(address)
          // Reaching the return page ends the payment. The page itself is not loaded, as the
          // window is about to go.
          end()
          return false
        },
        mayOpenWindow: (address) => popUps.size < MAX_POP_UPS && isAllowed(address),
      },
    )
    const countPopUps = (opener: AppWindow) =>
      opener.on('window-opened', ({ window: popUp }) => {
        popUps.add(popUp)
        popUp.on('closed', () => popUps.delete(popUp))
        // A pop-up can open further ones, which are counted and closed with the rest.
        countPopUps(popUp)
      })
    countPopUps(window)
    window.on('closed', () => {
      // Covers the user closing the window. After `close`, the entry is gone and this does
      // nothing.
      end()
      for (const popUp of popUps) popUp.close().catch(() => {})
      if (!parent.destroyed) parent.focus().catch(() => {})
    })
    return window
  }
}

function isReturnPage(address: string, baseUrl: string): boolean {
  const url = URL.parse(address)
  // The query is not part of `pathname`, so a return address with "?a=1" still counts, but only at
  // the origin of the cloud service.
  return url?.origin === new URL(baseUrl).origin && RETURN_PATHS.includes(url.pathname)
}
