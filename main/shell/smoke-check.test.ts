import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { openTestWindow } from '../platform/bridge/test-window'
import { completePackagedStartupSmoke } from './smoke-check'

test('an interface that stays empty is not reported as ready', async () => {
  const { window, folder, close } = await openTestWindow('window.tovan = {}', '<!doctype html><div id="root"></div>')
  const quit = vi.fn()
  const readyFile = join(folder, 'ready.json')
  const start = { info: { version: '1.0.0' }, life: { quit }, startupLog: { info: () => {} }, readyFile }
  await expect(completePackagedStartupSmoke(start, window, 'ready')).rejects.toThrow('did not become ready')
  expect([existsSync(readyFile), quit.mock.calls]).toEqual([false, []])
  await close()
})
