/*
 * Runs the navigation chrome in a real browser next to an actual canvas surface and checks what
 * gets stored when the map, the slider, the wheel or the keys are used. open() renders a small
 * workbench in which chrome and surface share one navigation ref, and it hands back locators
 * together with a spy. Input travels from a control through the link to the surface, whose
 * onViewportChange sets the state and calls the spy. Counting the spy's calls thus shows whether a
 * gesture is stored once. The last test takes the ref away, so that the chrome's own callbacks are
 * called instead.
 */
import { type ReactNode, useRef, useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import type { CanvasNavigation } from '#canvas/canvas-navigator'
import { InfiniteCanvas } from '#canvas/index'
import { TooltipProvider } from '../../foundation/overlays'
import { CanvasNavigationChrome, type CanvasNavigationChromeProps } from './canvas-navigation-chrome'

const labels = {
  minimapNavigate: 'Minimap',
  hideMinimap: 'Hide minimap',
  showMinimap: 'Show minimap',
  enableSnapToGrid: 'Snap',
  disableSnapToGrid: 'No snapping',
  zoom: 'Zoom',
}
/**
 * The chrome is told the same size that the surface's parent gets as its style, so the middle of
 * the screen is at 400, 300 in the sums below.
 */
const SIZE = { width: 800, height: 600 }
/**
 * As large as the screen: at zoom 1 and position 0, 0 the node and the visible part coincide, and
 * the map covers 800 × 600 plus its margin.
 */
const script = { id: 'script', type: 'script', x: 0, y: 0, width: 800, height: 600 }

/** The chrome over a real surface, which stores its viewport once a gesture has ended. */
function Workbench({ onStore, ...props }: Partial<CanvasNavigationChromeProps> & { onStore: (viewport: CanvasViewport) => void }) {
  const container = useRef<HTMLDivElement>(null)
  // Filled by the surface and read by the chrome, which comes first in the tree and so may find
  // null at its first layout effect.
  const navigation = useRef<CanvasNavigation>(null)
  const [viewport, setViewport] = useState({ x: 0, y: 0, zoom: 1 })
  return (
    <>
      <CanvasNavigationChrome
        navigationRef={navigation}
        windows={[script]}
        viewport={viewport}
        viewportSize={SIZE}
        snapToGridEnabled
        onToggleSnapToGrid={() => {}}
        onViewportChange={() => {}}
        onZoomChange={() => {}}
        labels={labels}
        {...props}
      />
      <div style={SIZE}>
        <InfiniteCanvas
          containerRef={container}
          navigationRef={navigation}
          viewport={viewport}
          onPointerMove={() => {}}
          onViewportChange={(next) => {
            // The stored viewport has to come back as a prop, as it would from a real owner.
            setViewport(next)
            onStore(next)
          }}
        />
      </div>
    </>
  )
}

const wrapper = ({ children }: { children: ReactNode }) => <TooltipProvider>{children}</TooltipProvider>

async function open(props: Partial<CanvasNavigationChromeProps> = {}) {
  // Leaves room for the whole 800 × 600 surface.
  await page.viewport(900, 700)
  const onStore = vi.fn<(viewport: CanvasViewport) => void>()
  const screen = await render(<Workbench {...props} onStore={onStore} />, { wrapper })
  // Names match by substring and regardless of case, so without exact "Hide minimap" would be
  // found too. Locators search only when used, which lets a test hold one for a map that isn't
  // there.
  return { screen, onStore, minimap: screen.getByRole('button', { name: 'Minimap', exact: true }), slider: screen.getByRole('slider') }
}

test('dragging on the minimap moves the canvas, which is stored once', async () => {
  const { minimap, onStore } = await open()
  const box = minimap.element().getBoundingClientRect()
  // The map is 198 pixels wide, so 99 is its middle across.
  const at = (dx: number) => ({ clientX: box.left + 99 + dx, clientY: box.top + 60, pointerId: 1, bubbles: true, button: 0 })
  const element = minimap.element() as HTMLElement
  // Dispatched events belong to no active pointer, for which the browser's own setPointerCapture
  // would throw and hasPointerCapture would say false.
  vi.spyOn(element, 'setPointerCapture').mockImplementation(() => {})
  vi.spyOn(element, 'hasPointerCapture').mockReturnValue(true)
  element.dispatchEvent(new PointerEvent('pointerdown', at(0)))
  element.dispatchEvent(new PointerEvent('pointermove', at(10)))
  // The map stands still under the pointer, so that the same distance always is the same distance.
  element.dispatchEvent(new PointerEvent('pointermove', at(20)))
  element.dispatchEvent(new PointerEvent('pointerup', at(20)))
  // A captured pointer that is released brings this event as well. The link's commit() returns
  // early when nothing is previewed, so a second end must not store again.
  element.dispatchEvent(new PointerEvent('lostpointercapture', at(20)))
  expect(onStore).toHaveBeenCalledOnce()
  // The height decides the scale. 32 is the margin on each side, 4 % of the longer side of 800, so
  // 98 / 664 is about 0.148 and 20 pixels on the map are about 135.5 units of the canvas.
  const scale = 98 / (600 + 2 * 32)
  expect(onStore.mock.lastCall?.[0].x).toBeCloseTo(-20 / scale, 0)
})

test('Enter on the minimap goes to its middle', async () => {
  // Node and screen now lie side by side from 0 to 1600, so the map's middle is at 800 and x
  // becomes 400 − 800 = −400.
  const { minimap, onStore } = await open({ windows: [{ ...script, x: 800 }] })
  ;(minimap.element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  expect(onStore).toHaveBeenCalledOnce()
  expect(onStore.mock.lastCall?.[0].x).toBeCloseTo(-400)
})

test('the slider zooms about the middle and follows the wheel over the minimap', async () => {
  const { screen, minimap, slider, onStore } = await open()
  await expect.element(slider).toHaveAttribute('aria-valuetext', '100%')
  ;(slider.element() as HTMLElement).focus()
  // The key stays down. The slider commits on key-up, blur or a cancelled pointer, so this first
  // store comes from the surface itself.
  await userEvent.keyboard('{ArrowRight>}')
  await vi.waitFor(() => expect(onStore).toHaveBeenCalledOnce())
  await userEvent.keyboard('{/ArrowRight}')
  // Letting go calls commit(), which must not store the same zoom a second time.
  expect(onStore).toHaveBeenCalledOnce()
  const { x, zoom } = onStore.mock.lastCall![0]
  expect(zoom).toBeGreaterThan(1)
  // World point 400 was at screen position 400 and has to stay there: x + 400 × zoom = 400.
  expect(x).toBeCloseTo(400 - 400 * zoom)

  const before = (slider.element() as HTMLInputElement).value
  // Must be cancelable, or preventDefault() would have no effect and defaultPrevented would stay
  // false. A negative deltaY zooms in.
  const wheel = new WheelEvent('wheel', { deltaY: -100, bubbles: true, cancelable: true })
  minimap.element().dispatchEvent(wheel)
  expect(wheel.defaultPrevented).toBe(true)
  // Nothing has touched the slider here; it moves because it is subscribed to the link.
  await vi.waitFor(() => expect(Number((slider.element() as HTMLInputElement).value)).toBeGreaterThan(Number(before)))
  await vi.waitFor(() => expect(onStore).toHaveBeenCalledTimes(2))
  await expect.element(screen.getByText(`${Math.round(onStore.mock.lastCall![0].zoom * 100)}%`)).toBeVisible()
})

test('the slider leaves the keys to the canvas once the mouse has moved it', async () => {
  const { slider, onStore } = await open()
  // Near the left end, far from the thumb at 100 %, so that the click changes the value.
  await userEvent.click(slider, { position: { x: 5, y: 8 } })
  await expect.element(slider).not.toHaveFocus()
  // Releasing the mouse blurs the slider and the blur commits; together they may store only once.
  expect(onStore).toHaveBeenCalledOnce()
})

test('a canvas without nodes has no minimap', async () => {
  const { screen, minimap, slider } = await open({ windows: [] })
  // elements() gives an empty list where element() would throw.
  expect(minimap.elements()).toEqual([])
  await expect.element(screen.getByRole('button', { name: 'Show minimap' })).toBeDisabled()
  await expect.element(slider).toBeEnabled()
})

test('without a surface the owner is asked', async () => {
  const onViewportChange = vi.fn()
  const onZoomChange = vi.fn()
  // An explicit undefined replaces the ref that Workbench passes, because the props are spread
  // last. The surface is still rendered, but the chrome doesn't know of it.
  const { minimap, slider } = await open({ navigationRef: undefined, onViewportChange, onZoomChange })
  ;(minimap.element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  expect(onViewportChange).toHaveBeenCalledOnce()
  ;(slider.element() as HTMLElement).focus()
  // Without a surface previewZoom() passes on the bare zoom and leaves the viewport to the owner.
  await userEvent.keyboard('{ArrowLeft}')
  expect(onZoomChange).toHaveBeenCalledOnce()
})
