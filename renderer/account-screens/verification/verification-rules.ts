import type { VerificationChallenge } from '#bridge/auth'
import { compactPhoneNumber, isInternationalNumber, isMainlandMobileNumber } from '#schema/phone-numbers'
import type { Locale } from '../../foundation/texts/text-tree'

export const CODE_LENGTH = 6
export const MAX_EMAIL_LENGTH = 254

export function isValidEmailAddress(text: string): boolean {
  return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text.trim())
}

/** For user names too: neither tells capitals from small letters. */
export function normalizeIdentifier(text: string): string {
  return text.trim().toLowerCase()
}

export function canRequestPhoneVerificationCode(text: string): boolean {
  const compact = compactPhoneNumber(text)
  const mainland = compact.replace(/^(\+|00)86/, '')
  return isMainlandMobileNumber(mainland) || (mainland === compact && isInternationalNumber(compact))
}

export function isPhoneAuthenticationAvailable(locale: Locale): boolean {
  return locale === 'zh'
}

/** Cut only afterwards, so that a pasted "123 456" stays whole. */
export function readCode(typed: string): string {
  return typed.normalize('NFKC').replace(/\D/g, '').slice(0, CODE_LENGTH)
}

export function nextCodeTime({ retryAfterSeconds }: VerificationChallenge): number {
  return Date.now() + Math.max(1, retryAfterSeconds) * 1000
}

/** The answer takes a while, and the user may have gone on to the password: what they type must not land in the code. */
export function focusUnlessTyping(field: HTMLInputElement | null): void {
  if (!(document.activeElement instanceof HTMLInputElement)) field?.focus()
}
