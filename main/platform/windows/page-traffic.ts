import type { PageSession } from '../browser/page-session'
import { NO_WINDOWS, type PageRules } from './page-rules'

interface PausedRequest {
  requestId: string
  frameId: string
  resourceType: string
  request: { url: string; headers: Record<string, string> }
  /** There when the answer has come and waits to be shown. */
  responseStatusCode?: number
  responseHeaders?: HeaderEntry[]
}

interface HeaderEntry {
  name: string
  value: string
}

/** Has the browser ask before the page's requests leave it, and answers by the rules. */
export function directTraffic(page: PageSession, mainFrameId: string, { judged, judge, mayOpenWindow }: PageRules) {
  // The page may be gone by the time its request is answered.
  const answer = (method: string, params: object) => void page.send(method, params).catch(() => {})

  async function showWithoutWindows({ requestId, responseStatusCode: responseCode, responseHeaders = [] }: PausedRequest) {
    const isHtml = responseHeaders.some(({ name, value }) => /^content-type$/i.test(name) && /html/i.test(value))
    if (!isHtml) return answer('Fetch.continueResponse', { requestId })
    // The browser heeds a sandbox only when the whole response comes from here.
    const { body, base64Encoded } = await page.send<{ body: string; base64Encoded: boolean }>('Fetch.getResponseBody', { requestId })
    answer('Fetch.fulfillRequest', {
      requestId,
      responseCode,
      responseHeaders: [...responseHeaders, ...headerEntries(NO_WINDOWS)],
      body: base64Encoded ? body : Buffer.from(body).toString('base64'),
    })
  }

  page.on('Fetch.requestPaused', (paused: PausedRequest) => {
    const { requestId, frameId, resourceType, request, responseStatusCode } = paused
    if (responseStatusCode) {
      showWithoutWindows(paused).catch(() => {})
      return
    }
    const isPage = resourceType === 'Document' && frameId === mainFrameId
    const verdict = judge({ url: request.url, isPage })
    if (verdict === 'refuse') {
      // An aborted navigation leaves the present page as it is.
      answer('Fetch.failRequest', { requestId, errorReason: isPage ? 'Aborted' : 'BlockedByClient' })
      return
    }
    const detour = verdict !== 'allow' && { url: verdict.url, headers: headerEntries({ ...request.headers, ...verdict.headers }) }
    answer('Fetch.continueRequest', { requestId, ...detour, interceptResponse: isPage && !detour && !mayOpenWindow })
  })
  answer('Fetch.enable', { patterns: judged })
}

const headerEntries = (headers: Record<string, string>): HeaderEntry[] => Object.entries(headers).map(([name, value]) => ({ name, value }))
