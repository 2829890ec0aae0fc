/*
 * Mounts the canvas of the 3D view together with its overlay layer and the panorama warning. One
 * view object, made once per mounted component, holds the camera, the orbit, the overlays and a
 * redraw function, and so links the parts inside the canvas with those outside it. Frames are
 * drawn on demand, so whatever changes the scene by hand has to ask for a redraw. Rendering waits
 * for the mannequin model, and a lost WebGL context is thrown as an error.
 */
import { Canvas } from '@react-three/fiber'
import { TriangleAlert } from 'lucide-react'
import { use, useEffect, useRef, useState } from 'react'
import { PerspectiveCamera } from 'three'
import { useI18n } from '../../foundation/texts/i18n'
import { loadMannequinModel } from '../figure/mannequin-model'
import { NEAR_PLANE } from './camera-view'
import { CONTEXT_LOST } from './capture-stage'
import { DirectorStageScene } from './director-stage-scene'
import { createSceneOverlays, SceneOverlayLayer, SceneOverlaysContext } from './scene-overlays'
import { StageOrbit } from './stage-orbit'
import type { DirectorStageViewportProps } from './viewport-props'

/**
 * The drawing buffer needn't be preserved for captures, as these render into a target of their
 * own.
 */
const DIRECTOR_STAGE_GL = { antialias: true, alpha: true, preserveDrawingBuffer: false }
const DIRECTOR_STAGE_DPR: [number, number] = [1, 2]
const DIRECTOR_STAGE_PREVIEW_DPR = 1
/** By the layout's size, which neither the canvas's zoom nor a dialog's entrance changes. */
const MEASURING = { offsetSize: true, scroll: false }

// Starts loading as soon as the module is evaluated, so that the wait in the first render is
// shorter.
void loadMannequinModel()

/** The 3D view of a stage. It fills its container, and draws only when something has changed. */
export function DirectorStageViewport(props: DirectorStageViewportProps) {
  const { quality = 'editor', interactive = true, onSelectObject } = props
  const { t } = useI18n()
  // The first request only: an actor that tries again doesn't make the whole view wait.
  use(useState(loadMannequinModel)[0])
  // The initializer runs for the first render and its result is kept, so the orbit and the camera
  // survive later renders.
  const [view] = useState(createView)
  const [panoramaFailed, setPanoramaFailed] = useState(false)
  const canvasRef = useDirectorStageWebGlGuard()
  // Editor quality has shadows and follows the screen's pixel ratio between 1 and 2. Other
  // qualities draw at ratio 1 without shadows.
  const isEditor = quality === 'editor'
  return (
    <div className="relative size-full">
      <Canvas
        ref={canvasRef}
        frameloop="demand"
        flat
        camera={view.camera}
        gl={DIRECTOR_STAGE_GL}
        dpr={isEditor ? DIRECTOR_STAGE_DPR : DIRECTOR_STAGE_PREVIEW_DPR}
        shadows={isEditor && 'percentage'}
        resize={MEASURING}
        style={{ pointerEvents: interactive ? 'auto' : 'none' }}
        onCreated={({ invalidate }) => view.setRedraw(invalidate)}
        onPointerMissed={({ type }) => type === 'click' && !view.orbit.isTransforming() && onSelectObject?.(undefined)}
      >
        <SceneOverlaysContext value={view.overlays}>
          <DirectorStageScene {...props} orbit={view.orbit} onPanoramaFailedChange={setPanoramaFailed} />
        </SceneOverlaysContext>
      </Canvas>
      <SceneOverlayLayer overlays={view.overlays} onChange={view.redraw} />
      {panoramaFailed && interactive && (
        <p
          role="alert"
          className="absolute top-14 left-1/2 flex -translate-x-1/2 items-center gap-2 rounded-md bg-card2 px-3 py-2 text-fg-warn"
        >
          <TriangleAlert size={16} className="flex-none" />
          {t('directorStage.errors.panorama')}
        </p>
      )}
    </div>
  )
}

function createView() {
  const camera = new PerspectiveCamera(45, 1, NEAR_PLANE)
  camera.position.set(7, 5, 7)
  // Empty until the canvas has been created. The orbit and the overlays may ask for a redraw
  // before that, and such a call does nothing.
  let invalidate: (() => void) | undefined
  const redraw = () => invalidate?.()
  return {
    camera,
    redraw,
    setRedraw: (draw: () => void) => void (invalidate = draw),
    orbit: new StageOrbit(camera, redraw),
    overlays: createSceneOverlays(),
  }
}

/** Throws to the boundary around the view when the canvas loses its context, which would leave a dead picture. */
function useDirectorStageWebGlGuard() {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  const [isLost, setLost] = useState(false)
  useEffect(() => {
    // Kept in a variable, so that the cleanup removes the listener from the same element even if
    // the ref has changed by then.
    const canvas = canvasRef.current
    const lose = (event: Event) => {
      event.preventDefault()
      // An error thrown in an event listener wouldn't reach a React boundary. The state carries
      // the loss into the next render, which throws it.
      setLost(true)
    }
    canvas?.addEventListener('webglcontextlost', lose)
    return () => canvas?.removeEventListener('webglcontextlost', lose)
  }, [])
  if (isLost) throw new Error(CONTEXT_LOST)
  return canvasRef
}
