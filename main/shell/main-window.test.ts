import { expect, test, vi } from 'vitest'
import { PAGE_SCRIPT_FAILED } from '../platform/bridge'
import { BrowserError } from '../platform/browser/browser-error'
import type { AppWindow } from '../platform/windows/app-window'
import { MainWindow } from './main-window'

const INTERFACE = 'http://interface/'

/** The main window over windows that only remember what they show. */
function prepare() {
  const opened: { shows: string; close: () => void }[] = []
  const log: string[] = []
  const loads: string[] = []
  const behaviour = { canOpen: true, loads: Promise.resolve() as Promise<void>, whenClosed: () => {} }
  const endWithoutWindow = vi.fn(async () => {})
  const warn = vi.fn()
  const hearers: ((message: object) => void)[] = []
  const note = (event: string) => void log.push(event)

  async function open() {
    if (!behaviour.canOpen) throw new Error('no browser')
    // The list of all windows hears of the end before the main window does.
    const closed: (() => void)[] = [() => behaviour.whenClosed()]
    const state = {
      shows: '',
      destroyed: false,
      close() {
        state.destroyed = true
        for (const listener of closed) listener()
      },
    }
    opened.push(state)
    const load = (content: string) => async () => {
      loads.push(content)
      await behaviour.loads
      state.shows = content
    }
    return {
      get destroyed() {
        return state.destroyed
      },
      page: { on: () => () => {}, send: async () => ({}) },
      on: (event: string, listener: () => void) => ({ closed, 'console-message': hearers })[event]?.push(listener),
      loadUrl: (url: string) => load(url)(),
      loadHtml: (html: string) => load(/<pre.*?>(.*?)\n/s.exec(html)![1]!)(),
      fill: load('start-up page'),
      show: async () => note('brought forward'),
      clearHistory: async () => {},
      evaluate: async () => {},
    } as unknown as AppWindow
  }

  const window = new MainWindow({
    info: { locale: 'en' },
    windows: { open },
    bridge: { openWindow: (openWith) => openWith('') },
    interfaceUrl: INTERFACE,
    logs: { startup: { info: note, warn: note, error: note, logPath: '/log' }, runtime: { warn } },
    loadMode: 'packaged-file',
    beforeClose: async () => {},
    endWithoutWindow,
  })
  const shown = () => opened.map(({ shows }) => shows)
  return { window, opened, log, loads, shown, behaviour, endWithoutWindow, warn, hearers }
}

test('a new window shows what the program has to show by then', async () => {
  const { window, opened, shown, log } = prepare()
  await window.open()
  expect(shown()).toEqual(['start-up page'])
  await window.showInterface('ready')
  expect(shown()).toEqual([INTERFACE])
  await window.bringForward()
  expect([shown(), log.at(-1)]).toEqual([[INTERFACE], 'brought forward'])

  opened[0]!.close()
  expect(window.current).toBeUndefined()
  await window.bringForward()
  expect(shown()).toEqual([INTERFACE, INTERFACE])

  await window.showFailure(new Error('1 < 2 & "3"'))
  opened[1]!.close()
  await window.bringForward()
  const reason = '1 &lt; 2 &amp; &quot;3&quot;'
  expect(shown()).toEqual([INTERFACE, reason, reason])
})

test('a window that has just closed is not asked to save once more, which would hold up the end', async () => {
  const { window, opened, behaviour } = prepare()
  await window.open()
  const heard = vi.fn(() => expect(window.current).toBeUndefined())
  behaviour.whenClosed = heard
  opened[0]!.close()
  expect(heard).toHaveReturned()
})

test('a window that opens when the data is ready shows the interface at once, also to a second start', async () => {
  const { window, loads } = prepare()
  await Promise.all([window.open(), window.bringForward(), window.showInterface('ready')])
  expect(loads).toEqual([INTERFACE])
})

test('a window that opens after start-up has failed keeps telling why, whatever becomes ready later', async () => {
  const { window, loads } = prepare()
  await Promise.all([window.open(), window.showFailure(new Error('no data')), window.showInterface('ready')])
  expect(loads).toEqual(['no data'])
})

test('a window that was lost is replaced, but not for ever', async () => {
  const { window, opened, endWithoutWindow } = prepare()
  await window.open()
  for (let loss = 1; loss <= 3; loss++) {
    window.recover()
    await window.open()
  }
  expect(opened).toHaveLength(4)
  expect(endWithoutWindow).not.toHaveBeenCalled()
  window.recover()
  expect(endWithoutWindow).toHaveBeenCalledOnce()
  expect(opened).toHaveLength(4)
})

test('without a window the failure is told in another way', async () => {
  const { window, behaviour, endWithoutWindow, log } = prepare()
  behaviour.canOpen = false
  const failure = new Error('no data')
  await window.showFailure(failure)
  expect(endWithoutWindow).toHaveBeenCalledWith(failure)
  expect(log).toEqual(['startup-failed', 'startup-failure-page-failed'])
})

test('a browser that opens no window is told at once, without another try', async () => {
  const { window, opened, endWithoutWindow } = prepare()
  const failure = new BrowserError('start', 'The browser opened no window in 30 seconds.')
  await window.showFailure(failure)
  expect(endWithoutWindow).toHaveBeenCalledWith(failure)
  expect(opened).toEqual([])
})

test("what the page's console tells stays a warning of the log, and a failed bridge script reaches the start-up log", async () => {
  const { window, log, warn, hearers } = prepare()
  await window.open()
  hearers[0]!({ level: 3, message: `${PAGE_SCRIPT_FAILED} TypeError` })
  hearers[0]!({ level: 3, message: 'Failed to load resource', sourceId: 'tovan://blob/a?preview=thumbnail&cacheOnly=1' })
  expect(warn.mock.calls).toEqual([['renderer-console', { consoleLevel: 3, message: expect.any(String) }]])
  expect(log).toContain('bridge-script-failed')
})
