/*
 * Runs AccountSession against a fake account service and checks its view and callbacks after
 * pushed states, late answers and actions. follow() starts a session and hands out push and
 * require, which stand for the main process speaking up by itself, while later() holds an answer
 * back until the test releases it. Many cases turn on order: an answer counts only if nobody has
 * signed in or out since its question was asked.
 */
import { expect, test, vi } from 'vitest'
import type { AccountUser, AuthState } from '#bridge/auth'
import type { AccountService } from './account-service'
import { AccountSession } from './account-session'

const anonymous: AuthState = { status: 'anonymous' }
/**
 * The id is enough of a user here, because the session compares accounts by user.id alone.
 */
const signedIn = (id: string): AuthState => ({ status: 'authenticated', source: 'account_session', user: { id } as AccountUser })

function follow(answers: Partial<AccountService> = {}) {
  let push: (state: AuthState) => void = () => {}
  let require: () => void = () => {}
  const forgetContent = vi.fn()
  // Has to return a promise, since closeDialog chains a catch onto it.
  const cancelRequiredLogin = vi.fn(async () => {})
  const service = {
    // Answered a microtask after start. A test that pushes a state first has already outdated this
    // answer, so it is dropped.
    getState: async () => anonymous,
    cancelRequiredLogin,
    onStateChanged: (listener: typeof push) => {
      push = listener
      return () => {}
    },
    onRequired: (listener: typeof require) => {
      require = listener
      return () => {}
    },
    ...answers,
  } as unknown as AccountService
  const session = new AccountSession({ service, forgetContent })
  const sessionEnded = vi.fn()
  const stop = session.start(sessionEnded)
  return {
    session,
    stop,
    sessionEnded,
    forgetContent,
    cancelRequiredLogin,
    push: (state: AuthState) => push(state),
    require: () => require(),
  }
}

/** An answer that arrives when the test says so. */
function later<Value>() {
  let resolve: (value: Value) => void = () => {}
  // The executor runs at once, so resolve is the real one before later() returns.
  const answer = new Promise<Value>((resolved) => (resolve = resolved))
  return { ask: () => answer, resolve: (value: Value) => resolve(value) }
}

// The pushed sign-in brings the era to 2, and validate remembers that number. The sign-out makes
// it 3, so the late answer still reaches the caller but not the view.
test('an answer from before a sign-out does not sign the user in again', async () => {
  const { ask, resolve } = later<AuthState>()
  const { session, push } = follow({ validate: ask })
  push(signedIn('lan'))
  const validation = session.actions.validate()
  push(anonymous)
  resolve(signedIn('lan'))
  expect(await validation).toEqual(signedIn('lan'))
  expect(session.getView().state).toEqual(anonymous)
})

test('the first answer does not replace what was pushed before it', async () => {
  const { ask, resolve } = later<AuthState>()
  const { session, push } = follow({ getState: ask })
  push(signedIn('lan'))
  resolve(anonymous)
  // One turn is enough: resolve has already queued the session's continuation ahead of this one.
  await Promise.resolve()
  expect(session.getView().state).toEqual(signedIn('lan'))
})

test('a signed-in user stays so while the cloud can not be asked, and nobody else does', async () => {
  const { session, push, forgetContent } = follow({ validate: () => Promise.reject(new Error('offline')) })
  const unknown = { status: 'verification_unavailable', message: 'offline' }
  push(signedIn('lan'))
  expect(await session.actions.validate()).toEqual(unknown)
  expect(session.getView().state).toEqual(signedIn('lan'))
  expect(forgetContent).toHaveBeenCalledOnce()
  // Clears the last signed-in state, so the next failed validation is shown and no longer held
  // back.
  push(anonymous)
  await session.actions.validate()
  expect(session.getView().state).toEqual(unknown)
})

test('content is forgotten with every change of the account, and only then', async () => {
  const { session, push, forgetContent } = follow({ updateProfile: async () => signedIn('lan'), logout: async () => anonymous })
  push(anonymous)
  expect(forgetContent).toHaveBeenCalledTimes(0)
  push(signedIn('lan'))
  // Answers with the same id, so the count stays at 1 although the state is applied anew.
  await session.actions.updateProfile('Lan')
  expect(forgetContent).toHaveBeenCalledTimes(1)
  push(signedIn('mei'))
  expect(forgetContent).toHaveBeenCalledTimes(2)
  await session.actions.logout({ forgetRememberedLogin: false })
  expect(forgetContent).toHaveBeenCalledTimes(3)
})

test('what waits for a sign-in goes on after it, and fails when the user closes the dialog', async () => {
  const { session, require, cancelRequiredLogin } = follow({ login: async () => signedIn('lan') })
  require()
  expect(session.getView().dialogOpen).toBe(true)
  await session.actions.login({ identifier: 'lan', password: 'x', rememberCredentials: false })
  // The applied sign-in closes the dialog through the view alone. closeDialog would also cancel
  // what was waiting for it.
  expect(session.getView()).toEqual({ state: signedIn('lan'), dialogOpen: false })
  expect(cancelRequiredLogin).not.toHaveBeenCalled()
  require()
  session.actions.closeDialog()
  expect(session.getView().dialogOpen).toBe(false)
  expect(cancelRequiredLogin).toHaveBeenCalledOnce()
})

test('a session that ends by itself is told, and a sign-out is not', async () => {
  const { ask, resolve } = later<AuthState>()
  const { session, push, sessionEnded } = follow({ logout: ask })
  push(anonymous)
  push(signedIn('lan'))
  const signingOut = session.actions.logout({ forgetRememberedLogin: false })
  push(anonymous)
  resolve(anonymous)
  // The flag that marks a wanted sign-out falls only when logout settles. Without this wait the
  // last sign-out below would go untold too.
  await signingOut
  expect(sessionEnded).not.toHaveBeenCalled()
  push(signedIn('lan'))
  push(anonymous)
  expect(sessionEnded).toHaveBeenCalledOnce()
})

test('without a cloud account nobody is signed in, and nobody can sign in', async () => {
  const session = new AccountSession({ service: undefined, forgetContent: () => {} })
  session.start()
  expect(session.getView().state).toEqual(anonymous)
  // The missing service shows up as a rejected promise and not as a throw at the call, because
  // these actions are async functions.
  await expect(session.actions.requestPasswordResetCode()).rejects.toThrow('desktop program')
  await expect(session.actions.validate()).rejects.toThrow('desktop program')
  // Must not throw: without a service the optional call skips the catch behind it as well.
  session.actions.closeDialog()
})
