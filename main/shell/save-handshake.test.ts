import { expect, test } from 'vitest'
import { Requests } from '../platform/bridge/requests'
import type { AppWindow } from '../platform/windows/app-window'
import { SaveHandshake } from './save-handshake'

const openWindow = () => ({ on: () => () => {} }) as unknown as AppWindow

/** Asks a window to save, and has the answer come from `answering` with the given words behind the id. */
function save(words: unknown[], answering?: AppWindow) {
  const window = openWindow()
  const requests = new Requests()
  const handshake = new SaveHandshake({
    isConnected: () => true,
    send(_, __, requestId) {
      const args = [requestId, ...words]
      const sender = { window: answering ?? window, send: () => {}, isListening: () => true }
      void requests.answer('pageScript.answerInstallPreparation', args, sender, true)
    },
  })
  requests.add('pageScript', handshake.handlers)
  return handshake.requestWindowSave(window, 5000)
}

test('the program hears from its window alone whether everything is saved', async () => {
  await expect(save([])).resolves.toBeUndefined()
  await expect(save(['The disk is full.'])).rejects.toThrow('The disk is full.')
  await expect(save([], openWindow())).rejects.toThrow('The renderer save handshake was completed by an unexpected window.')
})

test('a window that is only starting, does not answer or closes holds nothing up', async () => {
  const starting = openWindow()
  const handshake = new SaveHandshake({ isConnected: (window) => window !== starting, send() {} })
  await handshake.requestWindowSave(starting, 60_000)
  await expect(handshake.requestWindowSave(openWindow(), 1)).rejects.toThrow('The renderer save handshake timed out.')
  const closing = { on: (_: string, listener: () => void) => (queueMicrotask(listener), () => {}) } as unknown as AppWindow
  await expect(handshake.requestWindowSave(closing, 60_000)).rejects.toThrow('closed')
})
