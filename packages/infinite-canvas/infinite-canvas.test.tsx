/*
 * Drives the whole surface in a real browser: mouse input or navigator calls go in, and the tests
 * compare the card's place on the page with the viewports that the owner was given. Owner plays
 * the app that stores commits and hands them back, and openCanvas renders it and answers the tools
 * for a test. What is drawn comes with a later frame, and a wheel's commit only after a pause, so
 * many checks poll. A check without polling states that the result is there at once.
 */
import { type ReactNode, type SyntheticEvent, useRef, useState } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import { maxCanvasZoom } from '#interface-rules/canvas/canvas-viewport'
import type { CanvasNavigation } from './canvas-navigator'
import { isSameViewport } from './canvas-zoom'
import { InfiniteCanvas, type InfiniteCanvasProps } from './infinite-canvas'
import { testMouse } from './test-mouse'

const HOME: CanvasViewport = { x: 0, y: 0, zoom: 1 }
/**
 * Custom properties inherit, so the surface inside the wrapper sees them. The test that takes over
 * an animated move needs the move to be still under way when the pointer presses.
 */
const SLOW_TRAVEL = { '--duration-focus-node': '5s', '--ease-travel': 'linear' }
const ignore = () => {}

interface OwnerProps extends Partial<InfiniteCanvasProps> {
  /** Where the owner stores what the surface commits. */
  commits: CanvasViewport[]
  navigation?: { current: CanvasNavigation | null }
}

/**
 * A given viewport wins over the stored one. Commits are then recorded but not handed back, so
 * that a test decides itself when an echo or a change from outside arrives.
 */
function Owner({ commits, navigation, viewport, ...props }: OwnerProps) {
  const [stored, store] = useState(HOME)
  return (
    <div style={{ position: 'fixed', inset: 0, width: 800, height: 600, ...SLOW_TRAVEL }}>
      <InfiniteCanvas
        containerRef={useRef(null)}
        navigationRef={navigation ?? null}
        viewport={viewport ?? stored}
        onViewportChange={(next) => {
          commits.push(next)
          store(next)
        }}
        onPointerMove={ignore}
        {...props}
      />
    </div>
  )
}

/**
 * The wrapper is fixed at the page's corner and the card lies at the world's origin, so place()
 * reads the viewport off the screen: a card 110 pixels wide means zoom 1.1.
 */
async function openCanvas(props: Partial<OwnerProps> = {}) {
  const commits: CanvasViewport[] = []
  const navigation: { current: CanvasNavigation | null } = { current: null }
  const all = { commits, navigation, children: <Card />, ...props }
  const screen = await render(<Owner {...all} />)
  const card = screen.getByText('Card').element()
  const place = () => {
    const { x, y, width } = card.getBoundingClientRect()
    return { x, y, zoom: width / 100 }
  }
  // Changes are laid over the first props, not over those of an earlier rerender, so a prop that
  // is left out falls back to its first value.
  const rerender = (changes: Partial<OwnerProps>) => screen.rerender(<Owner {...all} {...changes} />)
  return { commits, navigation: () => navigation.current!, place, rerender, mouse: testMouse() }
}

/** 100 units wide at the world's origin, so that its place on the page is the viewport. */
const Card = ({ children = 'Card' }: { children?: ReactNode }) => (
  <div data-canvas-window="" style={{ position: 'absolute', width: 100, height: 100 }}>
    {children}
  </div>
)

test('the wheel moves the canvas and stores where it comes to rest, once', async () => {
  const { commits, place, mouse } = await openCanvas()
  // Both at once: a slow machine would take a pause between them for the end.
  await Promise.all([mouse.wheel(400, 300, { deltaX: 30, deltaY: 40 }), mouse.wheel(400, 300, { deltaY: 40 })])
  // The wheel's travel is subtracted: 40 + 40 pixels down put the world at y −80. One commit for
  // both events shows that they count as one gesture.
  await expect.poll(place).toEqual({ x: -30, y: -80, zoom: 1 })
  await expect.poll(() => commits).toEqual([{ x: -30, y: -80, zoom: 1 }])
})

test('a pinch keeps what lies under the pointer, and stops at the largest zoom', async () => {
  const { commits, navigation, mouse } = await openCanvas()
  // Ten pixels with Ctrl make a step of 10 × 0.01 = 0.1, hence zoom 1.1 from 1. The world point
  // (300, 200) stays under the pointer if x becomes 300 − 330 = −30 and y becomes 200 − 220 = −20.
  const pinch = (deltaY: number) => mouse.wheel(300, 200, { deltaY, ctrl: true })
  await pinch(-10)
  await expect.poll(() => commits).toHaveLength(1)
  const { x, y, zoom } = navigation().getViewport()
  expect(zoom).toBeCloseTo(1.1)
  expect([(300 - x) / zoom, (200 - y) / zoom]).toEqual([expect.closeTo(300), expect.closeTo(200)])

  navigation().navigateViewport({ ...HOME, zoom: maxCanvasZoom })
  await expect.poll(() => navigation().getDisplayedViewport().zoom).toBe(maxCanvasZoom)
  const onPreview = vi.fn()
  navigation().subscribeViewportPreview(onPreview)
  // This step is capped at 0.2 and can't go beyond the largest zoom, so it must neither draw nor
  // commit. The three commits are the first pinch, the jump to the largest zoom and the pinch
  // back.
  await pinch(-100)
  await pinch(10)
  await expect.poll(() => commits).toHaveLength(3)
  // The only move was the one back.
  expect(navigation().getViewport().zoom).toBeCloseTo(maxCanvasZoom / 1.1)
  expect(onPreview.mock.calls.every(([shown]) => shown.zoom < maxCanvasZoom)).toBe(true)
})

test('in pan mode a drag moves the canvas, also from a node, and a click only deselects', async () => {
  const onCanvasDeselect = vi.fn()
  const { commits, place, mouse } = await openCanvas({ onCanvasDeselect })
  // The point lies on the card, which reaches from 0 to 100, so the press begins on a node.
  // Without movement it deselects and commits nothing.
  await mouse.press(50, 50)
  await mouse.release(50, 50)
  expect(onCanvasDeselect).toHaveBeenCalledOnce()
  await mouse.press(50, 50)
  await mouse.move(150, 90)
  await mouse.move(250, 130)
  await expect.poll(place).toEqual({ x: 200, y: 80, zoom: 1 })
  // During the drag the owner hears nothing. The release commits at once, with the whole way from
  // (50, 50) to (250, 130).
  expect(commits).toEqual([])
  await mouse.release(250, 130)
  expect(commits).toEqual([{ x: 200, y: 80, zoom: 1 }])
})

test('a drag that the window interrupts keeps what it has moved', async () => {
  const { commits, place, mouse } = await openCanvas()
  await mouse.press(400, 300)
  await mouse.move(440, 300)
  await expect.poll(place).toMatchObject({ x: 40 })
  // Listeners run within dispatchEvent, so the commit is there without polling. The drag is over
  // from then on: the later move and release must neither shift the canvas nor commit a second
  // time.
  window.dispatchEvent(new Event('blur'))
  expect(commits).toEqual([{ x: 40, y: 0, zoom: 1 }])
  await mouse.move(500, 300)
  await mouse.release(500, 300)
  expect(place()).toMatchObject({ x: 40 })
  expect(commits).toHaveLength(1)
})

test('late echoes of its own moves don’t take the canvas back, and a change from outside does', async () => {
  const { commits, navigation, place, rerender } = await openCanvas({ viewport: HOME })
  const [first, second] = [10, 20].map((x) => ({ ...HOME, x }))
  for (const next of [first!, second!]) {
    navigation().previewViewport(next)
    navigation().commitViewport()
  }
  expect(commits).toEqual([first, second])
  // The owner lags behind: it hands back the start, then 10, then 20, while the surface already
  // stands at 20. None of these may pull it back.
  for (const viewport of [{ ...HOME }, first!, second!]) {
    await rerender({ viewport })
    expect(place()).toEqual(second)
  }
  // The echo of the last commit has arrived by now, so the same value 10 counts as a change from
  // outside and is followed.
  await rerender({ viewport: first! })
  expect(place()).toEqual(first)
})

test('a change from outside ends a gesture that is under way', async () => {
  const { commits, place, rerender, mouse } = await openCanvas({ viewport: HOME })
  await mouse.press(400, 300)
  await mouse.move(500, 300)
  // The new viewport differs from what the surface knows, so it wins over the drag, whose
  // remaining move and release have no effect and commit nothing.
  await rerender({ viewport: { ...HOME, y: 70 } })
  await mouse.move(600, 300)
  await mouse.release(600, 300)
  expect(place()).toEqual({ ...HOME, y: 70 })
  expect(commits).toEqual([])
})

test('an animated move can be taken over where it is', async () => {
  const { navigation, place, rerender, mouse } = await openCanvas()
  const shown: number[] = []
  navigation().subscribeViewportPreview(({ x }) => shown.push(x))
  await rerender({ focusTransitioning: true })
  navigation().navigateViewport({ ...HOME, x: 400 })
  // Waits for a drawn position strictly between start and target, which proves that the move is
  // animated and still running when the pointer presses.
  await expect.poll(() => shown.some((x) => x > 0 && x < 400)).toBe(true)
  await mouse.press(100, 300)
  await mouse.move(110, 300)
  const taken = navigation().getViewport().x
  expect(taken).toBeGreaterThan(0)
  await mouse.release(110, 300)
  await rerender({ focusTransitioning: false })
  expect(place().x).toBeCloseTo(navigation().getViewport().x)
  // A drag of 10 pixels taken over on the way to 400 can reach 410 at most. A larger value would
  // mean that the surface had jumped to the target before adding the drag.
  expect(Math.max(...shown)).toBeLessThanOrEqual(410)
})

test('what lay far from the screen can be reached as soon as a gesture brings it there', async () => {
  const far = (
    <>
      <Card />
      <div style={{ position: 'absolute', transform: 'translate(9000px, 5000px)' }}>
        <Card>Far</Card>
      </div>
    </>
  )
  const { navigation } = await openCanvas({ children: far })
  const middle = () => document.elementFromPoint(350, 350)?.textContent
  // The far card lies at (9000, 5000), so this viewport puts it at (300, 300) on the page, and the
  // point (350, 350) is its middle.
  navigation().previewViewport({ x: -8700, y: -4700, zoom: 1 })
  await expect.poll(() => navigation().getDisplayedViewport().x).toBe(-8700)
  navigation().commitViewport()
  // Asked directly after the commit and without polling: the content has to be hit by the pointer
  // at once, not a frame later.
  expect(middle()).toBe('Far')
})

test('a click with the middle button pastes into a text of the canvas, and not onto the canvas', async () => {
  await openCanvas({ children: <Card>{['Card', <input key="text" title="text" />]}</Card> })
  // dispatchEvent answers false if a listener called preventDefault. The grid's false therefore
  // means that pasting is held back, and the input's true that it is left alone.
  const isPasting = (selector: string) =>
    document.querySelector(selector)?.dispatchEvent(new MouseEvent('mouseup', { button: 1, bubbles: true, cancelable: true }))
  expect([isPasting('.canvas-grid'), isPasting('[title="text"]')]).toEqual([false, true])
})

test.each([
  { name: 'reaches what has come to lie under the pointer', isClaimed: false, expected: ['pointerdown', 'mousedown', 'pointerup'] },
  { name: 'is none of the mouse for whoever claims it', isClaimed: true, expected: ['pointerdown', 'pointerup'] },
])('a press right after the wheel $name', async ({ isClaimed, expected }) => {
  // The handlers note what reaches the button, in order. Claiming a press means preventDefault on
  // pointerdown, after which no mousedown may follow, though pointerup still does.
  const presses: string[] = []
  const note = (event: SyntheticEvent) => {
    presses.push(event.type)
    if (isClaimed) event.preventDefault()
  }
  const onBlankPointerDown = vi.fn()
  const button = (
    <button type="button" onPointerDown={note} onMouseDown={note} onPointerUp={note} style={{ width: 100, height: 100 }}>
      Play
    </button>
  )
  const { mouse, commits } = await openCanvas({ children: <Card>Card{button}</Card>, interactionMode: 'select', onBlankPointerDown })
  // The canvas doesn't come to rest by itself.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // Registered as a hook, so that real timers come back even if an expectation below fails.
  onTestFinished(() => void vi.useRealTimers())
  await mouse.wheel(300, 200, { deltaX: -250, deltaY: -150 })
  // While the canvas moves, the pointer hits a layer with this class and not the button. The wheel
  // shifts the world by (250, 150), which brings the card under the pointer at (300, 200).
  await expect.poll(() => document.elementFromPoint(300, 200)?.className).toContain('is-navigating')
  await mouse.press(300, 200)
  await mouse.release(300, 200)
  expect(presses).toEqual(expected)
  expect(onBlankPointerDown).not.toHaveBeenCalled()
  // The pause that ends a wheel gesture can't elapse with the timers held, so it is the press that
  // has ended it and committed.
  expect(commits).toEqual([{ x: 250, y: 150, zoom: 1 }])
})

test.each([
  { name: 'scrolls a list in a node', over: 'list', ctrl: false, moves: false },
  { name: 'zooms with Ctrl over a list', over: 'list', ctrl: true, moves: true },
  { name: 'moves over a panel of the canvas', over: 'own panel', ctrl: false, moves: true },
  { name: 'belongs to a panel with a surface of its own', over: 'other panel', ctrl: true, moves: false },
  { name: 'belongs to a popover', over: 'popover', ctrl: false, moves: false },
])('the wheel $name', async ({ over, ctrl, moves }) => {
  const { navigation } = await openCanvas({
    wheelSurfaceId: 'canvas',
    children: (
      <Card>
        Card
        <div title="list" style={{ height: 50, overflow: 'auto' }}>
          <div style={{ height: 500 }} />
        </div>
        <div title="popover" data-canvas-no-zoom="" />
      </Card>
    ),
  })
  // These panels lie outside the canvas root. Their wheel can reach the canvas only through the
  // listener on the document, which compares the surface ids.
  const panels = await render(
    <>
      <div title="own panel" data-infinite-canvas-wheel-surface="canvas" />
      <div title="other panel" data-infinite-canvas-wheel-surface="minimap" />
    </>,
  )
  const target = document.querySelector(`[title="${over}"]`)
  // A wheel made by script scrolls nothing by itself, so defaultPrevented is what tells whether
  // the canvas took it.
  const wheel = new WheelEvent('wheel', { deltaY: 40, ctrlKey: ctrl, bubbles: true, cancelable: true })
  target?.dispatchEvent(wheel)
  expect(wheel.defaultPrevented).toBe(moves)
  await expect.poll(() => isSameViewport(navigation().getViewport(), HOME)).toBe(!moves)
  await panels.unmount()
})
