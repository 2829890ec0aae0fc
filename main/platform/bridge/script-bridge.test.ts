/*
 * Joins `ScriptBridge` to the page's own `Connection` and API over real WebSockets on a local
 * server. `openBridge` starts both ends of the server side, its `openWindow` reads the socket
 * address and key back out of the generated page script, and `load` plays one load of the page in
 * that window. Tests hold answers back with `openDialog`, cut the socket with `drop` and change
 * `page.url` to let the window show something else. Every bridge is entered in `running`, from
 * which it is closed after its test.
 */
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import type { DesktopUpdateState } from '#bridge/updates'
import { Connection, type PageSocket } from '#bridge/page/connection'
import { createTovanApi } from '#bridge/page/tovan-api'
import type { PageScriptSettings } from '#bridge/page-script'
import type { AcceptUpgrade } from '../page-server/page-server'
import type { AppWindow } from '../windows/app-window'
import { sendCanvas } from '../../workspace-folder/requests/send-canvas'
import { answer } from './request-handler'
import { ScriptBridge } from './script-bridge'

const PAGE_ADDRESS = 'http://tovan.localhost/'

const running: { bridge: ScriptBridge; server: Server }[] = []
afterEach(async () => {
  // `splice(0)` empties the list as it hands it over, so no bridge is closed twice. The sockets
  // have to end first, because `server.close` calls back only when no connection is left.
  for (const { bridge, server } of running.splice(0)) {
    bridge.dispose()
    await new Promise((resolve) => server.close(resolve))
  }
})

/** The bridge on a real server, without a browser: the page's half runs here too, over real sockets. */
async function openBridge() {
  // Set when `bridge.start()` registers its listener below. The server's own listener is attached
  // before that, hence the optional call.
  let accept: AcceptUpgrade | undefined
  const server = createServer().listen(0, '127.0.0.1')
  server.on('upgrade', (request, socket, head) => accept?.(request, socket as never, head))
  // Port 0 lets the system choose a free port, and `address()` knows it only once the server
  // listens.
  await new Promise((resolve) => server.once('listening', resolve))
  const { port } = server.address() as AddressInfo
  const bridge = new ScriptBridge({
    server: {
      port,
      handleUpgrade: (_path, listener) => (accept = listener),
      socketUrl: (path) => `ws://127.0.0.1:${port}${path}`,
      close: async () => {},
    },
    pageAddress: PAGE_ADDRESS,
    pageScript: '',
  })
  bridge.start()
  running.push({ bridge, server })

  async function openWindow() {
    let settings: PageScriptSettings | undefined
    // Tests change this object to navigate or close the window, and the fake window below reads it
    // anew at each call. The query and hash are there because an address with them still has to
    // count as the interface.
    const page = { url: `${PAGE_ADDRESS}?view=home#top`, destroyed: false, close: () => {} }
    const window = await bridge.openWindow(async (pageScript) => {
      // The script ends with its settings as the argument of a call, `({...})`. The pattern takes
      // the JSON between those last parentheses.
      settings = JSON.parse(/\((\{.*\})\)$/.exec(pageScript)![1]!)
      return {
        url: () => page.url,
        get destroyed() {
          return page.destroyed
        },
        page: { send: async () => ({}) },
        on: (_event: string, listener: () => void) => {
          // Keeps the listener that the bridge adds for the closing of the window, so that
          // `page.close()` can set it off.
          page.close = listener
          return () => {}
        },
      } as unknown as AppWindow
    })
    return { window, page, load: () => loadPage(settings!) }
  }

  return { bridge, openWindow }
}

/**
 * Numbers the loads. The number goes behind the key in the subprotocol, as in `key.2`: a new
 * socket of the same load repeats it, while a reload brings a new one.
 */
let pages = 0
function loadPage({ socketUrl, key }: PageScriptSettings) {
  const page = ++pages
  const sockets: WebSocket[] = []
  const connection = new Connection(() => {
    const socket = new WebSocket(socketUrl, `${key}.${page}`)
    // An `error` event without a listener would be thrown and fail the run, for example when a
    // socket is refused.
    socket.on('error', () => {})
    sockets.push(socket)
    return socket as unknown as PageSocket
  })
  // The connection may have opened several sockets by now, and the last is the current one.
  // `terminate` cuts it without a closing handshake.
  return { tovan: createTovanApi(connection, new Map()), sockets, drop: () => sockets.at(-1)!.terminate() }
}

function urlInput(url: unknown): [string] {
  if (typeof url !== 'string') throw new TypeError('URL must be a text.')
  return [url]
}

function openDialog() {
  // The executor of a promise runs at once, so the placeholder has been replaced by the time
  // `resolve` is returned.
  let resolve = (_text: string) => {}
  const promise = new Promise<string>((settle) => (resolve = settle))
  return { promise, resolve }
}

const updateState = { status: 'idle', currentVersion: '1.0.0' } as DesktopUpdateState

test('carries plain data and bytes both ways and leaves absent arguments absent', async () => {
  const { bridge, openWindow } = await openBridge()
  const asked: unknown[][] = []
  bridge.handle('system', {
    updateCanvasClipboardImage: answer(
      (...args) => {
        asked.push(args)
        return [args[0] as { token: string; pngBytes: Uint8Array }]
      },
      ({ pngBytes }) => pngBytes[1] === 200,
    ),
    readCanvasClipboardToken: () => '镜头 🎬',
  })
  const { tovan } = (await openWindow()).load()
  // 200 is above 127, so bytes that were read as signed numbers or as text on the way would not
  // pass the handler's comparison.
  const input = { token: 't', pngBytes: new Uint8Array([1, 200]) }
  expect(await tovan.system.updateCanvasClipboardImage(input)).toBe(true)
  // `input` got exactly one argument, with no undefined ones behind it, and the bytes reach the
  // main process as a `Buffer`.
  expect(asked).toEqual([[{ token: 't', pngBytes: Buffer.from([1, 200]) }]])
  expect(await tovan.system.readCanvasClipboardToken()).toBe('镜头 🎬')
})

const failures = [
  { name: 'the name and message of an error', error: new TypeError('URL is empty.'), text: 'TypeError: URL is empty.' },
  { name: 'a thrown text', error: '[PROVIDER_CONFIG_MISSING] No key.', text: '[PROVIDER_CONFIG_MISSING] No key.' },
]
for (const { name, error, text } of failures) {
  test(`a failed request rejects with ${name} behind the name of the request`, async () => {
    const { bridge, openWindow } = await openBridge()
    bridge.handle('system', { openExternalUrl: answer(urlInput, () => Promise.reject(error)) })
    const { tovan } = (await openWindow()).load()
    // Given an `Error`, `toThrow` compares the whole message. A text would pass as soon as the
    // message contained it.
    await expect(tovan.system.openExternalUrl('x')).rejects.toThrow(
      new Error(`Error invoking remote method 'system.openExternalUrl': ${text}`),
    )
  })
}

test('refuses bad arguments, requests without a handler and data that cannot be copied', async () => {
  const { bridge, openWindow } = await openBridge()
  const run = vi.fn()
  bridge.handle('system', {
    openExternalUrl: answer(urlInput, run),
    // Answers with a function, which fails on the way to the page. The last two expectations below
    // fail on the way from it.
    readCanvasClipboardToken: () => (() => {}) as never,
  })
  const { tovan } = (await openWindow()).load()
  await expect(tovan.system.openExternalUrl(7 as never)).rejects.toThrow('URL must be a text.')
  expect(run).not.toHaveBeenCalled()
  await expect(tovan.system.openInAppBrowser('x')).rejects.toThrow("No handler registered for 'system.openInAppBrowser'")
  await expect(tovan.system.readCanvasClipboardToken()).rejects.toThrow('Functions cannot cross')
  await expect(tovan.system.openExternalUrl((() => {}) as never)).rejects.toThrow('Functions cannot cross')
  await expect(tovan.system.openExternalUrl(new File(['x'], 'image.png') as never)).rejects.toThrow('A Blob cannot cross')
})

test('a lost socket loses nothing, repeats nothing and keeps the order', async () => {
  const { bridge, openWindow } = await openBridge()
  const opened: string[] = []
  const dialog = openDialog()
  bridge.handle('system', {
    openExternalUrl: answer(urlInput, (url) => void opened.push(url)),
    readCanvasClipboardToken: () => dialog.promise,
  })
  const { window, load } = await openWindow()
  const { tovan, drop } = load()
  const heard: string[] = []
  tovan.updates.onStateChanged(({ currentVersion }) => heard.push(currentVersion))
  // The answer shows that the connection stands before it is cut.
  await tovan.system.openExternalUrl('first')

  const token = tovan.system.readCanvasClipboardToken()
  // Whether this request still gets through before the cut is open. Either way it has to run
  // exactly once.
  const lost = tovan.system.openExternalUrl('sent into the closing socket')
  drop()
  // Nothing is awaited between `drop` and the answer of the dialog, so no new socket can be there
  // yet: this request, the three events and the answer all have to wait for one.
  const sentMeanwhile = tovan.system.openExternalUrl('sent without a socket')
  for (const currentVersion of ['1', '2', '3']) bridge.send(window, 'updates.onStateChanged', { ...updateState, currentVersion })
  dialog.resolve('answered without a socket')

  expect(await token).toBe('answered without a socket')
  await Promise.all([lost, sentMeanwhile])
  expect(opened).toEqual(['first', 'sent into the closing socket', 'sent without a socket'])
  expect(heard).toEqual(['1', '2', '3'])
})

test('a large canvas arrives whole and in order, while other requests are answered, and over a lost socket', async () => {
  const { bridge, openWindow } = await openBridge()
  const say = (at: number) => `She lifts the red umbrella and counts to ${at}.`
  // Many texts occur more than once: window 8 has `say(8)` twice, and its `say(1)` also stands in
  // windows 1 and 15. All of them have to be back in their places at the end.
  const windows = Array.from({ length: 950 }, (_, at) => ({
    id: `node-${at}`,
    data: { prompts: [say(at), say(at % 7)], order: { prompt: say(at) } },
  }))
  const stored = { revision: 7, document: { mode: 'solo', windows, groups: [] } }
  const projects = { production: stored, note: { revision: 1, document: { windows: windows.slice(0, 2) } }, new: null }
  const canvas = { openCanvas: async (id: string) => projects[id as keyof typeof projects] }
  // The page's `getCanvasDocumentSnapshot` is answered by this handler of another namespace.
  bridge.handle('pageScript', { readCanvas: sendCanvas(canvas) })
  const { tovan, drop } = (await openWindow()).load()
  const { getCanvasDocumentSnapshot: read } = tovan.localStore
  const answered: string[] = []
  const large = [read('production'), read('production')].map((reading) => reading.finally(() => answered.push('large')))
  // Asked last but expected first: two large canvases under way must not hold up a small one.
  const small = read('note').finally(() => answered.push('small'))
  expect(await small).toEqual(projects.note)
  // The small answer is there and the large ones are not, so the cut falls in the middle of their
  // transfer.
  drop()
  expect(await Promise.all(large)).toEqual([stored, stored])
  expect(answered).toEqual(['small', 'large', 'large'])
  expect(await read('new')).toBeNull()
})

test('a reloaded page hears events and gets no answer that was meant for the former page', async () => {
  const { bridge, openWindow } = await openBridge()
  const dialogs = [openDialog(), openDialog()]
  const shown: string[] = []
  bridge.handle('system', {
    // `push` returns the new length, so the first request gets dialog 0 and the second gets dialog
    // 1.
    readCanvasClipboardToken: () => dialogs[shown.push('dialog') - 1]!.promise,
  })
  const { load } = await openWindow()
  void load().tovan.system.readCanvasClipboardToken()
  // The former page must have taken dialog 0 before the new one asks, or the two could swap
  // dialogs.
  await vi.waitFor(() => expect(shown).toHaveLength(1))

  const { tovan } = load()
  const heard = vi.fn()
  tovan.updates.onStateChanged(heard)
  const token = tovan.system.readCanvasClipboardToken()
  await vi.waitFor(() => expect(shown).toHaveLength(2))
  // Resolved first, so that an answer sent to the wrong page would arrive before the right one and
  // show up.
  dialogs[0]!.resolve('for the former page')
  dialogs[1]!.resolve('for this page')
  expect(await token).toBe('for this page')
  bridge.broadcast('updates.onStateChanged', updateState)
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith(updateState))
})

test('every subscription hears every event until it ends', async () => {
  const { bridge, openWindow } = await openBridge()
  bridge.handle('system', { readCanvasClipboardToken: () => null })
  const { tovan } = (await openWindow()).load()
  // Only a window whose page has connected hears events, and an answered request proves that it
  // has.
  await tovan.system.readCanvasClipboardToken()
  const listener = vi.fn()
  const stop = tovan.updates.onStateChanged(listener)
  // The same function again is a second subscription of its own, so one event makes two calls.
  tovan.updates.onStateChanged(listener)
  bridge.broadcast('updates.onStateChanged', updateState)
  await vi.waitFor(() => expect(listener).toHaveBeenCalledTimes(2))
  stop()
  // Ending a subscription twice must not end the other one with the same listener. The next event
  // therefore adds one call to the two before.
  stop()
  bridge.broadcast('updates.onStateChanged', updateState)
  // This answer is sent after the event and order is kept, so once it is here the event has been
  // heard and the count is final.
  await tovan.system.readCanvasClipboardToken()
  expect(listener).toHaveBeenCalledTimes(3)
})

test('answers only the window that asked', async () => {
  const { bridge, openWindow } = await openBridge()
  bridge.handle('system', {
    readCanvasClipboardToken: (sender) => {
      // Sent ahead of the answer, so the page has heard it by the time the request resolves and
      // the test need not poll.
      sender.send('updates.onStateChanged', updateState)
      return sender.window.url()
    },
  })
  const [asking, other] = [await openWindow(), await openWindow()]
  asking.page.url = `${PAGE_ADDRESS}?asking`
  const [{ tovan }, { tovan: otherTovan }] = [asking.load(), other.load()]
  const [heard, heardElsewhere] = [vi.fn(), vi.fn()]
  tovan.updates.onStateChanged(heard)
  otherTovan.updates.onStateChanged(heardElsewhere)
  await otherTovan.system.readCanvasClipboardToken()
  expect(heardElsewhere).toHaveBeenCalledTimes(1)
  expect(await tovan.system.readCanvasClipboardToken()).toBe(`${PAGE_ADDRESS}?asking`)
  // Each window asked once. A second call in either would be an event meant for the other.
  expect([heard.mock.calls.length, heardElsewhere.mock.calls.length]).toEqual([1, 1])
})

/**
 * The id alone says that the page has saved, and a second text says why it has not. An error
 * without a message still gives 'Error', so that the failure can be told from success.
 */
const saves = [
  { name: 'saved', save: async () => {}, answered: ['id'] },
  { name: 'failed with a message', save: () => Promise.reject(new Error('Disk full.')), answered: ['id', 'Disk full.'] },
  { name: 'failed with a text', save: () => Promise.reject('offline'), answered: ['id', 'offline'] },
  { name: 'failed without a word', save: () => Promise.reject(new Error()), answered: ['id', 'Error'] },
]
for (const { name, save, answered } of saves) {
  test(`answers the install preparation of a page that has ${name}`, async () => {
    const { bridge, openWindow } = await openBridge()
    const heard = vi.fn()
    bridge.handle('system', { readCanvasClipboardToken: () => null })
    // `run` gets the sender behind the arguments. It is cut off here, which leaves what the page
    // sent.
    bridge.handle('pageScript', {
      answerInstallPreparation: answer(
        (...args) => args as [string, string],
        (...args) => heard(args.slice(0, -1)),
      ),
    })
    const { window, load } = await openWindow()
    const { tovan } = load()
    tovan.updates.onPrepareInstall(save)
    // Makes sure that the page is connected, since the event below would otherwise go unheard.
    await tovan.system.readCanvasClipboardToken()
    bridge.send(window, 'pageScript.onInstallPreparation', 'id')
    await vi.waitFor(() => expect(heard).toHaveBeenCalledWith(answered))
  })
}

test('refuses a page that is not the interface, even over a socket of the interface', async () => {
  const { bridge, openWindow } = await openBridge()
  const read = vi.fn(() => null)
  bridge.handle('system', { readCanvasClipboardToken: read }, 'AGENT_UNTRUSTED_SENDER')
  const { page, load } = await openWindow()
  const { tovan } = load()
  await tovan.system.readCanvasClipboardToken()
  // The socket stays open while the window moves to another address, so the page has to be checked
  // at each request and not only when it connects.
  page.url = `${PAGE_ADDRESS}blob/picture.svg`
  await expect(tovan.system.readCanvasClipboardToken()).rejects.toThrow('AGENT_UNTRUSTED_SENDER')
  expect(read).toHaveBeenCalledTimes(1)

  // The address is still the wrong one, so a new socket is refused although its key belongs to an
  // open window.
  const { sockets } = load()
  expect(await refusal(sockets[0]!)).toBe(403)
})

test('turns away sockets without the key of an open window', async () => {
  const { openWindow } = await openBridge()
  const { page, load } = await openWindow()
  const { sockets, drop } = load()
  const [key] = sockets[0]!.protocol.split('.')
  // Without a subprotocol there is no key by which the bridge could find a window.
  expect(await refusal(new WebSocket(sockets[0]!.url))).toBe(403)
  expect(await refusal(new WebSocket(sockets[0]!.url, `${'0'.repeat(64)}.1`))).toBe(403)
  page.destroyed = true
  page.close()
  drop()
  expect(await refusal(new WebSocket(sockets[0]!.url, `${key}.1`))).toBe(403)
})

test('a page that asks without end is refused before it fills the memory', async () => {
  const { bridge, openWindow } = await openBridge()
  // Never answers, so every request stays open and the race below can settle only through a
  // refusal.
  bridge.handle('system', { readCanvasClipboardToken: () => new Promise<never>(() => {}) })
  const { tovan } = (await openWindow()).load()
  const asked = Array.from({ length: 10_001 }, () => tovan.system.readCanvasClipboardToken())
  // `Promise.race` listens to all the promises, so further refusals don't count as unhandled
  // rejections.
  await expect(Promise.race(asked)).rejects.toThrow('Too many requests are open.')
})

/**
 * Resolves with the status code of a refused upgrade and rejects if the socket opens. It has to be
 * called in the same turn in which the socket was made, before an answer can arrive. Other
 * connection errors are swallowed, and the test then runs into its time limit.
 */
function refusal(socket: WebSocket): Promise<number | undefined> {
  return new Promise((resolve, reject) => {
    socket.on('error', () => {})
    socket.on('unexpected-response', (_request, response) => resolve(response.statusCode))
    socket.on('open', () => reject(new Error('The bridge took the socket.')))
  })
}
