/*
 * Starts the program three times on one profile folder, which is all that links the runs. Each run
 * reports where its window opened, moves it and closes, so the next must open at the place left
 * behind.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { InterfaceServer } from '../page-server/interface-server'
import { AppWindows } from './app-windows'
import { openTestDisplay } from './test-display'

const LOOK = { width: 800, height: 600, title: 'Start', backgroundColor: '#0f1014' }
/**
 * Milliseconds for one move to show. Two runs move their window, so both waits together, 120
 * seconds, stay below the test's 180.
 */
const PATIENCE = 60_000

// On a screen of its own: a window that others cover doesn't tell its page where it is.
test('the window of the next start opens where the user has moved the last one, and as large', { timeout: 180_000 }, async () => {
  // Comes before any browser starts, because it sets the `DISPLAY` that tells where windows
  // appear.
  onTestFinished(await openTestDisplay())
  const own = new InterfaceServer(async () => ({ status: 404, headers: {} }))
  await own.start()
  onTestFinished(() => own.close())
  const folder = mkdtempSync(join(tmpdir(), 'window-place-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 }))

  async function startAndMove(...[left, top, width, height]: number[]) {
    const windows = new AppWindows({ profileFolder: join(folder, 'profile'), own })
    onTestFinished(() => windows.close())
    const window = await windows.open(LOOK)
    const readPlace = () => window.evaluate<number[]>('[screenX, screenY, outerWidth, outerHeight]')
    // Read before the move: the result is what the previous run left, not what this one sets.
    const place = await readPlace()
    // Without arguments a run only looks. A `left` of 0 would skip the move as well.
    if (left) {
      const { windowId } = await window.page.send<{ windowId: number }>('Browser.getWindowForTarget')
      await window.page.send('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } })
      // The window may move after the command has returned, so closing waits until the page itself
      // sees the new bounds.
      await vi.waitFor(async () => expect(await readPlace()).toEqual([left, top, width, height]), PATIENCE)
    }
    await windows.close()
    return place
  }
  // Only the size is compared, since `LOOK` names no position for a first start.
  expect((await startAndMove(120, 90, 900, 700)).slice(2)).toEqual([LOOK.width, LOOK.height])
  expect(await startAndMove(310, 40, 1100, 650)).toEqual([120, 90, 900, 700])
  expect(await startAndMove()).toEqual([310, 40, 1100, 650])
})
