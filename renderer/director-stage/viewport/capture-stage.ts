/*
 * Takes still pictures of the stage through a stage camera, apart from what the screen shows. The
 * scene is drawn into an off-screen target with the editor's helpers hidden, its pixels are read
 * back, turned upright and put on a new 2D canvas, and labels are painted on top if wanted. The
 * picture is then handed over as a canvas or as a PNG data URL. The renderer and the scene are
 * those of the live view, so their state is put back after each render.
 */
import { PerspectiveCamera, type Scene, SRGBColorSpace, Vector3, type WebGLRenderer, WebGLRenderTarget } from 'three'
import type { DirectorStageCamera, DirectorStageData } from '#schema/production/director-stage/director-stage'
import { directorStageCaptureSize } from '#schema/production/director-stage/director-stage-output'
import { aimCamera, NEAR_PLANE } from './camera-view'
import { drawStageObjectAnnotations } from './capture-annotations'
import { findStageGroup, hideEditorOnly } from './scene-tags'
import type { DirectorStageFrame, DirectorStagePicture } from './viewport-props'

export const CONTEXT_LOST = 'Director Stage WebGL context was lost.'

const PICTURE_DIMENSION = 1920

export interface ShownStage {
  scene: Scene
  renderer: WebGLRenderer
  data: DirectorStageData
}

export function captureStage(shown: ShownStage, camera: DirectorStageCamera): DirectorStagePicture {
  const { canvas, ...frame } = captureStageFrame(shown, camera, shown.data.stage.labelsVisible, PICTURE_DIMENSION)
  return { ...frame, dataUrl: canvas.toDataURL('image/png') }
}

export function captureStageFrame(
  { scene, renderer, data }: ShownStage,
  stageCamera: DirectorStageCamera,
  withLabels: boolean,
  maximumDimension: number,
): DirectorStageFrame {
  const stage = findStageGroup(scene)
  if (!stage) throw new Error('Director Stage camera scene is unavailable.')
  const { width, height } = directorStageCaptureSize(stageCamera.aspectRatioId, maximumDimension)
  const camera = new PerspectiveCamera(stageCamera.fov, width / height, NEAR_PLANE)
  camera.position.set(...stageCamera.position)
  aimCamera(camera, new Vector3(...stageCamera.target), stageCamera.roll, data.stage.panorama)
  // This has to come before the labels: the render also brings the matrices of this parentless
  // camera up to date, and the labels are projected through them.
  const pixels = renderOffScreen(renderer, scene, camera, width, height)

  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d', { willReadFrequently: true })
  if (!context) throw new Error('Director Stage capture canvas is unavailable.')
  const image = turnUpright(pixels, width, height)
  // Without a background the picture can be partly transparent, and its blended colours are
  // already multiplied by alpha. ImageData expects them unmultiplied.
  if (!scene.background) undoPremultiplying(image.data)
  context.putImageData(image, 0, 0)
  // Labels come last, since putImageData replaces what is on the canvas instead of blending with
  // it.
  if (withLabels) drawStageObjectAnnotations(context, stage, camera, data.objects)
  return { canvas, width, height, cameraId: stageCamera.id }
}

function renderOffScreen(renderer: WebGLRenderer, scene: Scene, camera: PerspectiveCamera, width: number, height: number): Uint8Array {
  const target = new WebGLRenderTarget(width, height, { samples: 4, colorSpace: SRGBColorSpace, internalFormat: 'RGBA8' })
  // The engine draws as it does for the screen only into a headset's target. Any other blends in linear light, and the
  // half-transparent ground would come out in another colour.
  Object.assign(target, { isXRRenderTarget: true })
  const before = renderer.getRenderTarget()
  const showAgain = hideEditorOnly(scene)
  try {
    renderer.setRenderTarget(target)
    renderer.render(scene, camera)
    const pixels = new Uint8Array(width * height * 4)
    renderer.readRenderTargetPixels(target, 0, 0, width, height, pixels)
    // Without a context all of this does nothing, and the picture would be empty.
    if (renderer.getContext().isContextLost()) throw new Error(CONTEXT_LOST)
    return pixels
  } finally {
    // Runs after a failure too; otherwise the live view would go on drawing into the target and
    // without its helpers.
    renderer.setRenderTarget(before)
    showAgain()
    target.dispose()
  }
}

/** WebGL counts rows from the bottom. */
function turnUpright(pixels: Uint8Array, width: number, height: number): ImageData {
  const image = new ImageData(width, height)
  // Four bytes a pixel. With a height of 3, row 0 is copied to row 2, and row 1 stays where it is.
  const rowBytes = width * 4
  for (let row = 0; row < height; row++)
    image.data.set(pixels.subarray(row * rowBytes, (row + 1) * rowBytes), (height - 1 - row) * rowBytes)
  return image
}

function undoPremultiplying(pixels: Uint8ClampedArray) {
  for (let start = 0; start < pixels.length; start += 4) {
    const alpha = pixels[start + 3]!
    // Alpha 0 would divide by zero, and 255 would change nothing.
    if (alpha === 0 || alpha === 255) continue
    // A stored 60 at alpha 128 becomes 119.53, which the clamped array rounds to 120.
    for (let channel = start; channel < start + 3; channel++) pixels[channel] = (pixels[channel]! * 255) / alpha
  }
}
