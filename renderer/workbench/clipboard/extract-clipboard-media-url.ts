/** The address of the first picture, video or sound in pasted or dropped HTML, unless it is of no use outside its page. */
export function extractClipboardMediaUrl(html: string): string | undefined {
  if (!html.trim()) return undefined
  // A parsed document runs no scripts and loads nothing.
  const media = new DOMParser().parseFromString(html, 'text/html').querySelector('img[src], video[src], audio[src], source[src]')
  const url = media?.getAttribute('src')?.trim()
  return url && /^(https?|blob|data):/i.test(url) ? url : undefined
}
