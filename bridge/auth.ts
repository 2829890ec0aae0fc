import { event, request } from './method'

/** The user of the cloud account. */
export interface AccountUser {
  id: string
  username: string | null
  email: string | null
  phoneNumberMasked: string | null
  displayName: string | null
  avatarUrl: string | null
  phoneBound: boolean
  avatarVersion: number
  createdAt: string
  updatedAt: string
}

export interface SignedInState {
  status: 'authenticated'
  source: string
  user: AccountUser
}

export type AuthState = { status: 'bootstrapping' } | { status: 'anonymous' } | SignedInState

/** The answer to every request for a code that the user has to enter. */
export interface VerificationChallenge {
  challengeId: string
  expiresInSeconds: number
  retryAfterSeconds: number
  localTestCode?: string
}

export interface VerifiedCode {
  challengeId: string
  verificationCode: string
}

export const MIN_PASSWORD_LENGTH = 8
export const MAX_PASSWORD_LENGTH = 200

export interface LoginInput {
  identifier: string
  password: string
  rememberCredentials: boolean
}

export interface RegistrationInput {
  username: string
  password: string
  displayName?: string
}

/** Never with a password: that stays in the main process. */
export interface RememberedLogins {
  accounts: { accountId: string; identifier: string }[]
  secureStorageAvailable: boolean
}

/** A request that changes who is signed in answers when the store and the workspace folder have followed. */
export const auth = {
  /** False while the program knows no cloud service. Nobody can sign in then. */
  isCloudConfigured: request<() => Promise<boolean>>(),
  getState: request<() => Promise<AuthState>>(),
  /** Asks the cloud whether the session still holds. */
  validate: request<() => Promise<AuthState>>(),
  login: request<(input: LoginInput) => Promise<AuthState>>(),
  loginWithRememberedAccount: request<(accountId: string) => Promise<AuthState>>(),
  loginWithPhone: request<(input: { phoneNumber: string } & VerifiedCode) => Promise<AuthState>>(),
  register: request<(input: RegistrationInput) => Promise<AuthState>>(),
  registerWithEmail: request<(input: RegistrationInput & { email: string } & VerifiedCode) => Promise<AuthState>>(),
  registerWithPhone: request<(input: RegistrationInput & { phoneNumber: string } & VerifiedCode) => Promise<AuthState>>(),
  logout: request<(input: { forgetRememberedLogin: boolean }) => Promise<AuthState>>(),
  /** Fails everything that waits for a sign-in. */
  cancelRequiredLogin: request<() => Promise<void>>(),

  getRememberedLogin: request<() => Promise<RememberedLogins>>(),
  forgetRememberedLogin: request<(accountId: string) => Promise<RememberedLogins>>(),

  updateProfile: request<(displayName: string | null) => Promise<AuthState>>(),
  bindEmail: request<(input: { email: string } & VerifiedCode) => Promise<AuthState>>(),
  bindPhone: request<(input: { phoneNumber: string } & VerifiedCode) => Promise<AuthState>>(),
  removeAvatar: request<() => Promise<AuthState>>(),
  /** Null when the user chooses no picture. */
  selectAndUploadAvatar: request<() => Promise<AuthState | null>>(),

  requestEmailRegistrationCode: request<(input: { email: string; username: string }) => Promise<VerificationChallenge>>(),
  requestPhoneLoginCode: request<(phoneNumber: string) => Promise<VerificationChallenge>>(),
  requestPhoneRegistrationCode: request<(phoneNumber: string) => Promise<VerificationChallenge>>(),
  requestEmailBindingCode: request<(email: string) => Promise<VerificationChallenge>>(),
  requestPhoneBindingCode: request<(phoneNumber: string) => Promise<VerificationChallenge>>(),
  requestPasswordResetCode: request<() => Promise<VerificationChallenge>>(),
  resetPassword: request<(input: VerifiedCode & { newPassword: string }) => Promise<void>>(),
  requestPasswordRecoveryCode: request<(email: string) => Promise<VerificationChallenge>>(),
  recoverPassword: request<(input: { email: string; newPassword: string } & VerifiedCode) => Promise<void>>(),

  onStateChanged: event<AuthState>(),
  /** Something that the user has started needs a signed-in account, and waits for it. */
  onRequired: event<{ reason: string }>(),
}
