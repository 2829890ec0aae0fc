import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { createCanvasClipboardMarkerHtml, createCanvasClipboardTextHtml } from '#schema/canvas-clipboard'
import { readBrowserCanvasClipboardToken } from './canvas-clipboard-token'
import { blobToDataUrl, getCanvasWindowClipboardImage } from './clipboard-image'

/**
 * Marks the clipboard with the token of a copied node, and gives other programs the node's text or picture. It never fails:
 * without a clipboard there is nothing to paste, and nothing that the user could do about it.
 */
export async function writeCanvasWindowToSystemClipboard(window: CanvasWindow, token: string): Promise<void> {
  const text = window.type === 'text-editor' && typeof window.data.text === 'string' && window.data.text ? window.data.text : undefined
  try {
    const system = globalThis.window.tovan?.system
    if (!system?.writeCanvasClipboard) {
      await writeCanvasWindowToBrowserClipboard(window, token, text)
      return
    }
    await system.writeCanvasClipboard({ token, ...(text && { text }) })
    const image = await getCanvasWindowClipboardImage(window)
    if (image) await system.updateCanvasClipboardImage({ token, pngBytes: new Uint8Array(await image.arrayBuffer()) })
  } catch (error) {
    console.warn('[TovanStudio][canvas-clipboard] write failed', error)
  }
}

/** For a page without the program around it. */
async function writeCanvasWindowToBrowserClipboard(window: CanvasWindow, token: string, text: string | undefined): Promise<void> {
  const { clipboard } = navigator
  if (typeof ClipboardItem === 'undefined' || !clipboard?.write) {
    if (text) await clipboard?.writeText(text)
    return
  }
  await clipboard.write([
    new ClipboardItem(
      text
        ? { 'text/html': htmlBlob(createCanvasClipboardTextHtml(token, text)), 'text/plain': new Blob([text], { type: 'text/plain' }) }
        : { 'text/html': htmlBlob(createCanvasClipboardMarkerHtml(token)) },
    ),
  ])
  const image = await getCanvasWindowClipboardImage(window)
  // Something else may have been copied while the picture was on its way.
  if (!image || (await readBrowserCanvasClipboardToken()) !== token) return
  const html = createCanvasClipboardMarkerHtml(token, `<img src="${await blobToDataUrl(image)}" alt="">`)
  await clipboard.write([new ClipboardItem({ 'image/png': image, 'text/html': htmlBlob(html) })])
}

const htmlBlob = (html: string) => new Blob([html], { type: 'text/html' })
