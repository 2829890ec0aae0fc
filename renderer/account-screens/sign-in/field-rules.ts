/*
 * Checks the sign-in and registration fields and names the first problem as a message key, or null
 * if there is none. The checks are pure and know nothing of the user's progress; fieldError
 * decides whether a problem is shown and translates it. Their order matters, because only the
 * first match is reported.
 */
import { MAX_PASSWORD_LENGTH, MIN_PASSWORD_LENGTH } from '#bridge/auth'
import type { Translate } from '../../foundation/texts/i18n'
import type { MessageKey } from '../../foundation/texts/messages'
import { CODE_LENGTH, isValidEmailAddress, MAX_EMAIL_LENGTH, normalizeIdentifier } from '../verification/verification-rules'

export const MAX_USERNAME_LENGTH = 32

type Problem = MessageKey | null

/**
 * Only blankness is checked, so that a user name and an email address both pass.
 */
export function loginIdentifierError(value: string): Problem {
  return value.trim() === '' ? 'auth.validation.requiredIdentifier' : null
}

/** Blanks count. */
export function passwordError(value: string): Problem {
  if (value === '') return 'auth.validation.requiredPassword'
  if (value.length < MIN_PASSWORD_LENGTH) return 'auth.validation.passwordTooShort'
  return value.length > MAX_PASSWORD_LENGTH ? 'auth.validation.passwordTooLong' : null
}

export function registrationUsernameError(value: string): Problem {
  // The rules apply to the normalized name, the same form that a registration challenge is
  // compared in.
  const name = normalizeIdentifier(value)
  if (name === '') return 'auth.validation.usernameRequired'
  // Tested before the length, so a name of two Chinese characters gets this reason and not "too
  // short".
  if (/\p{Script=Han}/u.test(name)) return 'auth.validation.usernameChinese'
  if (name.length < 3) return 'auth.validation.usernameTooShort'
  if (name.length > MAX_USERNAME_LENGTH) return 'auth.validation.usernameTooLong'
  // Separates a bad start from a bad character further on: "-ab" fails here, "a.b" fails in the
  // next test.
  if (!/^[a-z0-9]/.test(name)) return 'auth.validation.usernameFirstCharacter'
  return /^[a-z0-9_-]+$/.test(name) ? null : 'auth.validation.usernameCharacters'
}

export function registrationEmailError(value: string): Problem {
  const email = normalizeIdentifier(value)
  if (email === '') return 'auth.validation.emailRequired'
  if (email.length > MAX_EMAIL_LENGTH) return 'auth.validation.emailTooLong'
  return isValidEmailAddress(email) ? null : 'auth.validation.emailInvalid'
}

export function verificationCodeError(code: string, wasSent: boolean): Problem {
  // Comes first, because any complaint about the digits is pointless before a code was requested.
  if (!wasSent) return 'auth.validation.codeSendFirst'
  if (code === '') return 'auth.validation.codeRequired'
  // Goes before the length check: "12a" is reported for its letter, not for being short.
  if (/\D/.test(code)) return 'auth.validation.codeDigits'
  return code.length === CODE_LENGTH ? null : 'auth.validation.codeLength'
}

/** What the service refused shows at once; the form's own objection only when the user is done with the field. */
export function fieldError(touched: boolean | undefined, problem: Problem, serverError: string | undefined, t: Translate): string | null {
  return serverError ?? (touched && problem ? t(problem) : null)
}
