import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { CanvasWindowFrame } from './canvas-window-frame'

test('a connection ends at a node whose content keeps the pointer for itself, and the content is not clicked', async () => {
  const onCompleteConnection = vi.fn()
  const play = vi.fn()
  const ignore = () => {}
  const frame = (isConnecting: boolean) => (
    <CanvasWindowFrame
      window={createSampleWindow({ id: 'clip', width: 320, height: 180 })}
      getZoom={() => 1}
      isConnecting={isConnecting}
      onSelect={ignore}
      onBringToFront={ignore}
      onMove={ignore}
      onResize={ignore}
      onStartConnection={ignore}
      onCompleteConnection={onCompleteConnection}
    >
      <button type="button" onPointerUp={(event) => event.stopPropagation()} onClick={play}>
        Play
      </button>
    </CanvasWindowFrame>
  )
  const screen = await render(frame(true))
  const content = screen.getByRole('button', { name: 'Play' })
  await content.click()
  expect(onCompleteConnection).toHaveBeenCalledExactlyOnceWith('clip')
  expect(play).not.toHaveBeenCalled()

  await screen.rerender(frame(false))
  await content.click()
  expect(play).toHaveBeenCalledOnce()
})
