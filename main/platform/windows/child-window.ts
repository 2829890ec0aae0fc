import type { AppWindow } from './app-window'

/** The child closes with its parent. A modal one also keeps the parent from taking input. */
export function joinToParent(child: AppWindow, parent: AppWindow, modal = false) {
  const ignoreInput = (ignore: boolean) => void parent.page.send('Input.setIgnoreInputEvents', { ignore }).catch(() => {})
  const stops = [parent.on('closed', () => void child.close().catch(() => {}))]
  if (modal) {
    ignoreInput(true)
    stops.push(parent.on('focus', () => void child.focus().catch(() => {})))
  }
  child.on('closed', () => {
    for (const stop of stops) stop()
    if (!modal) return
    ignoreInput(false)
    parent.focus().catch(() => {})
  })
}
