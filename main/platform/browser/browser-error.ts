export class BrowserError extends Error {
  /**
   * `missing`: no usable browser on this machine. `start`: it doesn't come up. `gone`: the browser, the window or its
   * page ended before it answered. `refused`: the browser can't do what it was asked. `load`: an address can't be shown.
   */
  readonly code: 'missing' | 'start' | 'gone' | 'refused' | 'load'
  constructor(code: BrowserError['code'], message: string, options?: ErrorOptions) {
    super(message, options)
    this.name = 'BrowserError'
    this.code = code
  }
}
