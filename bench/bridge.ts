// Requests over the script bridge in a real window, against the same bytes over a bare socket.
// Run with `npm run bench bridge`; a round trip under 1 ms and 20 MB under 500 ms are wanted.
import { readFileSync } from 'node:fs'
import { WebSocketServer } from 'ws'
import { answer } from '../main/platform/bridge'
import { openTestWindow } from '../main/platform/bridge/test-window'
import { againstAim } from './figures/against-aim'

/**
 * Reads the built bridge script relative to the working directory, so the build must exist and the
 * run must start at the root of the project.
 */
const { bridge, server, window, close } = await openTestWindow(readFileSync('dist/bridge/bridge.js', 'utf8'))
// Both handlers do next to nothing: one returns null, the other takes its input as it comes and
// returns true. The times therefore show the cost of the transport.
bridge.handle('system', {
  readCanvasClipboardToken: () => null,
  updateCanvasClipboardImage: answer(
    (input) => [input as { token: string; pngBytes: Uint8Array }],
    () => true,
  ),
})
// Has to come before the comparisons, whose scripts use the bytes and askBare that it puts on the
// page.
await openBareSocket()

await compare('a round trip', 2000, 1, 'tovan.system.readCanvasClipboardToken()', `askBare('question')`)
await compare('20 MB in one request', 9, 500, `tovan.system.updateCanvasClipboardImage({ token: '', pngBytes: bytes })`, 'askBare(bytes)')
await close()

/**
 * Opens a plain WebSocket on the same server as the bridge, so both take the same way to the page.
 * With noServer it opens no port of its own and takes over the upgrade request instead.
 */
async function openBareSocket() {
  const bare = new WebSocketServer({ noServer: true })
  server.handleUpgrade('/bare', (request, socket, head) =>
    bare.handleUpgrade(request, socket, head, (accepted) => accepted.on('message', () => accepted.send('answer'))),
  )
  // What is kept on globalThis outlives this script. askBare replaces onmessage at each question,
  // so a new one may be asked only after the last was answered.
  await window.evaluate(`(async () => {
    globalThis.bytes = new Uint8Array(20_000_000)
    const socket = new WebSocket(${JSON.stringify(server.socketUrl('/bare'))})
    await new Promise((resolve) => (socket.onopen = resolve))
    globalThis.askBare = (data) => new Promise((resolve) => { socket.onmessage = resolve; socket.send(data) })
  })()`)
}

/**
 * Both requests are source text, placed in a script that runs in the page, so the time of evaluate
 * itself isn't counted. They take turns in each round, and the middle value is taken: of 9 sorted
 * times the one at index 9 >> 1 = 4, the fifth.
 */
async function compare(name: string, rounds: number, aimMs: number, request: string, bareRequest: string) {
  const [bridgeMs, bareMs] = await window.evaluate<[number, number]>(`(async () => {
    const times = [[], []]
    for (let round = 0; round < ${rounds}; round++) {
      const start = performance.now()
      await ${request}
      const between = performance.now()
      await ${bareRequest}
      times[0].push(between - start)
      times[1].push(performance.now() - between)
    }
    return times.map((each) => each.sort((first, second) => first - second)[${rounds >> 1}])
  })()`)
  console.log(
    `${name.padEnd(30)} ${againstAim(bridgeMs, aimMs, ' ms')}, bare socket ${bareMs.toFixed(2)} ms: ${(bridgeMs / bareMs).toFixed(2)}`,
  )
}
