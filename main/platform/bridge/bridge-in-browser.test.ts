/*
 * Runs the bridge in a real page: one window, opened in `beforeAll`, is shared by the tests, which
 * evaluate expressions in it and compare the results with what the handlers saw. The handlers
 * leave their traces in `opened` and `dialogs`, which outlive a single test. The order of the
 * tests matters, since the one about frames ends by replacing the page with a document that has no
 * bridge. The tests after it need only the address of the server.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import type { DesktopUpdateState } from '#bridge/updates'
import { buildPageScript } from './build-page-script'
import { isGivenFile } from './file-paths'
import { answer } from './request-handler'
import { openTestWindow } from './test-window'

// The first script of the page already uses the bridge.
const PAGE = `<!doctype html><title>Test</title>
<script>
  window.first = tovan.system.openExternalUrl('first')
  document.addEventListener('dragover', (event) => event.preventDefault())
  window.dropped = new Promise((resolve) => document.addEventListener('drop', (event) => {
    event.preventDefault()
    resolve(tovan.files.getPathForFile(event.dataTransfer.files[0]))
  }))
</script>
<input type="file">
<iframe src="/other.html"></iframe>`

let studio: Awaited<ReturnType<typeof openTestWindow>>
const opened: string[] = []
/**
 * Resolvers of the token requests that are still open. Calling one sends its answer to the page.
 */
const dialogs: ((token: string) => void)[] = []

beforeAll(async () => {
  studio = await openTestWindow(await buildPageScript(), PAGE)
  studio.bridge.handle('system', {
    openExternalUrl: answer(
      (url) => [String(url)],
      (url) => void opened.push(url),
    ),
    // Stays open until a test resolves it, so that the socket can be dropped between request and
    // answer.
    readCanvasClipboardToken: () => new Promise((resolve) => dialogs.push(resolve)),
    updateCanvasClipboardImage: answer(
      (input) => [input as { token: string; pngBytes: Uint8Array }],
      ({ pngBytes }) => pngBytes.reverse() as never,
    ),
  })
})
afterAll(() => studio?.close())

test('the page has the bridge before its own scripts run, also after a reload', async () => {
  const { window } = studio
  // The first load's call has to settle before the list is emptied, or it could still add a second
  // 'first'. It may have failed, since the window was opened before the handlers were registered.
  await window.evaluate('first.catch(() => {})')
  opened.length = 0
  await window.reload()
  await window.evaluate('first')
  expect(opened).toEqual(['first'])
})

test('carries 20 MB there and back', async () => {
  const answered = await studio.window.evaluate(`(async () => {
    const sent = new Uint8Array(20_000_000)
    sent[0] = 200
    const bytes = await tovan.system.updateCanvasClipboardImage({ token: 't', pngBytes: sent })
    return [bytes.constructor.name, bytes.length, bytes[0], bytes.at(-1)]
  })()`)
  // The handler reverses the bytes in place, so the 200 sent at the front has to come back at the
  // end, with a 0 in front.
  expect(answered).toEqual(['Uint8Array', 20_000_000, 0, 200])
})

test('an answer and an event arrive although the socket was lost', async () => {
  const { window, bridge, dropSockets } = studio
  // `evaluate` waits for a promise that the script ends with. Without the closing `undefined` it
  // would wait for the token, which is answered only further down.
  await window.evaluate(`
    window.heard = new Promise((resolve) => tovan.updates.onStateChanged(resolve))
    window.token = tovan.system.readCanvasClipboardToken()
    undefined`)
  // The request must have reached its handler before the socket goes, otherwise there is no
  // resolver to call yet.
  await vi.waitFor(() => expect(dialogs).toHaveLength(1))
  dropSockets()
  dialogs[0]!('镜头')
  bridge.broadcast('updates.onStateChanged', { status: 'idle' } as DesktopUpdateState)
  expect(await window.evaluate('Promise.all([token, heard])')).toEqual(['镜头', { status: 'idle' }])
})

test('tells the path of a chosen and of a dropped file, and none for a file made in the page', async () => {
  const { window } = studio
  const path = join(studio.folder, '镜头 1.txt')
  writeFileSync(path, 'text')
  const { result } = await window.page.send<{ result: { objectId: string } }>('Runtime.evaluate', {
    expression: 'document.querySelector("input")',
  })
  await window.page.send('DOM.setFileInputFiles', { files: [path], objectId: result.objectId })
  const data = { items: [], files: [path], dragOperationsMask: 1 }
  // A browser fires `drop` only where `dragover` was cancelled, which the page's own listener
  // does.
  for (const type of ['dragEnter', 'dragOver', 'drop']) await window.page.send('Input.dispatchDragEvent', { type, x: 9, y: 9, data })
  const paths = await window.evaluate(`Promise.all([
    tovan.files.getPathForFile(document.querySelector("input").files[0]),
    dropped,
    tovan.files.getPathForFile(new File(['x'], 'pasted.png')),
    tovan.files.getPathForFile({}).catch(() => 'refused'),
  ])`)
  expect(paths).toEqual([path, path, '', 'refused'])
  // Looking up the path has recorded it for this window. The empty path of the pasted file was not
  // recorded.
  expect([path, '/etc/hosts', ''].map((named) => isGivenFile(window, named))).toEqual([true, false, false])
})

test('neither frames of the page nor other documents of the window have the bridge', async () => {
  const { window } = studio
  // The count shows that the frame exists, so the missing bridge is not just a missing frame.
  expect(await window.evaluate('[frames.length, typeof frames[0].tovan]')).toEqual([1, 'undefined'])
  await window.loadHtml('<!doctype html><title>Starting</title>')
  expect(await window.evaluate('typeof tovan')).toBe('undefined')
})

const origin = 'http://tovan.localhost'
/**
 * `url` is a function because `studio` is set only once `beforeAll` has run, after this list is
 * built.
 */
const strangers = [
  { name: 'a web site that has learned the address', origin: 'https://example.com', url: () => studio.server.socketUrl('/bridge') },
  { name: 'a program that poses as the interface', origin, url: () => `ws://127.0.0.1:${studio.server.port}/bridge` },
  { name: 'a page of the interface without the page script', origin, url: () => studio.server.socketUrl('/bridge') },
]
for (const { name, origin, url } of strangers) {
  test(`turns away ${name}`, async () => {
    // `ws` reports a refused upgrade as an error whose message contains the status code.
    const socket = new WebSocket(url(), ['x'], { origin })
    const answer = await new Promise((resolve) => {
      socket.on('open', () => resolve('open')).on('error', (error) => resolve(error.message))
    })
    expect(answer).toContain('403')
  })
}
