import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { CanvasMarquee } from './canvas-marquee'
import { CanvasSnapGuides } from './canvas-snap-guides'

async function placeOf(element: React.ReactNode) {
  const { container } = await render(<div style={{ position: 'fixed', inset: 0 }}>{element}</div>)
  const { x, y, width, height } = container.firstElementChild!.firstElementChild!.getBoundingClientRect()
  return [x, y, width, height]
}

test('guides and marquees lie where the canvas shows their points', async () => {
  const viewport = { x: 20, y: 0, zoom: 0.5 }
  const across = await placeOf(<CanvasSnapGuides guides={[{ axis: 'y', position: 60, start: 100, end: 300 }]} viewport={viewport} />)
  expect(across.slice(0, 3)).toEqual([70, 30, 100])
  const down = await placeOf(<CanvasSnapGuides guides={[{ axis: 'x', position: 60, start: 100, end: 300 }]} viewport={viewport} />)
  expect([down[0], down[1], down[3]]).toEqual([50, 50, 100])
  const upwards = { startScreen: { x: 200, y: 150 }, currentScreen: { x: 40, y: 50 } }
  expect(await placeOf(<CanvasMarquee selection={upwards} />)).toEqual([40, 50, 160, 100])
})
