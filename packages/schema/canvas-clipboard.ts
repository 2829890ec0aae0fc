/**
 * How copied canvas nodes are recognised on the system's clipboard: its HTML begins with a marker element that holds the
 * copy's token. Other programs find the node's text or picture behind it.
 */
export const canvasClipboardMarkerName = 'tovan-canvas-clipboard'

/** Ids of the kind "canvas_clipboard". */
const TOKEN = /^canvas_clipboard[-_][\w-]{8,100}$/

/** No marker is longer, and a text full of unfinished tags is read in no time. */
const META_TAG = /<meta(?!\w)[^>]{0,1000}>/gi
const ATTRIBUTE = /([^\s"'<>/=]+)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'=<>`]+))/g

export function isCanvasClipboardToken(value: unknown): value is string {
  return typeof value === 'string' && TOKEN.test(value)
}

/** `content` is markup that other programs shall find. */
export function createCanvasClipboardMarkerHtml(token: string, content = ''): string {
  return `<meta name="${canvasClipboardMarkerName}" content="${token}">${content}`
}

export function createCanvasClipboardTextHtml(token: string, text: string): string {
  const escaped = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
  return createCanvasClipboardMarkerHtml(token, escaped.replace(/\r\n?|\n/g, '<br>'))
}

/** The first marker counts, whatever it holds. */
export function readCanvasClipboardTokenFromHtml(html: string | null | undefined): string | null {
  for (const [tag] of (html ?? '').matchAll(META_TAG)) {
    if (readHtmlAttribute(tag, 'name') !== canvasClipboardMarkerName) continue
    const token = readHtmlAttribute(tag, 'content')
    return isCanvasClipboardToken(token) ? token : null
  }
  return null
}

function readHtmlAttribute(tag: string, name: string): string | undefined {
  for (const [, attribute, ...values] of tag.matchAll(ATTRIBUTE)) {
    if (attribute!.toLowerCase() === name) return values.find((value) => value !== undefined)
  }
  return undefined
}
