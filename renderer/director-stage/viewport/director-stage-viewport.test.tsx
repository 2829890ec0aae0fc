/*
 * Runs the viewport in a real browser and checks it by pixels, by pointer drags and by what it
 * commits. The show helper mounts it in a box of 400 by 400 with a boundary around it, waits for
 * the handle, and offers a way to render again with other props. Tests then capture through the
 * handle or drag between points measured from the corner of that box, so their numbers depend on
 * its size and on the raised camera.
 */
import { StrictMode, Suspense } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { DirectorStageSettings } from '#schema/production/director-stage/director-stage'
import { createDirectorStageObject } from '#schema/production/director-stage/director-stage-editing'
import { I18nProvider } from '../../foundation/texts/i18n'
import { CAMERA, createTestStage } from '../test-stage'
import { DirectorStageRenderBoundary } from './director-stage-render-boundary'
import { DirectorStageViewport } from './director-stage-viewport'
import type { DirectorStageViewportHandle, DirectorStageViewportProps } from './viewport-props'

const CUBE = { ...createDirectorStageObject('primitive', 'cube', 0, 'Crate', 'rose'), id: 'cube' }
const HIGH_CAMERA = { ...CAMERA, position: [0, 4, 6], target: [0, 0, 0] } as const

/** A cube at the origin, seen from above through the active camera. */
function stageWith(settings: Partial<DirectorStageSettings> = {}) {
  const data = createTestStage({
    objects: [{ ...CUBE, transform: { ...CUBE.transform, position: [0, 0, 0] } }],
    cameras: [HIGH_CAMERA],
    activeCameraId: 'camera',
  })
  return { ...data, stage: { ...data.stage, ...settings } }
}

async function show(props: DirectorStageViewportProps) {
  // The page is larger than the box, so that the whole box lies within reach of the pointer.
  await page.viewport(500, 500)
  let handle: DirectorStageViewportHandle | undefined
  const view = (shown: DirectorStageViewportProps) => (
    <StrictMode>
      <I18nProvider>
        <div data-testid="view" style={{ width: 400, height: 400 }}>
          <DirectorStageRenderBoundary scope="test" fallback={(_, error) => String(error)}>
            <Suspense>
              <DirectorStageViewport {...shown} onHandleReady={(ready) => (handle = ready)} />
            </Suspense>
          </DirectorStageRenderBoundary>
        </div>
      </I18nProvider>
    </StrictMode>
  )
  const { rerender, container, unmount } = await render(view(props))
  return {
    handle: await vi.waitUntil(() => handle),
    container,
    unmount,
    update: (next: DirectorStageViewportProps) => rerender(view(next)),
  }
}

async function capturePixels(handle: DirectorStageViewportHandle) {
  // The longer side is limited to 160 pixels, and the coordinates used with this helper are pixels
  // of that small picture.
  const { canvas, width, height } = await handle.captureFrame(HIGH_CAMERA, 160)
  const context = canvas.getContext('2d')!
  // Joined into one string, so that two pictures can be compared with a single equality.
  return {
    all: context.getImageData(0, 0, width, height).data.join(),
    at: (x: number, y: number) => [...context.getImageData(x, y, 1, 1).data],
  }
}

function drag(from: [number, number], to: [number, number]) {
  const view = page.getByTestId('view')
  return userEvent.dragAndDrop(view, view, { sourcePosition: { x: from[0], y: from[1] }, targetPosition: { x: to[0], y: to[1] } })
}

test('a capture stands upright in the colours of the screen, without grid, ring, gizmo or path', async () => {
  // With ground and grid off, only the cube stands before the background, which gives the plain
  // grey expected below.
  const bare = { background: 'light', groundVisible: false, gridVisible: false } as const
  const { handle, update } = await show({ data: stageWith(bare) })
  const plain = await capturePixels(handle)
  expect(plain.at(80, 55)).toEqual([220, 220, 220, 255])
  // Red well above green marks the rose cube, higher up than the grey pixel. The two checks
  // together tell up from down.
  expect(plain.at(80, 33)[0]).toBeGreaterThan(plain.at(80, 33)[1]! + 50)
  // Everything added here belongs to the editor, so the second capture has to equal the first in
  // every byte.
  await update({
    data: stageWith({ ...bare, gridVisible: true }),
    selectedObjectId: 'cube',
    motionPathPoints: [
      [-2, 0, 1],
      [2, 0, 1],
    ],
    timelineTime: 1,
  })
  // Waits until the view reports timeline time 1, so that the capture isn't taken from the state
  // before the update.
  await handle.whenShown(1)
  expect((await capturePixels(handle)).all === plain.all).toBe(true)
})

test('a panorama from a foreign address is not asked for: the stage shows without it, and captures fail', async () => {
  // The address is on the page's own origin, and the browser's resource entries are searched for
  // it at the end: none means that it was never requested.
  const imageUrl = `${location.origin}/somebody-else.png`
  const { handle } = await show({ data: stageWith({ panorama: { imageUrl, name: 'Street', rotation: 0, radius: 60 } }) })
  await expect.element(page.getByRole('alert')).toBeVisible()
  await expect(handle.capture(HIGH_CAMERA)).rejects.toThrow('panorama could not be loaded')
  expect(performance.getEntriesByName(imageUrl)).toEqual([])
})

test('ground points are the stage’s own', async () => {
  const { handle, container } = await show({ data: stageWith({ scale: 2, groundHeight: 0.5 }) })
  const { left, top } = container.getBoundingClientRect()
  // The middle of the view looks from (0, 4, 6) towards the origin. The ground lies at 0.5 times
  // scale 2, so at world height 1, which the ray meets at z 1.5. Divided by the scale, that is
  // 0.75 in the stage's own measure.
  expect(handle.screenPointToGround(left + 200, top + 200)).toEqual([expect.closeTo(0), 0.5, expect.closeTo(0.75)])
})

test('dragging an object commits it on the grid and leaves the camera; orbiting commits the camera with its own field of view', async () => {
  const [onTransformCommit, onCameraViewCommit] = [vi.fn(), vi.fn()]
  await show({ data: stageWith(), onTransformCommit, onCameraViewCommit })
  await drag([200, 190], [251, 190])
  // The drag is 51 pixels to the right, well beyond the click slack. The result is a whole number
  // of 0.1 metre steps, and the height stays as it was.
  expect(onTransformCommit).toHaveBeenCalledExactlyOnceWith('cube', { ...CUBE.transform, position: [1.4, 0, expect.closeTo(0)] })
  // This one starts beside the cube, so it turns the camera instead of moving an object.
  await drag([50, 350], [100, 350])
  // Polled, because the camera's commit need not have arrived when the drag returns.
  await expect.poll(() => onCameraViewCommit.mock.calls).toMatchObject([['camera', { fov: 45, target: [0, 0, 0] }]])
  expect(onCameraViewCommit.mock.calls[0]![1].position[0]).toBeLessThan(-1)
})

test('an arrow of the gizmo moves along its axis only, and keeps the selection', async () => {
  const [onTransformCommit, onSelectObject] = [vi.fn(), vi.fn()]
  await show({ data: stageWith(), selectedObjectId: 'cube', onTransformCommit, onSelectObject })
  // The pointer also goes 30 pixels down, yet y and z must stay 0, since the arrow allows a single
  // axis.
  await drag([231, 200], [280, 230])
  expect(onTransformCommit).toHaveBeenCalledOnce()
  expect(onTransformCommit.mock.calls[0]![1].position).toEqual([expect.toSatisfy((x) => x > 0.5), 0, 0])
  expect(onSelectObject).not.toHaveBeenCalled()
})

test('a lost context reaches the boundary, and a view that has gone gives its context back', async () => {
  // The boundary logs the failure that this test causes, and the spy keeps that out of the output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Asking a canvas again for the same kind of context returns the existing one, so this reaches
  // the context the view draws with.
  const contextIn = (container: Element) => container.querySelector('canvas')!.getContext('webgl2')!
  const { container, handle } = await show({ data: stageWith() })
  contextIn(container).getExtension('WEBGL_lose_context')!.loseContext()
  await expect(handle.capture(HIGH_CAMERA)).rejects.toThrow()
  // The fallback prints the error as text, so finding the message proves that the loss was thrown
  // during a render.
  await expect.poll(() => container.textContent).toContain('Director Stage WebGL context was lost.')

  const second = await show({ data: stageWith() })
  const context = contextIn(second.container)
  await second.unmount()
  await expect.poll(() => context.isContextLost()).toBe(true)
})
