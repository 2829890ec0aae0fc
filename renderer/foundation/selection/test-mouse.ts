import { cdp } from 'vitest/browser'

interface DebugSession {
  send(method: string, parameters: object): Promise<unknown>
}

/** A real mouse that can stop in the middle of a drag, in the coordinates of the page under test. */
export function testMouse() {
  const frame = window.frameElement?.getBoundingClientRect()
  const scale = frame ? frame.width / window.innerWidth : 1
  const send = (type: string, x: number, y: number, more: object) =>
    (cdp() as unknown as DebugSession).send('Input.dispatchMouseEvent', {
      type,
      x: (frame?.left ?? 0) + x * scale,
      y: (frame?.top ?? 0) + y * scale,
      button: 'left',
      ...more,
    })
  return {
    press: (x: number, y: number, { ctrl = false } = {}) =>
      send('mousePressed', x, y, { buttons: 1, clickCount: 1, modifiers: ctrl ? 2 : 0 }),
    move: (x: number, y: number) => send('mouseMoved', x, y, { buttons: 1 }),
    release: (x: number, y: number) => send('mouseReleased', x, y, { clickCount: 1 }),
  }
}
