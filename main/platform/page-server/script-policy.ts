import { INTERFACE_ORIGIN } from './own-addresses'
import type { PageHandler } from './page-handler'

/**
 * Pictures, media and connections stay free: only what can run code is limited. The origin is named, since the browser takes
 * 'self' for the server at the end of the detour.
 */
const OWN_SCRIPTS = `script-src ${INTERFACE_ORIGIN} 'wasm-unsafe-eval'; worker-src ${INTERFACE_ORIGIN} blob:; object-src 'none'; base-uri 'none'`

/** The development server writes a script into the page. Handlers in attributes and `eval` are refused here too. */
export const DEVELOPMENT_SCRIPTS = `${OWN_SCRIPTS}; script-src-elem ${INTERFACE_ORIGIN} 'unsafe-inline'`

/** The pages run the program's own scripts, workers and WebAssembly, and nothing that a text brings along. */
export function withScriptPolicy(pages: PageHandler, policy = OWN_SCRIPTS): PageHandler {
  return async (request) => {
    const answer = await pages(request)
    return { ...answer, headers: { ...answer.headers, 'Content-Security-Policy': policy } }
  }
}
