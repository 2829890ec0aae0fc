/*
 * Tests the shell with its rail and the account, credit, language and update logic that belongs to
 * it. Most interface tests go through renderSignedIn, which draws the app with a faked account
 * service. The helpers for levels, numbers, letters and update notices are called directly,
 * without drawing.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AccountUser, AuthState } from '#bridge/auth'
import type { AccountService } from '../../library/account/account-service'
import { creditRechargeRequestedEvent } from '../../library/account/credit-recharge-request'
import { avatarLetter } from '../../library/account/account-avatar'
import type { InterfaceParts } from '../../library/interface-parts'
import { offeredUpdate } from '../../library/desktop-update/update-notice'
import { renderApp } from '../../library/test-shell'
import { creditLevel, formatCredits } from './credit-balance'

const user = { id: 'u', username: 'lan', email: 'Lan@Example.com', displayName: 'Lan', avatarUrl: null } as AccountUser
const signedIn: AuthState = { status: 'authenticated', source: 'account_session', user }

const account = page.getByRole('button', { name: 'Account', exact: true })
const dialog = page.getByRole('alertdialog')

/**
 * Draws the app for a signed-in user. Given answers and parts are spread last and so replace the
 * defaults. The returned logout is the default spy, which sees no calls if the answers bring their
 * own.
 */
async function renderSignedIn(answers: Partial<AccountService>, parts: Partial<InterfaceParts> = {}) {
  const logout = vi.fn<AccountService['logout']>(async () => ({ status: 'anonymous' }))
  const auth: Partial<AccountService> = {
    getState: async () => signedIn,
    onStateChanged: () => () => {},
    onRequired: () => () => {},
    validate: async () => signedIn,
    getBillingBalance: async () => 1284,
    logout,
    ...answers,
  }
  // The rail floats over the left edge, so the margin keeps the heading from lying beneath it.
  const [Profile, SignInDialog] = [() => <h1 style={{ marginLeft: 100 }}>Profile of Lan</h1>, () => null]
  await renderApp({ projects: ['Rain'], auth, parts: { Profile, SignInDialog, ...parts } })
  return logout
}

// Vitest runs a function returned from beforeEach after the test, which restores the console here.
beforeEach(() => {
  const silence = () => {}
  const logs = [vi.spyOn(console, 'error').mockImplementation(silence), vi.spyOn(console, 'warn').mockImplementation(silence)]
  return () => logs.forEach((log) => log.mockRestore())
})

async function askToSignOut() {
  await account.hover()
  await page.getByRole('menuitem', { name: 'Sign out' }).click()
}

test('the last edits are saved before somebody signs out, and a password stays where it was kept', async () => {
  // Saving and signing out both write into this list, so it proves their order and not just that
  // both happened.
  const order: string[] = []
  const full = new Error('Disk full')
  // When the dialog opens, so that what is unsent can be sent, and when the button is pressed.
  const saveOpenCanvases = vi
    .fn(async () => void order.push('saved'))
    .mockRejectedValueOnce(full)
    .mockRejectedValueOnce(full)
  // The account id differs and the identifier matches the e-mail only once spaces and letter case
  // are ignored. The dialog must still find the kept password and offer to remember it.
  const accounts = [{ accountId: 'other', identifier: ' LAN@example.com ' }]
  const logout = await renderSignedIn(
    { getRememberedLogin: async () => ({ accounts, secureStorageAvailable: true }) },
    { saveOpenCanvases },
  )
  logout.mockImplementation(async () => {
    order.push('signed out')
    return { status: 'anonymous' }
  })
  await askToSignOut()
  await expect.element(dialog.getByRole('radio', { name: 'Remember my password here' })).toBeChecked()
  // Opening the dialog used up the first rejection and this click meets the second. The failed
  // save has to show an alert and stop the sign-out.
  await dialog.getByRole('button', { name: 'Sign out' }).click()
  await expect.element(dialog.getByRole('alert')).toBeVisible()
  expect(logout).not.toHaveBeenCalled()
  // No rejection is left, so this save succeeds and the sign-out follows.
  await dialog.getByRole('button', { name: 'Sign out' }).click()
  await expect.element(dialog).not.toBeInTheDocument()
  // The rejected attempts never reached the push, so 'saved' stands here once.
  expect(order).toEqual(['saved', 'signed out'])
  expect(logout).toHaveBeenCalledExactlyOnceWith({ forgetRememberedLogin: false })
  await account.hover()
  await expect.element(page.getByRole('menuitem', { name: 'Sign in' })).toBeVisible()
})

test('a password that is not kept can only be forgotten', async () => {
  // The kept logins can't be read, which must not keep the dialog from opening.
  await renderSignedIn({ getRememberedLogin: () => Promise.reject(new Error('Locked')) })
  await askToSignOut()
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('could not be read')
  await dialog.getByRole('radio', { name: 'Forget my password here' }).click()
  // An arrow key normally moves the choice within a radio group. That it stays put shows that
  // remembering can't be chosen.
  await userEvent.keyboard('{ArrowUp}')
  await expect.element(dialog.getByRole('radio', { name: 'Forget my password here' })).toBeChecked()
})

test('the keyboard opens the profile, and an empty balance the shop', async () => {
  const requested = vi.fn()
  // With once the listener removes itself after the first event, so nothing is left to clean up.
  window.addEventListener(creditRechargeRequestedEvent, requested, { once: true })
  await renderSignedIn({ getBillingBalance: async () => 0 })
  // The name joins label and hint, so it also proves that the balance of 0 counts as empty.
  await page.getByRole('button', { name: 'Credits: 0. Your credits are used up.' }).click()
  expect(requested).toHaveBeenCalledOnce()
  ;(account.element() as HTMLElement).focus()
  // The focus was set without the pointer, so Enter alone has to open the profile.
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('heading', { name: 'Profile of Lan' })).toBeVisible()
})

test('a chosen language holds for the whole interface', async () => {
  // No account is passed in, so the language can be changed without signing in.
  await renderApp({ projects: ['Rain'] })
  await page.getByRole('combobox', { name: 'Language' }).click()
  await page.getByRole('option', { name: '日本語' }).click()
  await expect.element(page.getByRole('heading', { name: 'プロジェクト' })).toBeVisible()
  expect(document.documentElement.lang).toBe('ja-JP')
})

test('a balance is short in the rail, and low below ten', () => {
  // Ten itself is still fine, and a debt counts as empty. An unknown balance gives no warning.
  expect([null, 10, 9.5, 0, -3].map(creditLevel)).toEqual(['fine', 'fine', 'low', 'empty', 'empty'])
  // 10,000 is the first number to be shortened. Two significant digits turn 123,456 into 120K.
  expect([9999, 10_000, 123_456, null].map((balance) => formatCredits(balance, 'en').short)).toEqual(['9,999', '10K', '120K', '—'])
  // The exact text stays whole. Chinese counts in units of ten thousand, so 12.3456 of them round
  // to 12.
  expect(formatCredits(123_456, 'zh')).toEqual({ exact: '123,456', short: '12万' })
})

test('an account without a picture has a letter, be it an emoji', () => {
  // This emoji takes two UTF-16 units, so taking the first unit alone would leave a broken
  // character.
  expect(avatarLetter({ displayName: '🦊 fox', username: 'x', email: null })).toBe('🦊')
  // The empty name and the missing username are passed over for the e-mail, whose first letter is
  // raised to a capital.
  expect(avatarLetter({ displayName: '', username: null, email: 'lan@example.com' })).toBe('L')
})

/**
 * The ground state that each row below overrides in part. Its progress lies beyond 100 so that the
 * limit is tested along the way.
 */
const offer = { installationSupported: true, currentVersion: '1.0', availableVersion: '1.1', progressPercent: 142.6, errorCode: null }
const updates = [
  { name: 'a download wins over its last failure', state: { status: 'downloading', errorCode: 'UPDATE_UNKNOWN' }, notice: 'downloading' },
  { name: 'a cancelled download is no failure', state: { status: 'download-cancelled', errorCode: 'X' }, notice: 'available' },
  { name: 'looking again comes before being ready', state: { status: 'downloaded' }, checking: true, notice: 'preparing' },
  { name: 'a failure asks for attention', state: { status: 'error', errorCode: 'X' }, notice: 'failed' },
  { name: 'the running version is no offer', state: { status: 'up-to-date', availableVersion: '1.0' }, notice: undefined },
  { name: 'nor is one that can not be installed', state: { installationSupported: false }, notice: undefined },
]
for (const { name, state, checking = false, notice } of updates) {
  test(`an update is told by what matters most: ${name}`, () => {
    // The cast lets rows with partial or made-up states past the type checker.
    const update = offeredUpdate({ state: { ...offer, ...state } as never, checking, actionError: null })
    expect(update?.notice).toBe(notice)
    // Where an update is offered, 142.6 has to come out as 100.
    if (update) expect(update.percent).toBe(100)
  })
}
