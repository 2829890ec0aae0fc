/*
 * Pins down the plain rules behind the account forms, without rendering a component. Some tests
 * feed typed text to a check or a cleaner; the others start from an empty form state and pass it
 * through the transition functions, each taking the result of the one before. The time is handed
 * in as a number, so no clock has to be faked.
 */
import { expect, test } from 'vitest'
import { canRequestPhoneVerificationCode, readCode } from '../verification/verification-rules'
import { registrationUsernameError } from './field-rules'
import { accountWithStoredPassword, EMPTY_LOGIN, updateLoginDraft, withRememberedLogins } from './login-state'
import { EMPTY_REGISTRATION, editRegistration, receiveCode } from './registration-state'

// The single character 兰 is also too short, so its row fixes an order: the check for Chinese
// characters wins over the one for length.
test.each([
  ['Lan_01', null],
  ['la', 'usernameTooShort'],
  ['兰', 'usernameChinese'],
  ['_lan', 'usernameFirstCharacter'],
  ['lan.li', 'usernameCharacters'],
])('the user name %s has the problem %s', (name, problem) => {
  // A null problem stays null through the &&, so a valid name is expected to give null and not a
  // key.
  expect(registrationUsernameError(name)).toBe(problem && `auth.validation.${problem}`)
})

test('a code goes only to a mainland mobile number or to a whole international one', () => {
  // The pairs sit close to the limits: +44207946 has eight digits and passes, +4420794 has seven
  // and doesn't. Without a plus or 00, 4155550100 isn't taken as international.
  const accepted = ['138 0013-8000', '+86 13800138000', '008613800138000', '+1 (415) 555-0100', '0014155550100', '+44207946']
  const refused = ['12800138000', '1380013800', '+86 2112345678', '+4420794', '4155550100', '+0123456789']
  // The filter keeps the order, so one comparison shows that the accepted numbers pass and the
  // refused ones don't.
  expect([...accepted, ...refused].filter(canRequestPhoneVerificationCode)).toEqual(accepted)
})

// Cutting to six characters first would count the blank and leave only 12345.
test('a code loses its gaps before it is cut, and may have wide digits', () => expect(readCode('１２３ 456-7')).toBe('123456'))

test('the latest remembered account is offered, but never over what the user has typed', () => {
  const logins = { accounts: ['lan', 'mei'].map((name) => ({ accountId: name, identifier: name })), secureStorageAvailable: true }
  const offered = withRememberedLogins(EMPTY_LOGIN, logins)
  const storedAfter = (patch: object) => accountWithStoredPassword(updateLoginDraft(offered, patch))?.accountId
  // Each patch starts from the same offered state. Case and outer blanks don't matter to the
  // match, but a shortened name or a typed password gives up the stored one.
  expect([{ identifier: ' LAN' }, { identifier: 'la' }, { password: 'x' }].map(storedAfter)).toEqual(['lan', undefined, undefined])

  const typed = updateLoginDraft(EMPTY_LOGIN, { password: 'typed' })
  // A typed password alone is enough to keep the draft; the accounts are still listed for
  // choosing.
  expect(withRememberedLogins(typed, logins)).toMatchObject({ draft: typed.draft, selected: null, accounts: logins.accounts })
})

test('a registration code and its waiting time belong to the address that it was asked for', () => {
  const asked = editRegistration(EMPTY_REGISTRATION, 'email', 'Lan@example.com')
  const sent = { challengeId: 'c', expiresInSeconds: 300, retryAfterSeconds: 60, localTestCode: '123456' }
  const live = receiveCode(asked, asked.draft, sent, 0)
  expect(editRegistration(live, 'email', ' lan@example.com').draft.verificationCode).toBe('123456')

  // Here the address changes before the answer arrives, in the loop's second state after it. Both
  // must end alike.
  const changedBefore = receiveCode(editRegistration(asked, 'email', 'mei@example.com'), asked.draft, sent, 0)
  for (const state of [changedBefore, editRegistration(live, 'email', 'mei@example.com')]) {
    expect(state).toMatchObject({ challenge: null, notice: 'identityChanged', draft: { verificationCode: '' } })
    // The wait stays with the normalized old address: 0 + 60 × 1000 = 60000 ms. The new address
    // has no entry.
    expect([...state.retryAtByEmail]).toEqual([['lan@example.com', 60_000]])
  }
})
