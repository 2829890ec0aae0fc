/*
 * Puts three's transform handles on an object of the scene and reports when a drag starts and
 * ends. The controls live outside React: one effect builds them, adds their helper to the scene
 * and takes both away again.
 */
import { useThree } from '@react-three/fiber'
import { type RefObject, useEffect, useEffectEvent } from 'react'
import type { Object3D } from 'three'
import { TransformControls } from 'three/addons/controls/TransformControls.js'
import { EDITOR_ONLY } from './scene-tags'
import type { TransformMode } from './viewport-props'

interface TransformGizmoProps {
  target: RefObject<Object3D | null>
  mode: TransformMode
  /** Metres; free when null. */
  moveStep: number | null
  onStart: () => void
  onEnd: (hasChanged: boolean) => void
}

export function TransformGizmo({ target, mode, moveStep, onStart, onEnd }: TransformGizmoProps) {
  const get = useThree((state) => state.get)
  // As effect events the callbacks stay current without being dependencies; otherwise a new
  // callback would rebuild the controls in the middle of a drag.
  const start = useEffectEvent(onStart)
  const end = useEffectEvent(onEnd)
  useEffect(() => {
    const { camera, gl, scene, invalidate } = get()
    const controls = new TransformControls(camera, gl.domElement)
    Object.assign(controls, { mode, size: 0.82, translationSnap: moveStep, rotationSnap: Math.PI / 180, scaleSnap: 0.05 })
    // The target's ref has to be filled by the time this effect runs.
    controls.attach(target.current!)
    const helper = Object.assign(controls.getHelper(), { userData: EDITOR_ONLY })
    scene.add(helper)
    let hasChanged = false
    controls.addEventListener('change', () => invalidate())
    controls.addEventListener('objectChange', () => (hasChanged = true))
    // Cleared at each press, so a press without movement ends with `false`.
    controls.addEventListener('mouseDown', () => {
      hasChanged = false
      start()
    })
    controls.addEventListener('mouseUp', () => end(hasChanged))
    invalidate()
    return () => {
      // Removal in mid-drag brings no `mouseUp`, so the end is told here, as unchanged, to match
      // the start.
      if (controls.dragging) end(false)
      scene.remove(helper)
      controls.dispose()
      invalidate()
    }
  }, [get, target, mode, moveStep])
  return null
}
