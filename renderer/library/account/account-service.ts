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

export type AuthState =
  | { status: 'bootstrapping' }
  | { status: 'anonymous' }
  | SignedInState
  /** Nobody knows whether the user is signed in, because the question failed. */
  | { status: 'verification_unavailable'; message: string }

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

/** What the main process does for the cloud account. */
export interface AccountService {
  getState(): Promise<AuthState>
  /** Asks the cloud whether the session still holds. */
  validate(): Promise<AuthState>
  login(input: LoginInput): Promise<AuthState>
  loginWithRememberedAccount(accountId: string): Promise<AuthState>
  loginWithPhone(input: { phoneNumber: string } & VerifiedCode): Promise<AuthState>
  register(input: RegistrationInput): Promise<AuthState>
  registerWithEmail(input: RegistrationInput & { email: string } & VerifiedCode): Promise<AuthState>
  registerWithPhone(input: RegistrationInput & { phoneNumber: string } & VerifiedCode): Promise<AuthState>
  logout(input: { forgetRememberedLogin: boolean }): Promise<AuthState>
  /** Fails everything that waits for a sign-in. */
  cancelRequiredLogin(): Promise<void>

  getRememberedLogin(): Promise<RememberedLogins>
  forgetRememberedLogin(accountId: string): Promise<RememberedLogins>

  updateProfile(displayName: string | null): Promise<AuthState>
  bindEmail(input: { email: string } & VerifiedCode): Promise<AuthState>
  bindPhone(input: { phoneNumber: string } & VerifiedCode): Promise<AuthState>
  removeAvatar(): Promise<AuthState>
  /** Null when the user chooses no picture. */
  selectAndUploadAvatar(): Promise<AuthState | null>

  requestEmailRegistrationCode(input: { email: string; username: string }): Promise<VerificationChallenge>
  requestPhoneLoginCode(phoneNumber: string): Promise<VerificationChallenge>
  requestPhoneRegistrationCode(phoneNumber: string): Promise<VerificationChallenge>
  requestEmailBindingCode(email: string): Promise<VerificationChallenge>
  requestPhoneBindingCode(phoneNumber: string): Promise<VerificationChallenge>
  requestPasswordResetCode(): Promise<VerificationChallenge>
  resetPassword(input: VerifiedCode & { newPassword: string }): Promise<void>
  requestPasswordRecoveryCode(email: string): Promise<VerificationChallenge>
  recoverPassword(input: { email: string; newPassword: string } & VerifiedCode): Promise<void>

  /** In credits; null when the account has no balance. */
  getBillingBalance(): Promise<number | null>

  onStateChanged(listener: (state: AuthState) => void): () => void
  /** Something that the user has started needs a signed-in account, and waits for it. */
  onRequired(listener: (request: { reason: string }) => void): () => void
}

/** Undefined in a plain browser, and in a build without cloud accounts. */
export function accountService(): AccountService | undefined {
  return (window.tovan as { auth?: AccountService } | undefined)?.auth
}
