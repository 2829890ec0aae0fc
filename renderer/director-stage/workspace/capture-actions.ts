/*
 * Makes still captures and preview videos from the viewport, and hands them to the host. Captures
 * first wait in the workspace state as pending, and reach the host only when they are sent. The
 * three kinds of output run through one wrapper that keeps the busy flag and the error flag.
 * Stills and videos both stop playback and wait until the viewport shows the wanted time before
 * they take a picture.
 */
import type { DirectorStageCapture } from '#schema/production/director-stage/director-stage-capture'
import { evaluateCameraAtTime } from '#schema/production/director-stage/director-stage-evaluation'
import { createDirectorStageCameraState, createDirectorStagePreviewState } from '#schema/production/director-stage/director-stage-output'
import { appToast } from '../../foundation/toasts'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { recordPreviewVideo } from './record-preview-video'
import { holdsPlayhead, type SessionCore } from './workspace-state'

/** What turns the stage into pictures and videos. */
export function createCaptureActions({ host, get, set, commit, select }: SessionCore) {
  const { read, t } = host

  // The work's error ends here: it is logged and shown through captureError, and the caller's
  // promise still resolves. The next attempt of any kind clears that flag.
  async function attempt(busy: 'capturing' | 'sending' | 'exportingPreview', work: () => Promise<void>) {
    set({ [busy]: true, captureError: false })
    try {
      await work()
    } catch (error) {
      console.error('Director Stage output failed.', error)
      set({ captureError: true })
    } finally {
      set({ [busy]: false })
    }
  }

  const keepPending = (stays: (capture: DirectorStageCapture) => boolean) => set({ pendingCaptures: get().pendingCaptures.filter(stays) })

  return {
    captureCameras: async (ids: readonly string[]) => {
      const { viewport, timelineTime } = get()
      if (!viewport || holdsPlayhead(get()) || ids.length === 0) return
      set({ playing: false })
      await attempt('capturing', async () => {
        // The time was read before playback stopped, and this same value serves the wait, the
        // evaluation and the record, so the three agree.
        await viewport.whenShown(timelineTime)
        const data = read()
        const captures: DirectorStageCapture[] = []
        // Follows the order of the ids and drops those that no longer name a camera.
        for (const stored of ids.flatMap((id) => data.cameras.filter((camera) => camera.id === id))) {
          const camera = evaluateCameraAtTime(data, stored, timelineTime)
          captures.push({
            ...(await viewport.capture(camera)),
            cameraState: createDirectorStageCameraState(camera, timelineTime),
            cameraContentVersion: stored.contentVersion,
            timelineTime,
            capturedAt: new Date().toISOString(),
          })
        }
        if (!captures[0]) throw new Error('Director Stage camera is unavailable.')
        // Written only once all cameras are done, so a failure halfway leaves the earlier pending
        // ones as they were. With A and B pending, capturing B again gives A and the new B.
        set({ pendingCaptures: [...get().pendingCaptures.filter(({ cameraId }) => !ids.includes(cameraId)), ...captures] })
        select({ kind: 'camera', id: captures[0].cameraId })
      })
    },

    sendPending: async (capture: DirectorStageCapture) => {
      if (get().sending) return
      await attempt('sending', async () => {
        // If the host fails, the next step is skipped and the capture stays pending, ready to be
        // sent again.
        await host.onCapture([capture])
        // A newer one of the camera, taken meanwhile, is still to be sent.
        keepPending((pending) => pending !== capture)
        appToast.success(t('directorStage.capture.sent'))
      })
    },

    /** Without a time it is the pending one. The image node of a published one stays on the canvas. */
    deleteCapture: (cameraId: string, capturedAt: string | undefined) => {
      if (!capturedAt) return keepPending((pending) => pending.cameraId !== cameraId)
      commit({
        ...read(),
        captures: read().captures.filter((capture) => capture.cameraId !== cameraId || capture.capturedAt !== capturedAt),
      })
    },

    exportPreviewVideo: async () => {
      const { viewport, timelineTime } = get()
      // The camera, its movement and the exported stage state all come from this one reading, so
      // an edit made during the export does not mix into them.
      const snapshot = read()
      const camera = snapshot.cameras.find(({ id }) => id === snapshot.activeCameraId)
      if (!viewport || !camera || holdsPlayhead(get())) return
      set({ playing: false })
      await attempt('exportingPreview', async () => {
        // Recording moves the shared playhead through the whole timeline, so it is put back on
        // failure too, but not beyond the present end: from 8 s, with a timeline meanwhile cut to
        // 5 s, it lands on 5.
        try {
          const video = await recordPreviewVideo(snapshot.timeline.duration, async (time) => {
            set({ timelineTime: time })
            await viewport.whenShown(time)
            return viewport.captureFrame(evaluateCameraAtTime(snapshot, camera, time))
          })
          await host.onExportPreview({
            ...video,
            cameraId: camera.id,
            stageState: createDirectorStagePreviewState(snapshot, camera.id),
            outputTitle: interpolateMessage(t('directorStage.previewVideo.outputTitle'), { camera: camera.name }),
          })
          appToast.success(t('directorStage.previewVideo.sent'))
        } finally {
          // A workspace that was closed meanwhile opens at the start.
          set({ timelineTime: get().viewport ? Math.min(timelineTime, read().timeline.duration) : 0 })
        }
      })
    },
  }
}
