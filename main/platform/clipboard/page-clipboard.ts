import type { AppWindow } from '../windows/app-window'
import type { Clipboard, ClipboardContent } from './clipboard'

/** Reaches the system's clipboard through a window that shows the interface. */
export class PageClipboard implements Clipboard {
  readonly #window: () => AppWindow
  #last: Promise<unknown> = Promise.resolve()

  /** `window` tells which one is open when the clipboard is needed. */
  constructor(window: () => AppWindow) {
    this.#window = window
  }

  readHtml(): Promise<string> {
    return this.#run<string>(`(${readHtmlInPage})()`)
  }

  async write({ text, html, png }: ClipboardContent) {
    const picture = png && Buffer.from(png.buffer, png.byteOffset, png.byteLength).toString('base64')
    // HTML that embeds the same picture crosses without it and gets it back in the page.
    const htmlParts = html !== undefined && (picture ? html.split(picture) : [html])
    await this.#run(`(${writeInPage})(${JSON.stringify({ text, htmlParts, picture })})`)
  }

  /** One at a time: the browser fails a read when something is written meanwhile. */
  #run<Result>(expression: string): Promise<Result> {
    const result = this.#last.then(() => runFocused<Result>(this.#window(), expression))
    this.#last = result.catch(() => {})
    return result
  }
}

/** The page may use the clipboard although the user has meanwhile turned to another program. */
async function runFocused<Result>(window: AppWindow, expression: string): Promise<Result> {
  await window.page.send('Emulation.setFocusEmulationEnabled', { enabled: true })
  try {
    return await window.evaluate<Result>(expression)
  } finally {
    await window.page.send('Emulation.setFocusEmulationEnabled', { enabled: false })
  }
}

const readHtmlInPage = `async () => {
  const read = async () => {
    for (const item of await navigator.clipboard.read()) {
      if (!item.types.includes('text/html')) continue
      const html = await (await item.getType('text/html')).text()
      return html.replace(/data:image\\/[^"'\\s>]*/gi, '')
    }
    return ''
  }
  for (let attempts = 5; ; attempts--) {
    try {
      return await read()
    } catch (error) {
      // Another program has copied something in the middle of it.
      if (error.name !== 'InvalidStateError' || attempts === 1) throw error
    }
  }
}`

const writeInPage = `async ({ text, htmlParts, picture }) => {
  const parts = {}
  const add = (type, content) => { parts[type] = new Blob([content], { type }) }
  // The picture first: when it is none, the browser would keep the other parts for the next write.
  if (picture !== undefined) {
    const characters = atob(picture)
    const png = new Uint8Array(characters.length)
    // Twenty times as fast as Uint8Array.from with a function.
    for (let index = 0; index < png.length; index++) png[index] = characters.charCodeAt(index)
    add('image/png', png)
  }
  if (text !== undefined) add('text/plain', text)
  if (htmlParts) add('text/html', htmlParts.join(picture))
  await navigator.clipboard.write([new ClipboardItem(parts)])
}`
