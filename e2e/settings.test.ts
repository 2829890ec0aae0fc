import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { startKieStandIn } from '../stand-ins/media/kie'
import { startTextModelStandIn } from '../stand-ins/text-model'
import { NO_KEYCHAIN, startKeychain } from './keychain'
import { startStudio } from './studio'

const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true }).click()
const field = (page: Page, name: string) => page.getByLabel(name, { exact: true })

async function openSettings(page: Page, tab: string) {
  await press(page, 'Settings')
  await page.getByRole('tab', { name: tab }).click()
}

test('a key is entered, tested and used, goes to no other service, and is still there after a restart', async () => {
  const [model, stranger, kie] = [await startTextModelStandIn(), await startTextModelStandIn(), await startKieStandIn()]
  for (const service of [model, stranger, kie]) onTestFinished(() => service.close())
  const { apiKey, baseUrl } = model.configFor('openai')
  const environment = await startKeychain()
  const studio = await startStudio({ environment })
  const { page, userDataFolder } = studio
  await openSettings(page, 'Own keys')

  await press(page, /^OpenAI/)
  await field(page, 'Service address').fill(baseUrl)
  await field(page, 'API key').fill('a-wrong-key')
  await press(page, 'Save and test')
  await page.getByRole('alert').getByText('The provider refused the key.').waitFor()

  await field(page, 'API key').fill(apiKey)
  await press(page, 'Save and test')
  await page.getByText('The test passed.').waitFor()
  expect(await field(page, 'API key').inputValue()).toBe('')
  await page.getByRole('button', { name: 'Text Gemini' }).waitFor()
  await press(page, 'Save and use')
  await page.getByRole('button', { name: 'Text OpenAI' }).waitFor()

  await field(page, 'Service address').fill(stranger.configFor('openai').baseUrl)
  await press(page, 'Save and test')
  await page.getByRole('alert').getByText('Enter the OpenAI API key.').waitFor()
  expect(stranger.requests).toEqual([])

  await press(page, /^Images/)
  await press(page, 'Use Kie')
  await field(page, 'Service address').fill(kie.origin)
  await field(page, 'API key').fill(kie.env.KIE_API_KEY)
  await press(page, 'Save and test')
  await page.getByText('Balance at the provider').waitFor()

  await studio.quit()
  const written = [join(userDataFolder, 'byok-providers.json'), ...filesIn(join(userDataFolder, 'logs'))].map((file) =>
    readFileSync(file, 'utf8'),
  )
  expect(written.filter((text) => text.includes(apiKey) || text.includes(kie.env.KIE_API_KEY))).toEqual([])

  const { page: again } = await startStudio({ userDataFolder, environment })
  await openSettings(again, 'Own keys')
  await press(again, 'Test')
  await again.getByText('The test passed.').waitFor()
  await press(again, 'Remove key')
  await again.getByRole('alertdialog').getByRole('button', { name: 'Remove key' }).click()
  await again.getByRole('button', { name: 'Text Gemini' }).waitFor()
})

test.runIf(process.platform === 'linux')('without a keychain the screen says so, and a key of the environment serves', async () => {
  const model = await startTextModelStandIn()
  onTestFinished(() => model.close())
  const { page } = await startStudio({ environment: { ...NO_KEYCHAIN, ...model.env } })
  await openSettings(page, 'Own keys')
  await page.getByText(/keychain is missing or locked.*GEMINI_API_KEY/).waitFor()
  await press(page, 'Test')
  await page.getByText('The test passed.').waitFor()
})

test('a proxy is saved in its usual form, and one with a login is refused', async () => {
  const { page } = await startStudio()
  await openSettings(page, 'Network')
  await field(page, 'Connection').click()
  await page.getByRole('option', { name: 'Through this proxy server' }).click()
  await field(page, 'Proxy server').fill('me:secret@proxy.example:8080')
  await press(page, 'Save proxy')
  await page.getByRole('alert').getByText('A login is taken only from the environment variable').waitFor()
  await field(page, 'Proxy server').fill('proxy.example:8080')
  await press(page, 'Save proxy')
  await page.getByText('The proxy is saved and in use.').waitFor()
  expect(await field(page, 'Proxy server').inputValue()).toBe('http://proxy.example:8080')
})

function filesIn(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true }).flatMap((entry) =>
    entry.isFile() ? join(entry.parentPath, entry.name) : [],
  )
}
