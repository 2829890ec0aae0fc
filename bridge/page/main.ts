import type { TovanApi } from '../contract'
import { FILE_LOOKUP, type PageScriptSettings } from '../page-script'
import { Connection, type PageSocket } from './connection'
import { createTovanApi } from './tovan-api'

declare global {
  interface Window {
    /** Missing when the interface runs in a plain browser. */
    readonly tovan?: TovanApi
  }
}

/** The main process wraps this script in a function with this parameter, out of the reach of everything else in the page. */
declare const settings: PageScriptSettings

// The browser runs this script in every document of the window, frames and start-up pages included.
if (window === window.top && location.origin + location.pathname === settings.pageAddress) {
  // Kept from the start, so that no script of the page can put a socket in between that sees the key.
  const { WebSocket } = window
  const page = crypto.randomUUID()
  const openSocket = () => new WebSocket(settings.socketUrl, `${settings.key}.${page}`) as PageSocket
  const files = new Map<number, File>()
  Object.defineProperty(window, FILE_LOOKUP, { value: (number: number) => files.get(number) })
  Object.defineProperty(window, 'tovan', { value: createTovanApi(new Connection(openSocket), files), enumerable: true })
}
