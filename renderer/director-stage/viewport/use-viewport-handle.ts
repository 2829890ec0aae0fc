/*
 * Gives the viewport's owner a handle for reading the camera, finding ground points, waiting for a
 * time and taking captures. The handle is made once per mounted scene, while a small store carries
 * the latest data and time to it, so new props don't replace the handle. When the scene goes away
 * the store is marked as gone, and pending waits and later captures fail.
 */
import { useThree } from '@react-three/fiber'
import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useState } from 'react'
import type { PerspectiveCamera } from 'three'
import { createStore } from 'zustand'
import { PANORAMA_UNAVAILABLE } from '#schema/production/director-stage/director-stage-panorama'
import { hitStageLevel, rayThroughScreenPoint } from './camera-view'
import { captureStage, captureStageFrame, type ShownStage } from './capture-stage'
import { findStageGroup } from './scene-tags'
import type { StageOrbit } from './stage-orbit'
import type { DirectorStageViewportProps } from './viewport-props'

const VIEW_GONE = 'Director Stage camera scene is unavailable.'

/** Hands out one handle for as long as the scene is there. It works on whatever the scene shows when it is used. */
export function useViewportHandle(
  { data, timelineTime = 0, onHandleReady }: DirectorStageViewportProps,
  orbit: StageOrbit,
  panoramaLoadingRef: RefObject<Promise<boolean> | undefined>,
): void {
  const get = useThree((state) => state.get)
  const [shown] = useState(() => createStore(() => ({ data, timelineTime, isGone: false })))
  // Merges into the store and leaves `isGone` alone. Being a layout effect, it runs before the
  // effect below hands out the handle.
  useLayoutEffect(() => shown.setState({ data, timelineTime }), [shown, data, timelineTime])
  const tell = useEffectEvent<NonNullable<typeof onHandleReady>>((handle) => onHandleReady?.(handle))

  useEffect(() => {
    const { scene, gl, camera } = get()

    /** A picture without its backdrop would be a wrong reference. */
    async function readStage(): Promise<ShownStage> {
      // Just `false` is a failure; `undefined` means there is no panorama to wait for.
      if ((await panoramaLoadingRef.current) === false) throw new Error(PANORAMA_UNAVAILABLE)
      // Checked after the wait, since the view may have gone during it. The data is read
      // afterwards too, so the capture gets the newest.
      if (shown.getState().isGone) throw new Error(VIEW_GONE)
      return { scene, renderer: gl, data: shown.getState().data }
    }

    // The cleanup sets this to true, so an effect that runs again has to take it back.
    shown.setState({ isGone: false })
    tell({
      getCurrentView: () => orbit.getCurrentView(),
      screenPointToGround(clientX, clientY) {
        const stage = findStageGroup(scene)
        const ray = rayThroughScreenPoint(camera as PerspectiveCamera, gl.domElement, clientX, clientY)
        return stage && hitStageLevel(ray, stage, shown.getState().data.stage.groundHeight)?.toArray()
      },
      whenShown: (time) =>
        new Promise((resolve, reject) => {
          // Subscribed before the first check, because `check` calls `stop` and may do so at once.
          const stop = shown.subscribe(check)
          check()
          function check() {
            const { isGone, timelineTime: shownTime } = shown.getState()
            // The time has to match exactly: a wait for 2 goes on while the timeline steps from
            // 1.9 to 2.1.
            if (!isGone && shownTime !== time) return
            stop()
            if (isGone) reject(new Error(VIEW_GONE))
            else resolve()
          }
        }),
      capture: async (stageCamera) => captureStage(await readStage(), stageCamera),
      captureFrame: async (stageCamera, maximumDimension = 1280) =>
        captureStageFrame(await readStage(), stageCamera, false, maximumDimension),
    })
    return () => {
      // First, so that pending waits are rejected before the owner loses the handle.
      shown.setState({ isGone: true })
      tell(undefined)
    }
  }, [get, shown, orbit, panoramaLoadingRef])
}
