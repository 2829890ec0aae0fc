import type { PerspectiveCamera } from 'three'
import { OrbitControls } from 'three/addons/controls/OrbitControls.js'
import type { DirectorStageCamera, DirectorStageCameraPose, DirectorStagePanorama } from '#schema/production/director-stage/director-stage'
import { aimCamera, cameraViewSignature, directorStageDisplayFov } from './camera-view'

const CAMERA_COMMIT_IDLE_MS = 180

export interface OrbitSettings {
  activeCamera?: DirectorStageCamera | undefined
  panorama?: DirectorStagePanorama | undefined
  /** Of the viewport. */
  aspect: number
  interactive: boolean
  onCommit?: ((cameraId: string, view: DirectorStageCameraPose) => void) | undefined
}

/** The viewport's camera: it follows the active stage camera, and tells it where the user has orbited to. */
export class StageOrbit {
  readonly #camera: PerspectiveCamera
  readonly #controls: OrbitControls
  readonly #redraw: () => void
  #settings: OrbitSettings = { aspect: 1, interactive: false }
  #appliedView: string | undefined
  #hasMoved = false
  #commitTimer: number | undefined
  #releaseFrame = 0
  #transform: 'none' | 'running' | 'just-ended' = 'none'

  constructor(camera: PerspectiveCamera, redraw: () => void) {
    this.#camera = camera
    this.#redraw = redraw
    this.#controls = Object.assign(new OrbitControls(camera), { minDistance: 1, maxDistance: 80 })
    this.#controls.target.set(0, 1, 0)
    this.#controls.addEventListener('start', () => clearTimeout(this.#commitTimer))
    this.#controls.addEventListener('end', () => this.#scheduleCameraViewCommit())
    this.#controls.addEventListener('change', () => {
      this.#hasMoved = true
      redraw()
    })
  }

  /** Answers how to stop. */
  connect(surface: HTMLElement): () => void {
    this.#controls.connect(surface)
    return () => {
      clearTimeout(this.#commitTimer)
      cancelAnimationFrame(this.#releaseFrame)
      this.#controls.disconnect()
    }
  }

  update(settings: OrbitSettings): void {
    const { activeCamera, aspect, interactive } = settings
    if (activeCamera?.id !== this.#settings.activeCamera?.id) this.#forgetGesture()
    this.#settings = settings
    this.#controls.enabled = interactive && this.#transform !== 'running'
    const view = activeCamera && cameraViewSignature(activeCamera, aspect)
    if (activeCamera && view !== this.#appliedView) {
      this.#camera.position.set(...activeCamera.position)
      this.#camera.fov = directorStageDisplayFov(activeCamera, aspect)
      this.#controls.target.set(...activeCamera.target)
    }
    this.#appliedView = view
    this.aim()
    this.#redraw()
  }

  /** Before every frame: the controls know no roll, and set the camera upright whenever they move it. */
  aim(): void {
    aimCamera(this.#camera, this.#controls.target, this.#settings.activeCamera?.roll ?? 0, this.#settings.panorama)
  }

  /** With the active camera's own field of view, never the widened one. */
  getCurrentView(): DirectorStageCameraPose {
    const { fov = this.#camera.fov, roll = 0 } = this.#settings.activeCamera ?? {}
    return { position: this.#camera.position.toArray(), target: this.#controls.target.toArray(), fov, roll }
  }

  /** Also for a frame afterwards: the release that ends a transform is the end of an orbit and a click too. */
  isTransforming = (): boolean => this.#transform !== 'none'

  setObjectTransforming = (on: boolean): void => {
    cancelAnimationFrame(this.#releaseFrame)
    this.#transform = on ? 'running' : 'just-ended'
    this.#controls.enabled = this.#settings.interactive && !on
    if (on) this.#forgetGesture()
    else this.#releaseFrame = requestAnimationFrame(() => (this.#transform = 'none'))
  }

  #forgetGesture() {
    clearTimeout(this.#commitTimer)
    this.#hasMoved = false
  }

  #scheduleCameraViewCommit() {
    const { activeCamera, interactive } = this.#settings
    // A mere click would otherwise put a keyframe on the camera.
    if (!activeCamera || !interactive || !this.#hasMoved || this.isTransforming()) return
    const view = this.getCurrentView()
    clearTimeout(this.#commitTimer)
    this.#commitTimer = window.setTimeout(() => {
      this.#hasMoved = false
      // When the same view comes back with the data, nothing jumps.
      this.#appliedView = cameraViewSignature({ ...activeCamera, ...view }, this.#settings.aspect)
      this.#settings.onCommit?.(activeCamera.id, view)
    }, CAMERA_COMMIT_IDLE_MS)
  }
}
