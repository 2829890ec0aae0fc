import { createCanvasClipboardMarkerHtml, createCanvasClipboardTextHtml, readCanvasClipboardTokenFromHtml } from '#schema/canvas-clipboard'
import type { Clipboard } from '../../platform/clipboard'

/** Marks canvas nodes on the system's clipboard, with what other programs can use of them. */
export class CanvasClipboard {
  readonly #clipboard: Clipboard
  #last: Promise<unknown> = Promise.resolve()

  constructor(clipboard: Clipboard) {
    this.#clipboard = clipboard
  }

  write(token: string, text?: string): Promise<void> {
    const html = text === undefined ? createCanvasClipboardMarkerHtml(token) : createCanvasClipboardTextHtml(token, text)
    return this.#run(() => this.#clipboard.write({ html, text }))
  }

  /** Adds the node's picture, unless something else has been copied since. */
  updateImage(token: string, png: Uint8Array): Promise<boolean> {
    return this.#run(async () => {
      if ((await this.#currentToken()) !== token) return false
      const source = `data:image/png;base64,${Buffer.from(png.buffer, png.byteOffset, png.byteLength).toString('base64')}`
      const html = createCanvasClipboardMarkerHtml(token, `<img src="${source}" alt="">`)
      await this.#clipboard.write({ html, png }).catch((error) => {
        throw String(error).includes('DataError') ? new Error('Canvas clipboard image is invalid.', { cause: error }) : error
      })
      return true
    })
  }

  readToken(): Promise<string | null> {
    return this.#run(() => this.#currentToken())
  }

  async #currentToken(): Promise<string | null> {
    return readCanvasClipboardTokenFromHtml(await this.#clipboard.readHtml())
  }

  /** One at a time: a later copy must not come between the look at the token and the picture that follows it. */
  #run<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#last.then(work)
    this.#last = result.catch(() => {})
    return result
  }
}
