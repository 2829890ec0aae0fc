import type { WebSocket } from 'ws'
import type { EventName, EventPayload } from '#bridge/contract'
import { Link } from '#bridge/link'
import type { MainMessage, RequestMessage } from '#bridge/message'
import type { AppWindow } from '../windows/app-window'
import type { Sender } from './request-handler'
import type { Requests } from './requests'

/** Far more than the interface ever has open; a page that asks without end is refused before it fills the memory. */
const MOST_OPEN_REQUESTS = 10_000

interface Options {
  window: AppWindow
  pageAddress: string
  requests: Requests
}

type PageLink = Link<MainMessage, RequestMessage>

/** What connects one window with the main process, over all pages that the window shows. */
export class WindowLine implements Omit<Sender, 'isListening'> {
  readonly window: AppWindow
  readonly #pageAddress: string
  readonly #requests: Requests
  #page = ''
  #link: PageLink | undefined
  #openRequests = 0

  constructor({ window, pageAddress, requests }: Options) {
    this.window = window
    this.#pageAddress = pageAddress
    this.#requests = requests
  }

  /** From the interface's first page on. */
  get isConnected(): boolean {
    return this.#link !== undefined
  }

  send<Name extends EventName>(event: Name, payload: EventPayload<Name>) {
    if (!this.window.destroyed) this.#link?.send({ event, payload })
  }

  /** The page's first request can arrive before the news that the window shows it: then the browser is asked. */
  async showsInterface(): Promise<boolean> {
    if (!this.#trusted()) await this.window.page.send('Page.getFrameTree').catch(() => {})
    return this.#trusted()
  }

  /** Takes a new socket of the page that the line knows, or the first one of the page that has replaced it. */
  accept(page: string, socket: WebSocket) {
    if (page !== this.#page) {
      this.#page = page
      this.#link = this.#newLink()
    }
    const link = this.#link!
    socket.on('message', (bytes: Buffer) => link.take(bytes))
    socket.on('error', () => socket.terminate())
    socket.on('close', () => link.detach(socket))
    link.attach(socket)
  }

  #newLink(): PageLink {
    const link: PageLink = new Link((message) => void this.#answer(link, message))
    return link
  }

  async #answer(link: PageLink, { id, request, args }: RequestMessage) {
    this.#openRequests++
    const isListening = () => link === this.#link && link.isAttached
    const sender: Sender = { window: this.window, send: (event, payload) => this.send(event, payload), isListening }
    try {
      if (this.#openRequests > MOST_OPEN_REQUESTS) throw new Error('Too many requests are open.')
      link.send({ id, result: await this.#requests.answer(request, args, sender, this.#trusted()) })
    } catch (error) {
      link.send({ id, error: `Error invoking remote method '${request}': ${String(error)}` })
    } finally {
      this.#openRequests--
    }
  }

  #trusted() {
    return !this.window.destroyed && this.window.url().replace(/[?#].*$/s, '') === this.#pageAddress
  }
}
