import { createRoot } from 'react-dom/client'
import './page.css'

type SurfaceName = 'own' | 'flow'

const FRAMES = 300
const CENTRE = { clientX: 700, clientY: 450 }
/** A pinch that zooms by 4.2 % with each frame. */
const PINCH: Record<SurfaceName, number> = { own: 4.25, flow: 30 }

const root = createRoot(document.getElementById('root') as HTMLElement)
const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve))
let shown: SurfaceName = 'own'

async function show(name: SurfaceName, isGroupSelected: boolean) {
  root.render(null)
  shown = name
  const Surface = name === 'own' ? (await import('./own-surface')).OwnSurface : (await import('./flow-surface')).FlowSurface
  root.render(<Surface isGroupSelected={isGroupSelected} />)
  while (document.images.length < 1000) await nextFrame()
  await Promise.all([...document.images].map((image) => image.decode()))
  await rest()
}

async function rest() {
  for (let frame = 0; frame < 60; frame++) await nextFrame()
}

const gestures = {
  /** There and back on a slant, over new nodes all the time. */
  panning: () => (frame: number) => turnWheel(frame % 120 < 60 ? { deltaX: 24, deltaY: 14 } : { deltaX: -24, deltaY: -14 }),
  zooming: () => (frame: number) => turnWheel({ deltaY: frame % 48 < 24 ? -PINCH[shown] : PINCH[shown], ctrlKey: true }),
  dragging: () => {
    const held = document.elementFromPoint(CENTRE.clientX, CENTRE.clientY)
    if (!held?.closest('[data-canvas-window], .react-flow__node')) throw new Error('No node lies under the pointer.')
    sendMouse('mousedown', held, 0)
    return (frame: number) => sendMouse('mousemove', window, 2 * Math.abs(40 - (frame % 80)))
  },
}

async function gesture(name: keyof typeof gestures) {
  const step = gestures[name]()
  for (let frame = 0; frame < FRAMES; frame++) {
    step(frame)
    await nextFrame()
  }
  sendMouse('mouseup', window, 0)
}

function turnWheel(init: WheelEventInit) {
  const surface = document.querySelector('.canvas-grid, .react-flow__pane')
  surface?.dispatchEvent(new WheelEvent('wheel', { bubbles: true, cancelable: true, ...CENTRE, ...init }))
}

function sendMouse(type: string, target: EventTarget, travel: number) {
  const place = { clientX: CENTRE.clientX + travel, clientY: CENTRE.clientY + travel }
  target.dispatchEvent(
    new MouseEvent(type, { bubbles: true, cancelable: true, view: window, buttons: type === 'mouseup' ? 0 : 1, ...place }),
  )
}

Object.assign(globalThis, { show, gesture })
