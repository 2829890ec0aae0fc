/*
 * Renders a stage into a page element and returns one picture per requested camera. The viewport
 * is mounted once, and its handle, once received, is used for all the captures. Pose and camera
 * data come from the same evaluation at time 0, so the pictures and the camera states sent with
 * them agree.
 */
import { Suspense } from 'react'
import { createRoot } from 'react-dom/client'
import type { DesktopRenderJob, DesktopRenderResult } from '#bridge/render-jobs'
import { failureMessage } from '#schema/generation/technical-message'
import type { DirectorStageCapture } from '#schema/production/director-stage/director-stage-capture'
import { evaluateDirectorStageDataAtTime } from '#schema/production/director-stage/director-stage-evaluation'
import { createDirectorStageCameraState } from '#schema/production/director-stage/director-stage-output'
import { I18nProvider } from '../../foundation/texts/i18n'
import { DirectorStageRenderBoundary } from '../viewport/director-stage-render-boundary'
import { DirectorStageViewport } from '../viewport/director-stage-viewport'
import type { DirectorStageViewportHandle } from '../viewport/viewport-props'

/** Captures the stage as it stands at the start of its timeline, which is what the receiver compares the captures with. */
export async function captureDirectorStage(
  { kind, data, cameraIds }: DesktopRenderJob<'capture_director_stage'>,
  root: HTMLElement,
  onViewFailure: (message: string) => void,
): Promise<DesktopRenderResult<'capture_director_stage'>> {
  const posed = evaluateDirectorStageDataAtTime(data, 0)
  // Resolves with the first handle; the call without one, made when the view goes away, is
  // ignored. The promise has no rejection of its own: an error while rendering is reported through
  // `onViewFailure`.
  const viewport = await new Promise<DirectorStageViewportHandle>((resolve) => {
    createRoot(root).render(
      <I18nProvider>
        <DirectorStageRenderBoundary scope="render worker" fallback={() => null} onError={(error) => onViewFailure(failureMessage(error))}>
          <Suspense>
            <DirectorStageViewport data={posed} onHandleReady={(handle) => handle && resolve(handle)} />
          </Suspense>
        </DirectorStageRenderBoundary>
      </I18nProvider>,
    )
  })
  const captures: DirectorStageCapture[] = []
  // One after the other, in the order asked for, and an id given twice is captured twice. An
  // unknown id fails the whole job, including the pictures already taken.
  for (const cameraId of cameraIds) {
    const camera = posed.cameras.find(({ id }) => id === cameraId)
    if (!camera) throw new Error(`Camera ${cameraId} was not found.`)
    const picture = await viewport.capture(camera)
    // Taken from the posed camera, which is the one that was captured, keyframes applied.
    captures.push({ ...picture, cameraState: createDirectorStageCameraState(camera), cameraContentVersion: camera.contentVersion })
  }
  return { kind, captures }
}
