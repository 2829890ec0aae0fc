import type { SignedInState } from '#bridge/auth'
import { failureMessage } from '#schema/generation/technical-message'
import type { AccountService, AuthState } from './account-service'

export interface AccountView {
  state: AuthState
  /** Whether the user is asked to sign in. */
  dialogOpen: boolean
}

interface Deps {
  service: AccountService | undefined
  /** Drops everything on the page that belongs to the account of until now. */
  forgetContent: () => void
}

type PassedOn =
  | 'getRememberedLogin'
  | 'forgetRememberedLogin'
  | 'requestEmailRegistrationCode'
  | 'requestPhoneLoginCode'
  | 'requestPhoneRegistrationCode'
  | 'requestEmailBindingCode'
  | 'requestPhoneBindingCode'
  | 'requestPasswordResetCode'
  | 'resetPassword'
  | 'requestPasswordRecoveryCode'
  | 'recoverPassword'

type Changing =
  | 'login'
  | 'loginWithRememberedAccount'
  | 'loginWithPhone'
  | 'register'
  | 'registerWithEmail'
  | 'registerWithPhone'
  | 'logout'
  | 'updateProfile'
  | 'bindEmail'
  | 'bindPhone'
  | 'removeAvatar'
  | 'selectAndUploadAvatar'

/** Everything that a screen can do about the account. Failures are those of the main process. */
export type AccountActions = Pick<AccountService, PassedOn> & {
  /** The answered state is applied before the promise resolves. */
  readonly [Name in Changing]: (...input: Parameters<AccountService[Name]>) => Promise<void>
} & {
  openDialog: () => void
  /** For a user who won't sign in: what waits for it fails. A successful sign-in closes the dialog by itself. */
  closeDialog: () => void
  /** Answers what the question gave, also where the page goes on with the last state that it is sure of. */
  validate: () => Promise<AuthState>
}

/** The page's copy of who is signed in. */
export class AccountSession {
  readonly actions: AccountActions
  readonly #deps: Deps
  readonly #listeners = new Set<() => void>()
  #view: AccountView = { state: { status: 'bootstrapping' }, dialogOpen: false }
  #accountId: string | null = null
  #lastSignedIn: SignedInState | null = null
  /** Grows with every sign-in and sign-out. What was asked before says nothing about the account any more. */
  #era = 0
  #signingOut = false
  #onSessionEnded: (() => void) | undefined

  constructor(deps: Deps) {
    this.#deps = deps
    this.actions = this.#createActions()
  }

  readonly getView = (): AccountView => this.#view

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Follows the main process until the returned function is called. `onSessionEnded` hears of a sign-out that the user didn't ask for. */
  start(onSessionEnded?: () => void): () => void {
    this.#onSessionEnded = onSessionEnded
    const { service } = this.#deps
    if (!service) {
      this.#apply({ status: 'anonymous' })
      return () => {}
    }
    const stopListening = [
      service.onStateChanged((state) => {
        // Newer than the first answer, whatever it says.
        if (this.#view.state.status === 'bootstrapping') this.#era += 1
        this.#apply(state)
      }),
      service.onRequired(() => this.#show({ dialogOpen: true })),
    ]
    void this.#ask(() => service.getState())
    return () => {
      this.#era += 1
      for (const stop of stopListening) stop()
    }
  }

  async #ask(question: () => Promise<AuthState>): Promise<AuthState> {
    const era = this.#era
    let state: AuthState
    try {
      state = await question()
    } catch (error) {
      state = { status: 'verification_unavailable', message: failureMessage(error) }
    }
    if (era === this.#era) this.#apply(state)
    return state
  }

  #apply(state: AuthState) {
    if (state.status === 'verification_unavailable' && this.#lastSignedIn) return
    const accountId = state.status === 'authenticated' ? state.user.id : null
    if (accountId !== this.#accountId) {
      this.#deps.forgetContent()
      this.#era += 1
      if (state.status === 'anonymous' && !this.#signingOut) this.#onSessionEnded?.()
    }
    this.#accountId = accountId
    if (state.status === 'authenticated') this.#lastSignedIn = state
    else if (state.status === 'anonymous') this.#lastSignedIn = null
    this.#show(state.status === 'authenticated' ? { state, dialogOpen: false } : { state })
  }

  #show(change: Partial<AccountView>) {
    this.#view = { ...this.#view, ...change }
    for (const listener of this.#listeners) listener()
  }

  #createActions(): AccountActions {
    const { service } = this.#deps
    const required = (): AccountService => {
      if (!service) throw new Error('The cloud account is available in the desktop program only.')
      return service
    }
    const passOn = <Name extends PassedOn>(name: Name) =>
      (async (...input: unknown[]) => (required()[name] as (...input: unknown[]) => unknown)(...input)) as AccountService[Name]
    const change =
      <Name extends Changing>(name: Name) =>
      async (...input: Parameters<AccountService[Name]>): Promise<void> => {
        const era = this.#era
        const state = await (required()[name] as (...input: unknown[]) => Promise<AuthState | null>)(...input)
        if (state && era === this.#era) this.#apply(state)
      }
    return {
      openDialog: () => this.#show({ dialogOpen: true }),
      closeDialog: () => {
        this.#show({ dialogOpen: false })
        service?.cancelRequiredLogin().catch((error) => console.warn('What waited for a sign-in could not be cancelled.', error))
      },
      validate: async () => {
        const account = required()
        return this.#ask(() => account.validate())
      },
      login: change('login'),
      loginWithRememberedAccount: change('loginWithRememberedAccount'),
      loginWithPhone: change('loginWithPhone'),
      register: change('register'),
      registerWithEmail: change('registerWithEmail'),
      registerWithPhone: change('registerWithPhone'),
      logout: (...input) => {
        this.#signingOut = true
        return change('logout')(...input).finally(() => (this.#signingOut = false))
      },
      updateProfile: change('updateProfile'),
      bindEmail: change('bindEmail'),
      bindPhone: change('bindPhone'),
      removeAvatar: change('removeAvatar'),
      selectAndUploadAvatar: change('selectAndUploadAvatar'),
      getRememberedLogin: passOn('getRememberedLogin'),
      forgetRememberedLogin: passOn('forgetRememberedLogin'),
      requestEmailRegistrationCode: passOn('requestEmailRegistrationCode'),
      requestPhoneLoginCode: passOn('requestPhoneLoginCode'),
      requestPhoneRegistrationCode: passOn('requestPhoneRegistrationCode'),
      requestEmailBindingCode: passOn('requestEmailBindingCode'),
      requestPhoneBindingCode: passOn('requestPhoneBindingCode'),
      requestPasswordResetCode: passOn('requestPasswordResetCode'),
      resetPassword: passOn('resetPassword'),
      requestPasswordRecoveryCode: passOn('requestPasswordRecoveryCode'),
      recoverPassword: passOn('recoverPassword'),
    }
  }
}
