import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AccountUser, AuthState } from '#bridge/auth'
import type { BillingPackage, CreditOrder, CreditTransaction } from '#bridge/billing'
import type { AccountService } from '../library/account/account-service'
import { requestCreditRecharge } from '../library/account/credit-recharge-request'
import { renderApp } from '../library/test-shell'
import { CreditRechargeHost, SignInDialog } from './index'
import { AccountProfile } from './profile/account-profile'

const LAN: AuthState = { status: 'authenticated', source: 'account_session', user: { id: 'lan', username: 'lan' } as AccountUser }
const STARTER = {
  id: 'a',
  name: 'Small',
  credits: 200,
  priceCents: 2000,
  currency: 'CNY',
  stripePriceCents: null,
  stripeCurrency: 'USD',
  description: '',
  benefitCodes: [],
} satisfies BillingPackage

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('dialog').getByLabelText(name, { exact: true })
const refusal = (code: string) => new Error(`Error invoking remote method 'auth.x': AuthRequestError: [${code}] No.`)

async function show(state: AuthState, auth: Partial<AccountService>) {
  const cancelRequiredLogin = vi.fn(async () => {})
  await renderApp({
    parts: { SignInDialog, CreditRechargeHost, Profile: AccountProfile, Settings: ({ providersFor }) => <h1>Keys for {providersFor}</h1> },
    auth: {
      isCloudConfigured: async () => true,
      getState: async () => state,
      validate: async () => LAN,
      onStateChanged: () => () => {},
      onRequired: () => () => {},
      getRememberedLogin: async () => ({ accounts: [], secureStorageAvailable: true }),
      getBillingBalance: async () => 500,
      cancelRequiredLogin,
      ...auth,
    },
  })
  await expect.element(button('Account')).toBeVisible()
  return { cancelRequiredLogin }
}

test('without a cloud the dialog says so and leads to the own keys', async () => {
  await show({ status: 'anonymous' }, { isCloudConfigured: async () => false })
  await button('Account').click()
  await expect.element(page.getByRole('dialog', { name: 'No cloud service is set up' })).toBeVisible()
  await button('Use my own keys').click()
  await expect.element(page.getByRole('heading', { name: 'Keys for text' })).toBeVisible()
})

test('a remembered account signs in without its password, and what waited for that goes on', async () => {
  const loginWithRememberedAccount = vi.fn(async () => LAN)
  const { cancelRequiredLogin } = await show(
    { status: 'anonymous' },
    {
      getRememberedLogin: async () => ({
        accounts: ['mei', 'lan'].map((name) => ({ accountId: `id-${name}`, identifier: name })),
        secureStorageAvailable: true,
      }),
      loginWithRememberedAccount,
    },
  )
  requestCreditRecharge()
  await expect.element(field('Account')).toHaveValue('mei')
  await field('Account').click()
  await page.getByRole('option', { name: 'lan' }).click()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('dialog', { name: 'Credit packages' })).toBeVisible()
  expect([loginWithRememberedAccount.mock.calls, cancelRequiredLogin.mock.calls]).toEqual([[['id-lan']], []])
})

test('a refused registration says why at its field, and a dismissal keeps all but the secrets', async () => {
  let sendCode = () => {}
  const codeIsSent = new Promise<void>((resolve) => (sendCode = resolve))
  const { cancelRequiredLogin } = await show(
    { status: 'anonymous' },
    {
      requestEmailRegistrationCode: () => codeIsSent.then(() => ({ challengeId: 'c', expiresInSeconds: 300, retryAfterSeconds: 60 })),
      registerWithEmail: () => Promise.reject(refusal('USERNAME_ALREADY_IN_USE')),
    },
  )
  await button('Account').click()
  await page.getByRole('tab', { name: 'Register' }).click()
  await field('Username').fill('lan')
  await field('Email').fill('Lan@example.com')
  await button('Send code').click()
  // The answer comes in the middle of the password, which goes on where it is.
  await field('Password').click()
  await userEvent.keyboard('a long')
  sendCode()
  await expect.element(field('Code')).toHaveAccessibleDescription('Sent to lan@example.com. Valid for 5 min.')
  await userEvent.keyboard(' password')
  await expect.element(field('Password')).toHaveValue('a long password')
  await field('Code').fill('123 456')
  await button('Create account').click()
  await expect.element(field('Username')).toHaveAttribute('aria-invalid', 'true')

  await userEvent.keyboard('{Escape}')
  await button('Account').click()
  await expect.element(button(/^Again in/)).toBeDisabled()
  await expect.element(field('Username')).toHaveValue('lan')
  await expect.element(field('Password')).toHaveValue('')
  expect(cancelRequiredLogin).toHaveBeenCalledOnce()
})

test('one choice makes one order, and its payment reaches the balance while the dialog is closed', async () => {
  const order = { ...STARTER, packageId: 'a', amountCents: 2000, provider: 'wechatpay', status: 'pending', expiresAt: null }
  const createBillingCheckout = vi.fn(async () => ({
    order: { ...order } as object as CreditOrder,
    checkoutUrl: 'pay:a',
    balanceCredits: 500,
  }))
  const getBillingOrder = vi.fn(async () => ({ ...order }) as object as CreditOrder)
  await show(LAN, {
    getBillingProducts: async () => ({
      packages: [STARTER],
      creditsPerCny: 10,
      paymentProviders: ['wechatpay'],
      wechatCustomRecharge: null,
    }),
    getBillingBalance: async () => (order.status === 'paid' ? 700 : 500),
    createBillingCheckout,
    getBillingOrder,
  })
  requestCreditRecharge()
  await page.getByRole('radio', { name: 'WeChat Pay' }).click()
  const buy = button(/^Small · Buy/)
  await expect.element(buy).toBeEnabled()
  for (let click = 0; click < 2; click++) (buy.element() as HTMLElement).click()
  await button('Back to the packages').click()

  getBillingOrder.mockRejectedValueOnce(new Error('fetch failed'))
  await buy.click()
  await expect.element(page.getByRole('dialog').getByRole('alert')).toBeVisible()
  await buy.click()
  await expect.element(page.getByAltText('QR code for WeChat Pay')).toBeVisible()
  await button('Close').click()

  order.status = 'paid'
  await expect.element(page.getByText('700')).toBeVisible()
  requestCreditRecharge()
  await expect.element(page.getByText('+200 credits')).toBeVisible()
  // This page has no account of the generation to refresh.
  await expect.element(button('Refresh balance')).toBeVisible()
  expect(createBillingCheckout).toHaveBeenCalledOnce()
})

test('the history shows each charge once, and a retry asks for the page that failed', async () => {
  const entry = (number: number) =>
    ({
      id: `${number}`,
      kind: 'consume',
      reason: `Charge ${number}`,
      amountCredits: -1,
      balanceAfter: 0,
      createdAt: '',
    }) as CreditTransaction
  const history = Array.from({ length: 45 }, (_, number) => entry(number))
  const getBillingTransactions = vi.fn(async (limit = 0, offset = 0) => ({
    transactions: history.slice(offset, offset + limit),
    total: history.length,
  }))
  await show(LAN, { getBillingTransactions })
  await button('Account').click()
  await expect.element(page.getByText('Entries: 45')).toBeVisible()
  history.unshift(entry(99))
  await button('Show more').click()
  await expect.element(page.getByText('Charge 38')).toBeInTheDocument()
  getBillingTransactions.mockRejectedValueOnce(new Error('fetch failed'))
  await button('Show more').click()
  await page.getByRole('table').getByRole('button', { name: 'Retry' }).click()
  await expect.element(page.getByText('Charge 44')).toBeInTheDocument()
  expect(page.getByText(/^Charge/).elements()).toHaveLength(45)
  expect(getBillingTransactions.mock.calls.map(([, offset]) => offset)).toEqual([0, 20, 40, 40])
})
