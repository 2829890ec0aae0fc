import { expect, test } from 'vitest'
import { startStudio } from './studio'

test('the studio opens its window, answers the interface and ends when asked to', async () => {
  const studio = await startStudio()
  await studio.page.getByRole('heading', { name: 'TovanStudio' }).waitFor()
  expect(await studio.page.evaluate(() => typeof window.tovan)).toBe('object')
  expect(await studio.quit()).toBe(0)
})
