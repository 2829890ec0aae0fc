/*
 * Checks the arguments of account and billing requests before a handler gets them. Each
 * `...Fields` reader builds a new object from the fields it names, so extra ones are dropped, and
 * throws at the first field that doesn't fit. `record` and `text` turn a reader into a check that
 * returns the list of arguments for the handler. Readers can also be spread together over the same
 * input, as the registration requests do.
 */
import { type LoginInput, MAX_PASSWORD_LENGTH, MIN_PASSWORD_LENGTH, type RegistrationInput, type VerifiedCode } from '#bridge/auth'
import type { BillingSelection, PaymentProvider } from '#bridge/billing'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import {
  optionalBoolean,
  optionalOneOf,
  optionalPlainString,
  plainString,
  requireRecord,
  requireString,
} from '../store/requests/argument-readers'

type Fields<Read> = (input: JsonRecord) => Read

/** The check of a request whose one argument is a record. */
export function record<Read>(label: string, fields: Fields<Read>): (input: unknown) => [Read] {
  return (input) => [fields(requireRecord(input, label))]
}

/** The check of a request whose one argument is a text. */
export function text(label: string): (input: unknown) => [string] {
  return (input) => [requireString(input, label)]
}

export const loginFields: Fields<LoginInput> = (input) => ({
  identifier: plainString(input.identifier, 'Account'),
  password: plainString(input.password, 'Password'),
  rememberCredentials: optionalBoolean(input.rememberCredentials, 'Remember credentials') ?? false,
})

export const logoutFields: Fields<{ forgetRememberedLogin: boolean }> = (input) => ({
  forgetRememberedLogin: optionalBoolean(input.forgetRememberedLogin, 'Forget remembered login') ?? false,
})

/**
 * The length rule holds only where a password is set, here and in `newPasswordFields`. A sign-in
 * passes its password on without it, so the service decides there.
 */
export const registrationFields: Fields<RegistrationInput> = (input) => ({
  username: requireString(input.username, 'Username'),
  password: requirePassword(input.password, 'Password'),
  displayName: optionalPlainString(input.displayName, 'Display name'),
})

export const emailCodeRequestFields: Fields<{ email: string; username: string }> = (input) => ({
  email: requireString(input.email, 'Email'),
  username: requireString(input.username, 'Username'),
})

export const verifiedEmailFields: Fields<{ email: string } & VerifiedCode> = (input) => ({
  email: requireString(input.email, 'Email'),
  ...verifiedCode(input),
})

export const verifiedPhoneFields: Fields<{ phoneNumber: string } & VerifiedCode> = (input) => ({
  phoneNumber: requireString(input.phoneNumber, 'Phone number'),
  ...verifiedCode(input),
})

export const newPasswordFields: Fields<{ newPassword: string } & VerifiedCode> = (input) => ({
  newPassword: requirePassword(input.newPassword, 'New password'),
  ...verifiedCode(input),
})

/**
 * Lenient, unlike the other checks: 20 stays 20, while '20', 1.5 and NaN become undefined instead
 * of an error.
 */
export function pageArguments(limit: unknown, offset: unknown): [limit: number | undefined, offset: number | undefined] {
  const whole = (value: unknown) => (Number.isSafeInteger(value) ? Number(value) : undefined)
  return [whole(limit), whole(offset)]
}

export function checkoutArguments(selection: unknown, provider: unknown): [BillingSelection, PaymentProvider | undefined] {
  // Read before the selection, so an unknown provider fails even when the selection is good.
  const chosen = optionalOneOf(['wechatpay', 'stripe'], provider, 'Invalid billing payment provider.')
  if (typeof selection === 'string') return [requireString(selection, 'Billing package id'), chosen]
  // A custom amount must be the record's only key. `{ customAmountCents: 500 }` passes; with a
  // second key `amount` stays undefined and is refused below, as are 0, 12.5 and '500'.
  const amount = isRecord(selection) && Object.keys(selection).length === 1 ? selection.customAmountCents : undefined
  if (typeof amount !== 'number' || !Number.isSafeInteger(amount) || amount <= 0) throw new Error('Invalid billing selection.')
  return [{ customAmountCents: amount }, chosen]
}

function verifiedCode(input: JsonRecord): VerifiedCode {
  const challengeId = requireString(input.challengeId, 'Verification challenge')
  const verificationCode = requireString(input.verificationCode, 'Verification code')
  // The code stays text, so leading zeros survive: '012345' passes, '12345' doesn't.
  if (!/^\d{6}$/.test(verificationCode.trim())) throw new Error('Verification code must be six digits.')
  return { challengeId, verificationCode }
}

/** Blanks count: a password is never trimmed. */
function requirePassword(value: unknown, label: string): string {
  const password = plainString(value, label)
  // Both bounds are allowed lengths. `length` counts UTF-16 units, so most emoji count as two or
  // more.
  if (password.length < MIN_PASSWORD_LENGTH || password.length > MAX_PASSWORD_LENGTH) throw new Error(`${label} length is invalid.`)
  return password
}
