import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { AccountUser, AuthState } from '#bridge/auth'
import { toRecord } from '#schema/record-reading'
import { createQueue } from '../platform/private-files'
import type { SecureStrings } from '../platform/secure-strings'
import { parseAccessToken, parseUser } from './account-answers'
import { AuthRequestError, codedError, isUnauthorized } from './auth-request-error'
import { type CloudRequest, download, rawRequest, type RequestOptions } from './cloud-exchange'
import { RememberedLoginStore } from './remembered-login-store'
import { SecretFile } from './secret-file'
import { SignInWaiters } from './sign-in-waiters'
import { clearStoredSession, persistSession, readStoredSession } from './stored-session'

export interface CloudCredential {
  token: string
  /** The service that issued the token, and the only one that gets it. */
  baseUrl: string
  source: 'account_session'
}

export interface AuthSessionDeps {
  userDataFolder: string
  secureStrings: SecureStrings
  /** Follows the user's proxy settings. */
  fetch: typeof fetch
  /** Without a trailing "/". Null while the program knows no cloud service. */
  cloudAddress: () => string | null
  /** How long a sign-out waits for a service that doesn't answer. */
  shortTimeoutMs?: number
}

interface SignInExchange {
  path: string
  body: object
  /** One more attempt after each, while no answer comes. */
  retryDelaysMs?: readonly number[]
  /** When it fails, the sign-in is undone. */
  complete?: (user: AccountUser) => Promise<void>
}

const SHORT_TIMEOUT_MS = 3000
const SIGN_IN_WAIT_MS = 10 * 60_000

/** Holds who is signed in, and is the one way to the cloud service in their name. */
export class AuthSessionService {
  readonly rememberedLogins: RememberedLoginStore
  readonly #deps: AuthSessionDeps
  readonly #file: SecretFile
  readonly #listeners = new Set<(state: AuthState) => void>()
  readonly #waiters = new SignInWaiters()
  /** File, credential and state change together and one change at a time, so that a slow write can't outlive a sign-out. */
  readonly #inTurn = createQueue()
  #state: AuthState = { status: 'bootstrapping' }
  #credential: CloudCredential | null = null

  constructor(deps: AuthSessionDeps) {
    const file = (name: string) => new SecretFile(join(deps.userDataFolder, name), deps.secureStrings)
    this.#deps = { shortTimeoutMs: SHORT_TIMEOUT_MS, ...deps }
    this.#file = file('auth-session.json')
    this.rememberedLogins = new RememberedLoginStore(file('remembered-login.json'))
  }

  getState(): AuthState {
    return this.#state
  }

  getCredential(): CloudCredential | null {
    return this.#credential && { ...this.#credential }
  }

  subscribe(listener: (state: AuthState) => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  isCloudConfigured(): boolean {
    return this.#deps.cloudAddress() !== null
  }

  /** Restores the stored session. It asks the service nothing, so that no start waits for an answer; `validate` does. */
  async bootstrap(): Promise<AuthState> {
    const baseUrl = this.#deps.cloudAddress()
    const stored = baseUrl && (await readStoredSession(this.#file))
    if (!stored) return this.#signedOut()
    return this.#signedIn({ token: stored.token, baseUrl, source: 'account_session' }, stored.user)
  }

  /** Only a service that refuses the token ends the session, and none that can't be reached. */
  async validate(): Promise<AuthState> {
    this.#requireCredential()
    return this.updateAuthenticatedUser({ method: 'GET', path: '/v1/auth/me' }).catch(() => this.#state)
  }

  /** Makes a request that answers with the user. An answer that comes after another sign-in is dropped. */
  async updateAuthenticatedUser(request: CloudRequest): Promise<AuthState> {
    const credential = this.#requireCredential()
    const user = parseUser(toRecord(await this.#request(credential, request)).user)
    return this.#inTurn(async () => {
      if (this.#credential !== credential) return this.#state
      await persistSession(this.#file, credential, user)
      return this.#signedIn(credential, user)
    })
  }

  /** The exchange behind every sign-in and registration. When it fails, whoever was signed in stays so. */
  async authenticate({ path, body, retryDelaysMs = [], complete }: SignInExchange): Promise<AuthState> {
    const baseUrl = this.#resolveBaseUrl()
    const answer = await retryUnanswered(() => rawRequest(this.#deps.fetch, { baseUrl }, { method: 'POST', path, body }), retryDelaysMs)
    const credential: CloudCredential = { token: parseAccessToken(answer.response), baseUrl, source: 'account_session' }
    try {
      const user = parseUser(toRecord(answer.body).user)
      return await this.#inTurn(async () => {
        try {
          await persistSession(this.#file, credential, user)
          await complete?.(user)
        } catch (error) {
          await this.#restoreFile()
          throw error
        }
        return this.#signedIn(credential, user)
      })
    } catch (error) {
      await this.#endAtService(credential)
      throw error
    }
  }

  async logout(forgetRememberedLogin: boolean): Promise<AuthState> {
    const [credential, state] = [this.#credential, this.#state]
    if (!credential) return state
    if (forgetRememberedLogin && state.status === 'authenticated') {
      await this.rememberedLogins.remove(state.user.id, [state.user.username, state.user.email])
    }
    await this.#endAtService(credential)
    return this.invalidateCredential(credential.token)
  }

  /** Signs out. With a token, only while that is the current one: a late refusal never ends a newer session. */
  invalidateCredential(token?: string): Promise<AuthState> {
    return this.#inTurn(async () => {
      if (token !== undefined && token !== this.#credential?.token) return this.#state
      await clearStoredSession(this.#file)
      return this.#signedOut()
    })
  }

  async waitForAuthentication(timeoutMs = SIGN_IN_WAIT_MS): Promise<void> {
    if (this.#state.status === 'authenticated') return
    // Nobody could ever sign in.
    if (!this.isCloudConfigured()) throw notConfigured()
    await this.#waiters.wait(timeoutMs)
  }

  cancelAuthenticationWaiters(): void {
    this.#waiters.cancel()
  }

  /** Answers the parsed body. A 401 signs the account out. */
  async requestCloudApi(method: string, path: string, body?: unknown, options?: RequestOptions): Promise<unknown> {
    return this.#request(this.#requireCredential(), { method, path, body, ...options })
  }

  /** For what is asked before a sign-in. */
  async postAnonymously(path: string, body: object): Promise<unknown> {
    return (await rawRequest(this.#deps.fetch, { baseUrl: this.#resolveBaseUrl() }, { method: 'POST', path, body })).body
  }

  /** The address is whole, or relative to the service's. The request goes out when the first bytes are asked for. */
  downloadCloudAsset(address: string, options?: RequestOptions): AsyncIterable<Uint8Array> {
    return download(this.#deps.fetch, this.#requireCredential(), address, options)
  }

  async #request(credential: CloudCredential, request: CloudRequest): Promise<unknown> {
    try {
      return (await rawRequest(this.#deps.fetch, credential, request)).body
    } catch (error) {
      if (isUnauthorized(error)) await this.invalidateCredential(credential.token)
      throw error
    }
  }

  #requireCredential(): CloudCredential {
    if (!this.#credential) throw new AuthRequestError('Authentication is required.', { httpStatus: 401 })
    return this.#credential
  }

  #resolveBaseUrl(): string {
    const address = this.#deps.cloudAddress()
    if (!address) throw notConfigured()
    return address
  }

  async #endAtService(credential: CloudCredential): Promise<void> {
    const request = { method: 'POST', path: '/v1/auth/logout', timeoutMs: this.#deps.shortTimeoutMs }
    await rawRequest(this.#deps.fetch, credential, request).catch(() => {})
  }

  async #restoreFile(): Promise<void> {
    const [credential, state] = [this.#credential, this.#state]
    await clearStoredSession(this.#file)
    if (credential && state.status === 'authenticated') await persistSession(this.#file, credential, state.user).catch(() => {})
  }

  #signedIn(credential: CloudCredential, user: AccountUser): AuthState {
    this.#credential = credential
    this.#waiters.release()
    return this.#setState({ status: 'authenticated', source: credential.source, user })
  }

  #signedOut(): AuthState {
    this.#credential = null
    return this.#setState({ status: 'anonymous' })
  }

  #setState(state: AuthState): AuthState {
    this.#state = state
    for (const listener of this.#listeners) listener(state)
    return state
  }
}

const notConfigured = () => codedError('CLOUD_NOT_CONFIGURED', 'This program knows no cloud service.')

async function retryUnanswered<Answer>(attempt: () => Promise<Answer>, delaysMs: readonly number[]): Promise<Answer> {
  for (const delayMs of delaysMs) {
    try {
      return await attempt()
    } catch (error) {
      if (!(error instanceof AuthRequestError && error.transient && error.httpStatus === 0)) throw error
      await pause(delayMs)
    }
  }
  return attempt()
}
