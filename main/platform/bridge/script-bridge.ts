import { randomBytes } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer } from 'ws'
import type { EventName, EventPayload, Namespace } from '#bridge/contract'
import { MAX_MESSAGE_BYTES } from '#bridge/message'
import { type PageServer, refuseUpgrade } from '../page-server/page-server'
import type { AppWindow } from '../windows/app-window'
import { filePathHandlers } from './file-paths'
import { pageScriptText } from './page-script-text'
import type { Handlers } from './request-handler'
import { Requests } from './requests'
import { WindowLine } from './window-line'

const SOCKET_PATH = '/bridge'

interface Options {
  server: PageServer
  /** Address of the interface's page. Only this page, in the main frame of its window, is answered. */
  pageAddress: string
  /** The bundled page script. */
  pageScript: string
}

/** The main process's end of the script bridge: answers the interface's requests and sends it events. */
export class ScriptBridge {
  readonly #options: Options
  readonly #requests = new Requests()
  readonly #lines = new Map<string, WindowLine>()
  // One message a turn of the event loop: a page that floods the bridge can't stop the rest of the program.
  readonly #sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES, allowSynchronousEvents: false })

  constructor(options: Options) {
    this.#options = options
  }

  start() {
    this.handle('pageScript', filePathHandlers)
    this.#options.server.handleUpgrade(SOCKET_PATH, (request, socket, head) => void this.#accept(request, socket, head))
  }

  /** Ends the connections to all pages, which would otherwise keep the server from closing. */
  dispose() {
    this.#lines.clear()
    for (const socket of this.#sockets.clients) socket.terminate()
  }

  /** Answers requests of one namespace, from now on. `refusal` is what a page hears that is not the interface. */
  handle<Group extends Namespace>(namespace: Group, handlers: Handlers<Group>, refusal?: string) {
    this.#requests.add(namespace, handlers, refusal)
  }

  listUnanswered(): string[] {
    return this.#requests.listUnanswered()
  }

  /** Opens a window whose interface can use the bridge. `open` passes the page script on to the window's options. */
  async openWindow<Window extends AppWindow>(open: (pageScript: string) => Promise<Window>): Promise<Window> {
    const { server, pageAddress, pageScript } = this.#options
    const key = randomBytes(32).toString('hex')
    const window = await open(pageScriptText(pageScript, { pageAddress, socketUrl: server.socketUrl(SOCKET_PATH), key }))
    this.#lines.set(key, new WindowLine({ window, pageAddress, requests: this.#requests }))
    window.on('closed', () => this.#lines.delete(key))
    return window
  }

  /** False for a window that has shown no interface yet: it hears nothing. */
  isConnected(window: AppWindow): boolean {
    return [...this.#lines.values()].some((line) => line.window === window && line.isConnected)
  }

  /** Does nothing when the window is closed or has no bridge. */
  send<Name extends EventName>(window: AppWindow, event: Name, payload: EventPayload<Name>) {
    for (const line of this.#lines.values()) if (line.window === window) line.send(event, payload)
  }

  broadcast<Name extends EventName>(event: Name, payload: EventPayload<Name>) {
    for (const line of this.#lines.values()) line.send(event, payload)
  }

  async #accept(request: IncomingMessage, socket: Duplex, head: Buffer) {
    const [key = '', page = ''] = (request.headers['sec-websocket-protocol'] ?? '').split('.')
    const line = this.#lines.get(key)
    if (!line || !(await line.showsInterface())) {
      refuseUpgrade(socket)
      return
    }
    this.#sockets.handleUpgrade(request, socket, head, (accepted) => line.accept(page, accepted))
  }
}
