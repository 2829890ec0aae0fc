import { readCanvasClipboardTokenFromHtml } from '#schema/canvas-clipboard'

/**
 * The token of the copied node that a paste finds on the clipboard. `html` is what the paste event brings. Nothing when
 * something else has been copied, and when the clipboard can't be read.
 */
export async function readCurrentCanvasClipboardToken(html = ''): Promise<string | undefined> {
  const token = readCanvasClipboardTokenFromHtml(html)
  if (token) return token
  const readToken = window.tovan?.system.readCanvasClipboardToken
  return (await (readToken ? readToken() : readBrowserCanvasClipboardToken()).catch(() => undefined)) ?? undefined
}

/** Rejects when the browser refuses to read its clipboard. */
export async function readBrowserCanvasClipboardToken(): Promise<string | undefined> {
  if (!navigator.clipboard?.read) return undefined
  for (const item of await navigator.clipboard.read()) {
    if (!item.types.includes('text/html')) continue
    const html = await item.getType('text/html')
    const token = readCanvasClipboardTokenFromHtml(await html.text())
    if (token) return token
  }
  return undefined
}
