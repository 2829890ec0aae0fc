/*
 * Renders the connection lines beside a fullscreen dialog and watches whether the SVG's animations
 * are paused as that dialog opens and closes. The editor and the render plan are made once, so
 * only the dialog differs between the renders.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { createSampleConnection, createSampleWindow } from '#schema/canvas/sample-canvas'
import { Dialog, DialogTitle, FullscreenDialogContent } from '../../foundation/overlays'
import { I18nProvider } from '../../foundation/texts/i18n'
import { EditorContext } from '../editor/editor-context'
import { createTestEditor } from '../editor/test-editor'
import { createCanvasRenderPlan } from '../viewport/canvas-render-plan'
import { ConnectionLines } from './connection-lines'

test('the lights on connections stand still behind a dialog that covers the window, and then go on', async () => {
  const windows = [createSampleWindow({ id: 'story' }), createSampleWindow({ id: 'script', type: 'script' })]
  const editor = createTestEditor({ windows, connections: [createSampleConnection('story', 'script')] }, { selectedWindowId: 'script' })
  const { document } = editor.get()
  const plan = createCanvasRenderPlan({ ...document, viewportSize: { width: 800, height: 600 } })
  const draw = (isCovered: boolean) => (
    <I18nProvider>
      <EditorContext value={editor}>
        <ConnectionLines plan={plan} />
        <Dialog open={isCovered}>
          <FullscreenDialogContent aria-describedby={undefined}>
            <DialogTitle>Storyboard</DialogTitle>
          </FullscreenDialogContent>
        </Dialog>
      </EditorContext>
    </I18nProvider>
  )
  const screen = await render(draw(false))
  // The element is looked up once and asked again after each render, so the test also relies on
  // the same SVG staying in place.
  const lights = screen.container.querySelector<SVGSVGElement>('.canvas-connection-lights')!
  // Without a moving light, the checks for pausing would prove nothing.
  expect(lights.querySelector('animateTransform')).not.toBeNull()
  expect(lights.animationsPaused()).toBe(false)
  await screen.rerender(draw(true))
  // Polled, since the pause need not have happened by the time the render is done.
  await expect.poll(() => lights.animationsPaused()).toBe(true)
  await screen.rerender(draw(false))
  await expect.poll(() => lights.animationsPaused()).toBe(false)
})
