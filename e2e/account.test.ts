import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { startCloudStandIn } from '../stand-ins/cloud'
import { startKeychain } from './keychain'
import { startStudio } from './studio'

const PASSWORD = 'harbour at night'

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true })
const field = (page: Page, name: string) => page.getByRole('dialog').getByLabel(name, { exact: true })

test('a newcomer registers, buys credits, stays signed in over a restart, and comes back with the remembered password', async () => {
  const cloud = await startCloudStandIn()
  onTestFinished(() => cloud.close())
  const environment = { ...cloud.env, ...(await startKeychain()) }
  const studio = await startStudio({ environment })
  const { userDataFolder } = studio
  let { page } = studio

  await button(page, 'Account').click()
  await page.getByRole('tab', { name: 'Register' }).click()
  await field(page, 'Username').fill('lan')
  await field(page, 'Email').fill('lan@example.com')
  await button(page, 'Send code').click()
  await field(page, 'Password').fill(PASSWORD)
  await button(page, 'Create account').click()
  await button(page, 'Credits: 1,000').click()

  await button(page, 'Buy credits').click()
  await page.getByRole('radio', { name: 'WeChat Pay' }).click()
  await button(page, /^Starter · Buy/).dblclick()
  await page.getByAltText('QR code for WeChat Pay').waitFor()
  expect(cloud.orders.all).toHaveLength(1)
  cloud.orders.pay('order-1')
  await button(page, 'Done').click()
  await page.getByRole('cell', { name: 'Package bought: Starter' }).waitFor()
  await button(page, 'Credits: 1,200').waitFor()

  cloud.faults.at('users/me', { kind: 'fail', status: 409 })
  await button(page, 'Rename').click()
  await page.getByRole('textbox').fill('Lan Yue')
  await button(page, 'Save').click()
  await page.getByRole('alert').waitFor()
  // What was typed is still there.
  await button(page, 'Save').click()
  await page.getByText('Lan Yue', { exact: true }).waitFor()

  await button(page, 'Sign out').click()
  await page.getByRole('alertdialog').or(page.getByRole('dialog')).getByRole('button', { name: 'Sign out' }).click()
  await button(page, 'Account').click()
  await page.getByPlaceholder('••••••••').press('Enter')
  await button(page, 'Credits: 1,200').waitFor()

  await studio.quit()
  cloud.faults.at('auth/me', { kind: 'cut', when: 'before' })
  page = (await startStudio({ userDataFolder, environment })).page
  await button(page, 'Credits: 1,200').click()

  await page.getByRole('cell', { name: 'Package bought: Starter' }).waitFor()
  cloud.accounts.revokeTokens()
  // Coming back to the window asks whether the session still holds.
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  await button(page, /^Credits/).waitFor({ state: 'detached' })
  // A generation asks for the sign-in, and goes on after it.
  const picture = page.evaluate(() => window.tovan!.capabilities.generateImage({ prompt: 'A quay', generationMode: 'cloud' }))
  await page.getByPlaceholder('••••••••').press('Enter')
  await button(page, /^Credits/).waitFor()
  expect(await picture).toMatchObject({ kind: 'image' })
  expect(cloud.ledger.charges).toHaveLength(1)

  await button(page, 'Settings').click()
  await page.getByRole('tab', { name: 'Own keys' }).click()
  await page.getByText(/^New generations use the cloud/).waitFor()
  await page.getByRole('tab', { name: 'Updates' }).click()
  await button(page, 'Send logs').click()
  await page.getByText('HELP-1').waitFor()
  expect(cloud.reports).toMatchObject([{ status: 'complete' }])

  const logs = readdirSync(userDataFolder, { recursive: true, encoding: 'utf8' }).filter((path) => /^logs\b.*\.\w+$/.test(path))
  expect(logs).not.toEqual([])
  for (const file of [...logs, 'auth-session.json', 'remembered-login.json']) {
    expect(readFileSync(join(userDataFolder, file), 'utf8')).not.toMatch(new RegExp(`${PASSWORD}|token-\\w{8}-`))
  }
})
