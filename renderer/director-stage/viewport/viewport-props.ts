import type {
  DirectorStageCamera,
  DirectorStageCameraPose,
  DirectorStageData,
  DirectorStageTransform,
  Vector3,
} from '#schema/production/director-stage/director-stage'

export type TransformMode = 'translate' | 'rotate' | 'scale'

export interface DirectorStageFrame {
  canvas: HTMLCanvasElement
  width: number
  height: number
  cameraId: string
}

export interface DirectorStagePicture extends Omit<DirectorStageFrame, 'canvas'> {
  dataUrl: string
}

/** Cameras and views are in the scene's coordinates; objects, paths and ground points are in the stage's. */
export interface DirectorStageViewportHandle {
  getCurrentView(): DirectorStageCameraPose
  screenPointToGround(clientX: number, clientY: number): Vector3 | undefined
  /** Settles when the scene stands at this second of the timeline. Fails when the view goes away first. */
  whenShown(timelineTime: number): Promise<void>
  /** A PNG of the scene as it stands, with labels if the stage shows them. */
  capture(camera: DirectorStageCamera): Promise<DirectorStagePicture>
  /** Never with labels. */
  captureFrame(camera: DirectorStageCamera, maximumDimension?: number): Promise<DirectorStageFrame>
}

export interface DirectorStageViewportProps {
  /** Drawn as it is: the caller evaluates the keyframes. */
  data: DirectorStageData
  interactive?: boolean
  quality?: 'editor' | 'preview'
  showLabels?: boolean
  /** Drives the actors' moving poses. */
  timelineTime?: number
  motionPathPoints?: readonly Vector3[]
  selectedObjectId?: string | undefined
  transformMode?: TransformMode
  onSelectObject?: (objectId: string | undefined) => void
  onTransformCommit?: (objectId: string, transform: DirectorStageTransform) => void
  onCameraViewCommit?: (cameraId: string, view: DirectorStageCameraPose) => void
  /** Gets nothing when the view goes away. */
  onHandleReady?: (handle: DirectorStageViewportHandle | undefined) => void
}
