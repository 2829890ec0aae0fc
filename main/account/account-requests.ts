/*
 * Connects the account requests of a page to the session, `SignIn` and `Profile`. Where a request
 * takes input, `answer` pairs its check with the handler that gets the checked values.
 * `changes.step` wraps requests that answer with the account state, so the rest of the program has
 * followed before the page hears of it. `changes.recover` wraps requests made in the user's name,
 * so a session lost on the way is announced before the error arrives.
 */
import type { AuthState } from '#bridge/auth'
import { answer, type Handlers } from '../platform/bridge'
import type { Dialogs } from '../platform/dialogs'
import { requireString } from '../store/requests/argument-readers'
import type { AccountChanges } from './account-changes'
import {
  emailCodeRequestFields,
  loginFields,
  logoutFields,
  newPasswordFields,
  record,
  registrationFields,
  text,
  verifiedEmailFields,
  verifiedPhoneFields,
} from './account-inputs'
import type { AuthSessionService } from './auth-session-service'
import { AVATAR_DIALOG, Profile } from './profile'
import { SignIn } from './sign-in'

/**
 * The sign-ins and registrations go without `recover`: they don't use the current session, and a
 * failed one leaves it as it was.
 */
export function signInRequests(session: AuthSessionService, changes: AccountChanges): Handlers<'auth'> {
  const signIn = new SignIn(session)
  return {
    isCloudConfigured: () => session.isCloudConfigured(),
    getState: () => session.getState(),
    getRememberedLogin: () => session.rememberedLogins.list(),
    forgetRememberedLogin: answer(text('Remembered account id'), async (accountId) => {
      // The list is read again after the removal, so the page gets what is left.
      await session.rememberedLogins.remove(accountId)
      return session.rememberedLogins.list()
    }),
    // Only rejects those who wait in `waitForAuthentication`; the session itself doesn't change.
    cancelRequiredLogin: () => session.cancelAuthenticationWaiters(),
    // A refused token doesn't reject here: `validate` then answers with the anonymous state, which
    // `step` passes on. `recover` covers the rejection that comes when there is no session at all.
    validate: () => changes.step(changes.recover(session.validate())),
    login: answer(record('Login input', loginFields), (input) => changes.step(signIn.login(input))),
    loginWithRememberedAccount: answer(text('Remembered account id'), (id) => changes.step(signIn.loginWithRememberedAccount(id))),
    requestPhoneLoginCode: answer(text('Phone number'), (phoneNumber) => signIn.requestPhoneLoginCode(phoneNumber)),
    loginWithPhone: answer(record('Phone login input', verifiedPhoneFields), (input) => changes.step(signIn.loginWithPhone(input))),
    register: answer(record('Registration input', registrationFields), (input) => changes.step(signIn.register(input))),
    requestEmailRegistrationCode: answer(record('Email registration code input', emailCodeRequestFields), (input) =>
      signIn.requestEmailRegistrationCode(input),
    ),
    registerWithEmail: answer(
      record('Email registration input', (input) => ({ ...registrationFields(input), ...verifiedEmailFields(input) })),
      (input) => changes.step(signIn.registerWithEmail(input)),
    ),
    requestPhoneRegistrationCode: answer(text('Phone number'), (phoneNumber) => signIn.requestPhoneRegistrationCode(phoneNumber)),
    registerWithPhone: answer(
      record('Phone registration input', (input) => ({ ...registrationFields(input), ...verifiedPhoneFields(input) })),
      (input) => changes.step(signIn.registerWithPhone(input)),
    ),
    requestPasswordRecoveryCode: answer(text('Email'), (email) => signIn.requestPasswordRecoveryCode(email)),
    recoverPassword: answer(
      record('Password recovery input', (input) => ({ ...verifiedEmailFields(input), ...newPasswordFields(input) })),
      (input) => signIn.recoverPassword(input),
    ),
    logout: answer(record('Logout input', logoutFields), (input) => changes.step(session.logout(input.forgetRememberedLogin))),
  }
}

export function profileRequests(
  session: AuthSessionService,
  changes: AccountChanges,
  dialogs: Pick<Dialogs, 'showOpenDialog'>,
): Handlers<'auth'> {
  const profile = new Profile(session)
  // `recover` has to be the inner one. When the request fails, it announces a lost session and
  // throws on, and `step` stops at its `await` without a second announcement. The other way round,
  // an `onChange` that fails after a success would land in `recover` and could run again.
  const change = (request: Promise<AuthState>) => changes.step(changes.recover(request))
  return {
    updateProfile: answer(
      (name) => [name === null ? null : requireString(name, 'Display name')],
      (name) => change(profile.updateProfile(name)),
    ),
    requestEmailBindingCode: answer(text('Email'), (email) => changes.recover(profile.requestEmailBindingCode(email))),
    bindEmail: answer(record('Email binding input', verifiedEmailFields), (input) => change(profile.bindEmail(input))),
    requestPhoneBindingCode: answer(text('Phone number'), (phoneNumber) => changes.recover(profile.requestPhoneBindingCode(phoneNumber))),
    bindPhone: answer(record('Phone binding input', verifiedPhoneFields), (input) => change(profile.bindPhone(input))),
    // The result goes to the page as it is, so `step` has no part in it; only a lost session must
    // be announced.
    requestPasswordResetCode: () => changes.recover(profile.requestPasswordResetCode()),
    resetPassword: answer(record('Password reset input', newPasswordFields), (input) => changes.recover(profile.resetPassword(input))),
    // Without a chosen file `path` is undefined: the answer is null, nothing is uploaded and no
    // change is announced.
    async selectAndUploadAvatar({ window }) {
      const [path] = await dialogs.showOpenDialog(AVATAR_DIALOG, window)
      return path ? change(profile.uploadAvatar(path)) : null
    },
    removeAvatar: () => change(profile.removeAvatar()),
  }
}
