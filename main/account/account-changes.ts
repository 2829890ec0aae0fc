import type { AuthState } from '#bridge/auth'
import type { AuthSessionService } from './auth-session-service'

interface Deps {
  session: Pick<AuthSessionService, 'getState' | 'subscribe'>
  closePaymentWindows(): void
  /** Has the store, the workspace folder and every window follow the account. */
  onChange(state: AuthState): Promise<void>
}

/** Holds the answer of a request back until the rest of the program is on the account that the request left. */
export class AccountChanges {
  readonly #deps: Deps

  constructor(deps: Deps) {
    this.#deps = deps
  }

  start(): void {
    const { session } = this.#deps
    let billingOwner = ownerOf(session.getState())
    session.subscribe((state) => {
      if (ownerOf(state) === billingOwner) return
      billingOwner = ownerOf(state)
      this.#deps.closePaymentWindows()
      // A generation or the sync can lose the session too, and then no request of the page is there to pass that on.
      if (billingOwner) return
      this.#deps.onChange(state).catch((error) => console.error('[TovanStudio][account] The sign-out could not be followed.', error))
    })
  }

  /** For a request that answers with the state. */
  async step(request: Promise<AuthState>): Promise<AuthState> {
    await this.#deps.onChange(await request)
    return this.#deps.session.getState()
  }

  /** For a request in the user's name. When it has cost the session, every window hears that before the failure. */
  async recover<Result>(request: Promise<Result>): Promise<Result> {
    try {
      return await request
    } catch (error) {
      const state = this.#deps.session.getState()
      if (state.status === 'anonymous') await this.#deps.onChange(state)
      throw error
    }
  }
}

const ownerOf = (state: AuthState) => (state.status === 'authenticated' ? state.user.id : undefined)
