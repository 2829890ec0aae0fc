import { randomUUID } from 'node:crypto'
import { answer, type Handlers, type ScriptBridge } from '../platform/bridge'
import type { AppWindow } from '../platform/windows/app-window'

interface Waiting {
  window: AppWindow
  settle(error?: Error): void
}

/** Asks the interface to save everything that it hasn't stored yet, and waits until it has. */
export class SaveHandshake {
  readonly #bridge: Pick<ScriptBridge, 'isConnected' | 'send'>
  readonly #waiting = new Map<string, Waiting>()
  readonly handlers: Pick<Handlers<'pageScript'>, 'answerInstallPreparation'> = {
    answerInstallPreparation: answer(
      (requestId, error) => [String(requestId), typeof error === 'string' ? error : undefined],
      (requestId, error, { window }) => this.#answered(requestId, error, window),
    ),
  }

  constructor(bridge: Pick<ScriptBridge, 'isConnected' | 'send'>) {
    this.#bridge = bridge
  }

  async requestWindowSave(window: AppWindow, limitMs: number): Promise<void> {
    // During a start there is nothing to save, and nobody who would answer.
    if (!this.#bridge.isConnected(window)) return
    const requestId = randomUUID()
    let timer: NodeJS.Timeout | undefined
    let stopWatching = () => {}
    try {
      await new Promise<void>((resolve, reject) => {
        const settle = (error?: Error) => (error ? reject(error) : resolve())
        this.#waiting.set(requestId, { window, settle })
        timer = setTimeout(() => settle(new Error('The renderer save handshake timed out.')), limitMs)
        stopWatching = window.on('closed', () => settle(new Error('The window was closed before it had saved its work.')))
        this.#bridge.send(window, 'pageScript.onInstallPreparation', requestId)
      })
    } finally {
      clearTimeout(timer)
      stopWatching()
      this.#waiting.delete(requestId)
    }
  }

  #answered(requestId: string, error: string | undefined, window: AppWindow): void {
    const waiting = this.#waiting.get(requestId)
    if (!waiting) return
    if (window !== waiting.window) waiting.settle(new Error('The renderer save handshake was completed by an unexpected window.'))
    else waiting.settle(error ? new Error(error) : undefined)
  }
}
