/*
 * Renders the frame in a browser and drives it with pointer events, to hold it to two rules: a
 * hover ends even while the ports are hidden, and a connection can finish on content that stops
 * pointer events. Both tests rerender the same frame with other props between the steps, so its
 * state carries over from one step to the next.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { CanvasWindowFrame } from './canvas-window-frame'
import { testMouse } from './test-mouse'

const ignore = () => {}
const CALLS = { onSelect: ignore, onBringToFront: ignore, onMove: ignore, onResize: ignore, onStartConnection: ignore }

test('a node that the pointer left while it had no ports shows none when it has them again', async () => {
  const node = createSampleWindow({ id: 'clip', x: 200, y: 0, width: 320, height: 180 })
  const frame = (renderConnectionControls: boolean) => (
    <CanvasWindowFrame {...CALLS} {...{ renderConnectionControls }} window={node} getZoom={() => 1} onCompleteConnection={ignore} />
  )
  const screen = await render(frame(true))
  const port = () => screen.container.querySelector('[data-connection-input]')
  const mouse = testMouse()
  await mouse.hover(300, 90)
  await expect.element(port()).toHaveClass('is-visible')
  await screen.rerender(frame(false))
  // The node spans y 0 to 180, so 500 lies outside and the leave comes while no ports are drawn.
  await mouse.hover(300, 500)
  await screen.rerender(frame(true))
  expect(port()).not.toHaveClass('is-visible')
})

test('a connection ends at a node whose content keeps the pointer for itself, and the content is not clicked', async () => {
  const onCompleteConnection = vi.fn()
  const play = vi.fn()
  const frame = (isConnecting: boolean) => (
    <CanvasWindowFrame
      {...CALLS}
      window={createSampleWindow({ id: 'clip', width: 320, height: 180 })}
      getZoom={() => 1}
      isConnecting={isConnecting}
      onCompleteConnection={onCompleteConnection}
    >
      <button type="button" onPointerUp={(event) => event.stopPropagation()} onClick={play}>
        Play
      </button>
    </CanvasWindowFrame>
  )
  const screen = await render(frame(true))
  const content = screen.getByRole('button', { name: 'Play' })
  // The button stops pointerup from bubbling, so the id can only arrive through the frame's
  // capture handler.
  await content.click()
  expect(onCompleteConnection).toHaveBeenCalledExactlyOnceWith('clip')
  expect(play).not.toHaveBeenCalled()

  await screen.rerender(frame(false))
  await content.click()
  // One call in total: the first click was swallowed, this one gets through.
  expect(play).toHaveBeenCalledOnce()
})
