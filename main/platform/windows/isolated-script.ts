import type { AppWindow } from './app-window'

interface IsolatedScript {
  /** Of the script's world, and of the function in it that calls `onCall` with a text. */
  name: string
  source: string
  onCall: (text: string) => void
}

/**
 * Runs a script in every document that the window shows from now on. It sees the same document as the page's own scripts, which
 * can reach neither it nor the function that it calls.
 */
export async function addIsolatedScript({ page }: AppWindow, { name, source, onCall }: IsolatedScript): Promise<void> {
  page.on('Runtime.bindingCalled', (call: { name: string; payload: string }) => {
    if (call.name === name) onCall(call.payload)
  })
  await page.send('Runtime.addBinding', { name, executionContextName: name })
  await page.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: name })
}
