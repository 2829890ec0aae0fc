/*
 * Connects the account session with the program's windows: it answers the `auth` requests of the
 * bridge and sends state and sign-in prompts back through it. `answerRequests` makes one
 * `PaymentWindows` and one `AccountChanges` and shares them among the request groups, so that a
 * change of session can close what a billing request opened. The stored sign-in must be restored
 * before that call, which looks for a credential just once.
 */
import type { AuthState } from '#bridge/auth'
import type { ScriptBridge } from '../platform/bridge'
import type { Dialogs } from '../platform/dialogs'
import type { AppWindow } from '../platform/windows/app-window'
import type { AppWindows } from '../platform/windows/app-windows'
import { AccountChanges } from './account-changes'
import { profileRequests, signInRequests } from './account-requests'
import { type AuthSessionDeps, AuthSessionService } from './auth-session-service'
import { billingRequests } from './billing-requests'
import { PaymentWindows } from './payment-windows'

interface Deps extends AuthSessionDeps {
  bridge: Pick<ScriptBridge, 'handle' | 'send' | 'broadcast'>
  windows: Pick<AppWindows, 'openWebPage'>
  dialogs: Pick<Dialogs, 'showOpenDialog'>
}

/** The account session together with the windows that show it. */
export class DesktopAccount extends AuthSessionService {
  readonly #deps: Deps

  constructor(deps: Deps) {
    super(deps)
    this.#deps = deps
  }

  answerRequests(onChange: (state: AuthState) => Promise<void>): void {
    const { bridge, windows, dialogs } = this.#deps
    const paymentWindows = new PaymentWindows(windows)
    const changes = new AccountChanges({ session: this, closePaymentWindows: () => paymentWindows.closeAll(), onChange })
    changes.start()
    // The groups are merged into one object, so a name used in two of them would keep only the
    // later handler.
    bridge.handle('auth', {
      ...signInRequests(this, changes),
      ...profileRequests(this, changes, dialogs),
      ...billingRequests(this, changes, paymentWindows),
    })
    if (!this.getCredential()) return
    // The program has begun with the stored user. What the service says about the session counts as soon as it comes.
    changes.step(this.validate()).catch((error) => console.error('[TovanStudio][account] The session could not be followed.', error))
  }

  requestSignIn(window: AppWindow, reason: string): void {
    this.#deps.bridge.send(window, 'auth.onRequired', { reason })
  }

  /**
   * Reads the current state itself, so a state passed by a caller has no effect.
   */
  announceState(): void {
    this.#deps.bridge.broadcast('auth.onStateChanged', this.getState())
  }
}
