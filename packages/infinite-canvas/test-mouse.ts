/*
 * Sends mouse input through the browser's debugging protocol, so that the page gets real events
 * instead of scripted ones. Each call returns a promise to await before the next step.
 */
import { cdp } from 'vitest/browser'

interface DebugSession {
  send(method: string, parameters: object): Promise<unknown>
}

const CTRL = 2

/** A real mouse that can stop in the middle of a gesture, in the coordinates of the page under test. */
export function testMouse() {
  const frame = window.frameElement?.getBoundingClientRect()
  // The page may sit scaled in a frame, while the protocol counts from the outer page: a frame 400
  // wide that shows 800 halves each coordinate before its own offset is added.
  const scale = frame ? frame.width / window.innerWidth : 1
  const send = (type: string, x: number, y: number, more: object) =>
    (cdp() as unknown as DebugSession).send('Input.dispatchMouseEvent', {
      type,
      x: (frame?.left ?? 0) + x * scale,
      y: (frame?.top ?? 0) + y * scale,
      ...more,
    })
  return {
    hover: (x: number, y: number) => send('mouseMoved', x, y, {}),
    press: (x: number, y: number, { ctrl = false } = {}) =>
      send('mousePressed', x, y, { button: 'left', buttons: 1, clickCount: 1, modifiers: ctrl ? CTRL : 0 }),
    // Unlike `hover`, this reports the left button as held, as a drag needs.
    move: (x: number, y: number) => send('mouseMoved', x, y, { button: 'left', buttons: 1 }),
    release: (x: number, y: number) => send('mouseReleased', x, y, { button: 'left', clickCount: 1 }),
    wheel: (x: number, y: number, { deltaX = 0, deltaY = 0, ctrl = false }) =>
      send('mouseWheel', x, y, { deltaX, deltaY, modifiers: ctrl ? CTRL : 0 }),
  }
}
