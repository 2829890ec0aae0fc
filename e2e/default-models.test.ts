/*
 * Walks through the panel for default models, first without a key and then with one, and checks
 * that picking a video model stores both the provider and the model.
 */
import { expect, test } from 'vitest'
import { startKeychain } from './keychain'
import { startStudio } from './studio'

test("the rail's panel offers a new key's models, and routes videos to the model that is picked", async () => {
  const { page } = await startStudio({ environment: await startKeychain() })
  const railButton = page.getByRole('button', { name: 'Default models' })
  const panel = page.getByRole('dialog', { name: 'Default models' })
  await railButton.hover()
  await panel.getByRole('button', { name: 'Add keys' }).waitFor()
  // Moving away closes the panel, so the next hover opens it anew, after the key is set.
  await page.mouse.move(800, 20)
  await panel.waitFor({ state: 'hidden' })

  await page.evaluate(() => window.tovan?.byok.setProvider({ provider: 'volcengine', apiKey: 'test-key' }))
  await railButton.hover()
  await panel.getByRole('group', { name: 'Videos' }).getByRole('combobox').click()
  await page.getByRole('option', { name: 'Seedance 2.5' }).click()
  // The choice is saved after the click, hence the polling.
  await expect.poll(() => page.evaluate(async () => (await window.tovan?.byok.getRouting())?.video)).toBe('volcengine')
  expect(await page.evaluate(async () => (await window.tovan?.byok.getProvider('volcengine'))?.videoModel)).toBe(
    'doubao-seedance-2-5-260628',
  )
})
