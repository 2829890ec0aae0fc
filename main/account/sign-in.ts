import type { AuthState, LoginInput, RegistrationInput, VerifiedCode } from '#bridge/auth'
import { compactPhoneNumber, isInternationalNumber, isMainlandMobileNumber } from '#schema/phone-numbers'
import { readString } from '#schema/record-reading'
import { parsePhoneCodeChallenge } from './account-answers'
import { codedError } from './auth-request-error'
import type { AuthSessionService } from './auth-session-service'

const SIGN_IN_RETRY_DELAYS_MS = [300, 900]

/** The ways into an account: password, code and registration, and the recovery of a lost password. */
export class SignIn {
  readonly #session: AuthSessionService

  constructor(session: AuthSessionService) {
    this.#session = session
  }

  async login({ identifier: typed, password, rememberCredentials }: LoginInput): Promise<AuthState> {
    const identifier = typed.trim()
    const { rememberedLogins } = this.#session
    if (!identifier || !password) throw new Error('Account and password are required.')
    if (rememberCredentials) await rememberedLogins.requireAvailable()
    return this.#session.authenticate({
      path: '/v1/auth/login',
      body: { ...identityFields(identifier), password },
      retryDelaysMs: SIGN_IN_RETRY_DELAYS_MS,
      complete: ({ id, username, email }) =>
        rememberCredentials
          ? rememberedLogins.upsert({ accountId: id, identifier, password })
          : rememberedLogins.remove(id, [identifier, username, email]),
    })
  }

  async loginWithRememberedAccount(accountId: string): Promise<AuthState> {
    const remembered = await this.#session.rememberedLogins.get(accountId)
    if (!remembered) throw codedError('REMEMBERED_LOGIN_MISSING', 'This account is no longer remembered.')
    return this.login({ ...remembered, rememberCredentials: true })
  }

  requestPhoneLoginCode(phoneNumber: string) {
    return this.#requestCode('phone-login', { phone_number: phoneNumber.trim() })
  }

  loginWithPhone(input: { phoneNumber: string } & VerifiedCode): Promise<AuthState> {
    const body = { phone_number: input.phoneNumber.trim(), ...codeFields(input) }
    return this.#session.authenticate({ path: '/v1/auth/phone-login', body, retryDelaysMs: SIGN_IN_RETRY_DELAYS_MS })
  }

  register(input: RegistrationInput): Promise<AuthState> {
    return this.#register('register', input, {})
  }

  requestEmailRegistrationCode({ email, username }: { email: string; username: string }) {
    return this.#requestCode('email-registration', { email: email.trim(), username: username.trim() })
  }

  registerWithEmail(input: RegistrationInput & { email: string } & VerifiedCode): Promise<AuthState> {
    return this.#register('email-registration', input, { email: input.email.trim(), ...codeFields(input) })
  }

  requestPhoneRegistrationCode(phoneNumber: string) {
    return this.#requestCode('phone-registration', { phone_number: phoneNumber.trim() })
  }

  registerWithPhone(input: RegistrationInput & { phoneNumber: string } & VerifiedCode): Promise<AuthState> {
    return this.#register('phone-registration', input, { phone_number: input.phoneNumber.trim(), ...codeFields(input) })
  }

  requestPasswordRecoveryCode(email: string) {
    return this.#requestCode('password-reset', { email: email.trim() })
  }

  async recoverPassword(input: { email: string; newPassword: string } & VerifiedCode): Promise<void> {
    const email = input.email.trim()
    const body = { email, ...codeFields(input), new_password: input.newPassword }
    const accountId = readString(await this.#session.postAnonymously('/v1/auth/password-reset', body), 'account_id')
    if (accountId) await this.#session.rememberedLogins.remove(accountId, [email]).catch(() => {})
  }

  async #requestCode(purpose: string, body: object) {
    return parsePhoneCodeChallenge(await this.#session.postAnonymously(`/v1/auth/${purpose}/code`, body))
  }

  /** Never repeated: the first attempt may have made the account. */
  #register(way: string, { username: typed, password, displayName }: RegistrationInput, proof: object): Promise<AuthState> {
    const username = typed.trim()
    const { rememberedLogins } = this.#session
    return this.#session.authenticate({
      path: `/v1/auth/${way}`,
      body: { username, password, display_name: displayName?.trim() || undefined, ...proof },
      async complete({ id }) {
        if (!(await rememberedLogins.isAvailable())) return
        await rememberedLogins
          .upsert({ accountId: id, identifier: username, password })
          .catch((error) => console.warn('Registered account credentials could not be remembered.', error))
      },
    })
  }
}

export function codeFields({ challengeId, verificationCode }: VerifiedCode) {
  return { challenge_id: challengeId, verification_code: verificationCode.trim() }
}

/** Digits alone are a user name, unless they are a mainland mobile number, which may be either. */
function identityFields(identifier: string) {
  const compact = compactPhoneNumber(identifier)
  if (isMainlandMobileNumber(compact)) return { phone_number: identifier, username: identifier }
  if (isInternationalNumber(compact)) return { phone_number: identifier }
  return identifier.includes('@') ? { email: identifier } : { username: identifier }
}
