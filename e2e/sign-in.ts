import type { Page } from 'playwright'
import type { CloudStandIn } from '../stand-ins/cloud'

/** Signs in through the dialog, and makes the account at the stand-in when it has none of that name. */
export async function signIn(page: Page, cloud: CloudStandIn, username = 'lan') {
  await page.getByRole('button', { name: 'Account', exact: true }).click()
  return answerSignIn(page, cloud, username)
}

/** As `signIn`, where the program has opened the dialog by itself. */
export async function answerSignIn(page: Page, cloud: CloudStandIn, username = 'lan') {
  const account = cloud.accounts.find('username', username) ?? cloud.accounts.create({ username, password: 'a long password' })
  const dialog = page.getByRole('dialog').filter({ has: page.getByLabel('Password', { exact: true }) })
  await dialog.getByLabel('Account', { exact: true }).fill(username)
  await dialog.getByLabel('Password', { exact: true }).fill(account.password)
  await dialog.getByRole('button', { name: 'Sign in', exact: true }).click()
  await dialog.waitFor({ state: 'hidden' })
  return account
}
