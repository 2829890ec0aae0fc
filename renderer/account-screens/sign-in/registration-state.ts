/*
 * Holds the registration form's state as pure functions that return a new state. A received code
 * is stored as a challenge together with the address and name it was asked for. Each edit and each
 * arriving code passes through dropUnmatched, which discards a challenge that no longer fits the
 * draft and leaves a notice. The waiting time before another code is kept per address, apart from
 * the challenge, so it outlives a dropped code.
 */
import type { VerificationChallenge } from '#bridge/auth'
import { normalizeIdentifier } from '../verification/verification-rules'
import { passwordError, registrationEmailError, registrationUsernameError, verificationCodeError } from './field-rules'

export type RegistrationField = 'username' | 'email' | 'verificationCode' | 'password'
export type RegistrationDraft = Record<RegistrationField, string>

/** A code holds only for the address and the name that it was asked for. */
export interface RegistrationChallenge {
  challengeId: string
  /**
   * In milliseconds on the clock of the now that receiveCode is given.
   */
  expiresAt: number
  sentEmail: string
  sentUsername: string
  localTestCode: string | undefined
}

export interface RegistrationState {
  draft: RegistrationDraft
  touched: Partial<Record<RegistrationField, boolean>>
  serverErrors: Partial<RegistrationDraft>
  /** Always one that matches the draft. */
  challenge: RegistrationChallenge | null
  /** Why the last code is of no use any more. */
  notice: 'expired' | 'identityChanged' | null
  /**
   * Keyed by the normalized address. Updates copy the map, so the one in EMPTY_REGISTRATION stays
   * empty.
   */
  retryAtByEmail: ReadonlyMap<string, number>
}

export const EMPTY_REGISTRATION: RegistrationState = {
  draft: { username: '', email: '', verificationCode: '', password: '' },
  touched: {},
  serverErrors: {},
  challenge: null,
  notice: null,
  retryAtByEmail: new Map(),
}

export function registrationProblems({ draft, challenge }: RegistrationState) {
  return {
    username: registrationUsernameError(draft.username),
    email: registrationEmailError(draft.email),
    verificationCode: verificationCodeError(draft.verificationCode, challenge !== null),
    password: passwordError(draft.password),
  }
}

export function editRegistration(state: RegistrationState, field: RegistrationField, value: string): RegistrationState {
  // Only the edited field loses its server error; a refusal of another field still stands.
  return dropUnmatched({ ...state, draft: { ...state.draft, [field]: value }, serverErrors: { ...state.serverErrors, [field]: undefined } })
}

/** `asked` is the draft from the moment of the request: the user may have typed on since. */
export function receiveCode(
  state: RegistrationState,
  asked: RegistrationDraft,
  sent: VerificationChallenge,
  now: number,
): RegistrationState {
  const { challengeId, localTestCode } = sent
  const [sentEmail, sentUsername] = [normalizeIdentifier(asked.email), normalizeIdentifier(asked.username)]
  // With now at 1,000,000, a code valid for 600 seconds expires at 1,600,000. If the address or
  // name was changed while the request ran, the new challenge is dropped at once, but the waiting
  // time stays recorded for the address that was asked.
  return dropUnmatched({
    ...withCode(state, localTestCode ?? ''),
    challenge: { challengeId, localTestCode, sentEmail, sentUsername, expiresAt: now + sent.expiresInSeconds * 1000 },
    notice: null,
    retryAtByEmail: new Map(state.retryAtByEmail).set(sentEmail, now + sent.retryAfterSeconds * 1000),
  })
}

export function dropChallenge(state: RegistrationState, notice: RegistrationState['notice']): RegistrationState {
  // The typed code goes too, since it belonged to the challenge. Editing doesn't clear the notice;
  // the next received code does.
  return { ...withCode(state, ''), challenge: null, notice }
}

export function closeRegistration(state: RegistrationState): RegistrationState {
  // The challenge, its notice and the waiting times stay, so a code that was already sent can
  // still be entered after reopening.
  return { ...state, draft: { ...state.draft, password: '', verificationCode: '' }, touched: {}, serverErrors: {} }
}

export function completeRegistration(state: RegistrationState, email: string): RegistrationState {
  const retryAtByEmail = new Map(state.retryAtByEmail)
  // Only the registered address loses its waiting time; those of other addresses are carried into
  // the fresh state.
  retryAtByEmail.delete(normalizeIdentifier(email))
  return { ...EMPTY_REGISTRATION, retryAtByEmail }
}

/** Undefined for a refusal that concerns no single field. */
export function refusedField(code: string | undefined): RegistrationField | undefined {
  if (code === 'USERNAME_ALREADY_IN_USE') return 'username'
  if (code === 'EMAIL_ALREADY_BOUND' || code === 'EMAIL_ALREADY_IN_USE') return 'email'
  // The prefix covers the whole family of code errors, so a new one with it lands on the code
  // field as well.
  return code?.startsWith('EMAIL_CODE_') ? 'verificationCode' : undefined
}

/**
 * Marks the field as untouched, so a code that was emptied or filled in by the program doesn't
 * show an error the user didn't cause.
 */
function withCode(state: RegistrationState, verificationCode: string): RegistrationState {
  return {
    ...state,
    draft: { ...state.draft, verificationCode },
    touched: { ...state.touched, verificationCode: false },
    serverErrors: { ...state.serverErrors, verificationCode: undefined },
  }
}

function dropUnmatched(state: RegistrationState): RegistrationState {
  // Without a challenge, or with a matching one, the same object is returned unchanged.
  return !state.challenge || challengeMatchesDraft(state.challenge, state.draft) ? state : dropChallenge(state, 'identityChanged')
}

function challengeMatchesDraft({ sentEmail, sentUsername }: RegistrationChallenge, { email, username }: RegistrationDraft): boolean {
  // Both sides are normalized, so a different spelling with the same normal form doesn't cost the
  // user the code.
  return sentEmail === normalizeIdentifier(email) && sentUsername === normalizeIdentifier(username)
}
