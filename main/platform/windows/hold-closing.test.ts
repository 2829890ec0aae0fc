/*
 * Takes one shared window through `holdClosing` in a fixed order: reloads that wait for the work,
 * attempts that the page refuses, and a close that ends the window. The close comes last because
 * no page is left to evaluate in after it.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { openTestWindow } from '../bridge/test-window'
import { holdClosing } from './hold-closing'

let studio: Awaited<ReturnType<typeof openTestWindow>>
beforeAll(async () => {
  studio = await openTestWindow('')
})
afterAll(() => studio?.close())

test('a window that the user closes or loads anew stays while its page objects, and until its work is finished', async () => {
  const { window } = studio
  let finish = () => {}
  const work = vi.fn(() => new Promise<void>((resolve) => (finish = resolve)))
  await holdClosing(window, work)
  const reloads = [() => window.evaluate('void location.reload()'), () => void window.page.send('Page.reload').catch(() => {})]
  for (const reload of reloads) {
    // The flag lives in the present document, so it turns undefined only once a reload has
    // replaced that document.
    await window.evaluate('void (stays = true)')
    await reload()
    await vi.waitFor(() => expect(work).toHaveBeenCalledOnce())
    expect(await window.evaluate('typeof stays')).toBe('boolean')
    finish()
    await vi.waitFor(async () => expect(await window.evaluate('typeof stays')).toBe('undefined'))
    // Resets the count but keeps the implementation, so later checks start from zero calls.
    work.mockClear()
  }
  const closeAsUser = () => void window.page.send('Page.close').catch(() => {})

  await window.evaluate(`void (onbeforeunload = () => { window.asked = (window.asked ?? 0) + 1; return 'open changes' })`)
  // The document survives each refusal, so `asked` adds up: 2, 4, then 6.
  for (const [count, leave] of [closeAsUser, ...reloads].entries()) {
    await leave()
    // By the browser, and then whether the page itself objects.
    await vi.waitFor(async () => expect(await window.evaluate('asked')).toBe(2 * count + 2))
  }
  expect(work).not.toHaveBeenCalled()

  await window.evaluate('void (onbeforeunload = null)')
  closeAsUser()
  await vi.waitFor(() => expect(work).toHaveBeenCalledOnce())
  // The first attempt's work is still pending, so `leaving` keeps this one from starting it again.
  closeAsUser()
  expect(await window.evaluate('document.title')).toBe('Test')
  finish()
  await vi.waitFor(() => expect(window.destroyed).toBe(true))
  expect(work).toHaveBeenCalledOnce()
})
