import { isRecord } from '../../record-reading'
import type { DirectorStageCamera, DirectorStageData } from './director-stage'
import type { VideoAspectRatioId } from '../shots/shot-generation-contract'

/**
 * Tells a camera's view at a timeline time: a capture whose view has changed meanwhile has another state. The camera is
 * passed as posed at that time.
 */
export function createDirectorStageCameraState(camera: DirectorStageCamera, time = 0): string {
  const { position, target, roll, fov, aspectRatioId } = camera
  return JSON.stringify({ time, position, target, roll, fov, aspectRatioId })
}

/** Tells everything that a preview video of a camera shows, as JSON; `objects` holds the stage's objects. */
export function createDirectorStagePreviewState(data: DirectorStageData, cameraId: string): string {
  const { gridVisible: _grid, snapToGrid: _snap, labelsVisible: _labels, ...stage } = data.stage
  const camera = data.cameras.find(({ id }) => id === cameraId)
  return JSON.stringify({
    stage,
    objects: data.objects,
    camera: camera && createDirectorStageCameraState(camera),
    duration: data.timeline.duration,
    keyframes: data.timeline.keyframes.filter(({ kind, targetId }) => kind === 'object' || targetId === cameraId),
  })
}

export function directorStageAspectRatioValue(aspectRatioId: VideoAspectRatioId): number {
  const [width = 16, height = 9] = aspectRatioId.split(':').map(Number)
  return width / height
}

/** The longer side takes the largest dimension; the shorter one is even, as video encoders want it. */
export function directorStageCaptureSize(aspectRatioId: VideoAspectRatioId, largestDimension: number): { width: number; height: number } {
  const ratio = directorStageAspectRatioValue(aspectRatioId)
  const shorter = Math.round((largestDimension * Math.min(ratio, 1 / ratio)) / 2) * 2
  return ratio >= 1 ? { width: largestDimension, height: shorter } : { width: shorter, height: largestDimension }
}

/**
 * Whether an image node is the one that a camera's captures go to. A copy of that node isn't: its source still names
 * the node it was copied from.
 */
export function isDirectorStageCanonicalCameraOutput(
  generationSource: unknown,
  outputWindowId: string,
  stageWindowId: string,
  cameraId: string,
): boolean {
  if (!isDirectorStageCameraOutput(generationSource, stageWindowId, cameraId)) return false
  return (generationSource.directorStageOutputWindowId ?? outputWindowId) === outputWindowId
}

function isDirectorStageCameraOutput(
  generationSource: unknown,
  stageWindowId: string,
  cameraId: string,
): generationSource is Record<string, unknown> {
  return (
    isRecord(generationSource) &&
    generationSource.sourceKind === 'director_stage' &&
    generationSource.directorStageWindowId === stageWindowId &&
    generationSource.cameraId === cameraId
  )
}
