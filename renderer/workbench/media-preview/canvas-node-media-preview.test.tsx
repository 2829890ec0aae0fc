/*
 * Runs the media preview in a real browser with a real clip, from stepping and capturing frames to
 * closing. Each test renders through open, which fixes the window size and the place the preview
 * grows from, and hands back a spy for onClosed. Tests that need frame data provide a local store
 * before they open the preview. Most expectations are polled, because frames, playback and
 * movements arrive over time.
 */
import type { ReactNode } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { CapturedVideoFrame, VideoFrameMetadata } from '#bridge/local-store/media'
import clip from '../../control-gallery/harbour.webm'
import { TooltipProvider } from '../../foundation/overlays'
import { I18nProvider } from '../../foundation/texts/i18n'
import { provideLocalStore } from '../../library/test-bridge'
import { CanvasNodeMediaPreview, type CanvasNodeMediaPreviewProps } from './canvas-node-media-preview'

/**
 * The numbers agree with each other: 4 seconds at 15 frames are 60 frames, so indexes run from 0
 * to 59 and labels from 1 to 60.
 */
const METADATA: VideoFrameMetadata = {
  width: 640,
  height: 360,
  durationSeconds: 4,
  frameRate: 15,
  frameRateSource: 'fallback',
  frameCount: 60,
}
/**
 * The cast lets the tests leave out the other fields of a captured frame.
 */
const captured = (frameIndex: number) => ({ frameIndex, metadata: METADATA }) as CapturedVideoFrame

/**
 * Fields in preview override the defaults one by one. Other props are spread last, so an onClosed
 * passed in would replace the returned spy.
 */
async function open({ preview, ...props }: Partial<CanvasNodeMediaPreviewProps> = {}) {
  // The expected width of the open panel is worked out from these 1200 pixels.
  await page.viewport(1200, 800)
  const onClosed = vi.fn()
  const anchorRect = { left: 100, top: 100, width: 200, height: 120 }
  // The blob hash alone doesn't bring up the frame inspector; onFrameCaptured has to be passed as
  // well. Without it the same details open the plain player.
  const details = {
    kind: 'video' as const,
    src: clip,
    title: 'Shot 04',
    windowId: 'shot',
    videoBlobHash: 'sha256:1',
    anchorRect,
    ...preview,
  }
  const screen = await render(<CanvasNodeMediaPreview preview={details} onClosed={onClosed} {...props} />, {
    wrapper: ({ children }: { children: ReactNode }) => (
      <I18nProvider>
        <TooltipProvider>{children}</TooltipProvider>
      </I18nProvider>
    ),
  })
  return { screen, onClosed, panel: screen.getByRole('region', { name: 'Shot 04' }) }
}

test('a video is stepped frame by frame, and the frame that is shown becomes a node', async () => {
  const extractVideoFrame = vi.fn(async ({ frameIndex }: { frameIndex: number }) => captured(frameIndex))
  provideLocalStore({ getVideoFrameMetadata: async () => METADATA, extractVideoFrame })
  // The wider return type allows the null that is returned further down.
  const onFrameCaptured = vi.fn((): string | null => 'frame-node')
  const { screen } = await open({ onFrameCaptured })
  await expect.element(screen.getByText('Frame 1 / 60 · ~15 fps')).toBeVisible()
  // Stepping back from the first frame must stay there. The key needs no click before it, as the
  // preview takes the focus when it mounts.
  await userEvent.keyboard('{ArrowLeft}')
  await expect.element(screen.getByText('Frame 1 / 60')).toBeVisible()
  await userEvent.keyboard('{ArrowRight}{ArrowRight}')
  await expect.element(screen.getByText('Frame 3 / 60')).toBeVisible()
  // Frame 3 has index 2, and 2 / 15 of a second is 0.133.
  await expect.element(screen.getByText('00:00:00.133')).toBeVisible()
  // The middle of the frame: at its beginning, the player may still show the one before.
  expect(document.querySelector('video')?.currentTime).toBeCloseTo(2.5 / 15, 4)

  await userEvent.click(screen.getByRole('button', { name: 'Capture frame' }))
  // The store counts from 0 where the label counts from 1, so frame 3 is asked for as 2.
  expect(extractVideoFrame).toHaveBeenCalledExactlyOnceWith({ videoBlobHash: 'sha256:1', frameIndex: 2 })
  await expect.element(screen.getByRole('status')).toHaveTextContent('Added to the canvas · Frame 3')
  await userEvent.keyboard('{ArrowLeft}')
  await expect.element(screen.getByText('Frame 2 / 60')).toBeVisible()
  // The frame is still extracted, but null from the handler must be reported as a failure, too.
  onFrameCaptured.mockReturnValue(null)
  await userEvent.click(screen.getByRole('button', { name: 'Capture frame' }))
  await expect.element(screen.getByRole('status')).toHaveTextContent('could not be captured')
  // Going to another frame clears the message, which was about the frame before.
  await userEvent.click(screen.getByRole('button', { name: 'Next frame' }))
  await expect.element(screen.getByRole('status')).toBeEmptyDOMElement()
})

test('from its last frame a video plays from the start', async () => {
  provideLocalStore({ getVideoFrameMetadata: async () => METADATA })
  const { screen } = await open({ onFrameCaptured: () => null })
  await expect.element(screen.getByText('Frame 1 / 60')).toBeVisible()
  ;(screen.getByRole('slider').element() as HTMLElement).focus()
  await userEvent.keyboard('{End}')
  await expect.element(screen.getByText('Frame 60 / 60')).toBeVisible()
  // The disabled button confirms that no frame follows, so playing on from here would have nothing
  // to show.
  await expect.element(screen.getByRole('button', { name: 'Next frame' })).toBeDisabled()
  ;(screen.getByRole('group').element() as HTMLElement).focus()
  await userEvent.keyboard(' ')
  await expect.element(screen.getByRole('button', { name: 'Pause' })).toBeVisible()
  // The last frame begins at 59 / 15, about 3.93 seconds, so a time below 3 shows that playback
  // went back.
  await vi.waitFor(() => expect(document.querySelector('video')?.currentTime).toBeLessThan(3))
})

test('a video whose frames cannot be read still plays', async () => {
  // No local store is provided here, while the handler is passed so that the frame inspector is
  // still chosen.
  const { screen } = await open({ onFrameCaptured: () => null })
  await expect.element(screen.getByRole('status')).toHaveTextContent('could not be read')
  await expect.element(screen.getByRole('button', { name: 'Capture frame' })).toBeDisabled()
  await userEvent.click(screen.getByRole('button', { name: 'Play' }))
  await expect.element(screen.getByRole('button', { name: 'Pause' })).toBeVisible()
})

test('a video that nobody captures from opens in the player', async () => {
  const { screen } = await open()
  await expect.element(screen.getByRole('slider', { name: 'Position' })).toBeVisible()
  // This check doesn't wait, so it comes after the slider has appeared; before that, a missing
  // button would prove nothing.
  expect(screen.getByRole('button', { name: 'Capture frame' }).elements()).toEqual([])
})

test('the preview grows out of its node and shrinks back to where the node is then', async () => {
  const node = document.createElement('div')
  // The place and size differ from anchorRect on purpose: the end position then tells whether the
  // node was measured again on closing.
  node.innerHTML = '<div data-window-content style="position:fixed;left:700px;top:300px;width:160px;height:90px"></div>'
  // These become data-canvas-window and data-node-id, and the id matches the windowId of the
  // preview.
  Object.assign(node.dataset, { canvasWindow: '', nodeId: 'shot' })
  document.body.append(node)
  // The node is added outside the rendered tree, so the test has to remove it itself.
  onTestFinished(() => node.remove())
  const { onClosed, panel } = await open()
  const widthOf = () => panel.element().getBoundingClientRect().width
  // The panel still has the width of anchorRect, since it expands only after two animation frames.
  expect(widthOf()).toBe(200)
  await vi.waitFor(() => expect(widthOf()).toBe(1200 - 224))
  await userEvent.keyboard('{Escape}')
  // As on a busy machine.
  for (const movement of panel.element().getAnimations()) movement.updatePlaybackRate(0.2)
  // At a fifth of the speed the way back takes five times as long, and onClosed has to wait for
  // it.
  await vi.waitFor(() => expect(onClosed).toHaveBeenCalledOnce())
  // The spy doesn't take the preview away, so its final place can still be measured.
  const { left, top, width } = panel.element().getBoundingClientRect()
  expect([left, top, width].map(Math.round)).toEqual([700, 300, 160])
})

/**
 * In both cases the closing movement doesn't run to its end, so waiting for that alone would leave
 * the preview open. prepare acts before Escape, end after it.
 */
const unfinished = [
  { name: 'is cut short', end: (panel: HTMLElement) => panel.getAnimations().forEach((movement) => movement.cancel()) },
  { name: 'never begins', prepare: (panel: HTMLElement) => panel.style.setProperty('transition', 'none') },
]
for (const { name, prepare, end } of unfinished) {
  test(`a closing preview whose movement ${name} doesn't stay`, async () => {
    const { onClosed, panel } = await open()
    // Escape is ignored until the stage is open, so pressing it earlier would close nothing.
    await expect.element(panel).toHaveAttribute('data-expanded', 'true')
    const element = panel.element() as HTMLElement
    prepare?.(element)
    await userEvent.keyboard('{Escape}')
    // Cancelling after Escape hits the closing movement; done earlier, it would only cut the
    // opening short.
    end?.(element)
    await vi.waitFor(() => expect(onClosed).toHaveBeenCalledOnce())
  })
}
