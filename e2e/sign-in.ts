import type { Page } from 'playwright'
import type { CloudStandIn } from '../stand-ins/cloud'

/** Makes an account at the stand-in and signs it in through the dialog. */
export async function signIn(page: Page, cloud: CloudStandIn, username = 'lan') {
  const account = cloud.accounts.create({ username, password: 'a long password' })
  await page.getByRole('button', { name: 'Account', exact: true }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Account', { exact: true }).fill(username)
  await dialog.getByLabel('Password', { exact: true }).fill(account.password)
  await dialog.getByRole('button', { name: 'Sign in', exact: true }).click()
  await dialog.waitFor({ state: 'hidden' })
  return account
}
