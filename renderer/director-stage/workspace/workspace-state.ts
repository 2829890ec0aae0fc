import type { StoreApi } from 'zustand'
import type { DirectorStageCamera, DirectorStageData, DirectorStageObject, Vector3 } from '#schema/production/director-stage/director-stage'
import type { VideoAspectRatioId } from '#schema/production/shots/shot-generation-contract'
import type { DirectorStageCapture } from '#schema/production/director-stage/director-stage-capture'
import { evaluateCameraAtTime, evaluateObjectAtTime } from '#schema/production/director-stage/director-stage-evaluation'
import type { Translate } from '../../foundation/texts/i18n'
import type { DirectorStagePreviewExport } from '../persist-preview-video'
import type { StageTarget } from '../timeline/keyframes'
import type { DirectorStageViewportHandle, TransformMode } from '../viewport/viewport-props'

/** Where the stage is kept. The workspace has no copy, so every edit builds on whatever was written last, by anybody. */
export interface StageHost {
  /** The same object for as long as nothing has changed. */
  read: () => DirectorStageData
  /** What a new camera films in. */
  readFormat: () => VideoAspectRatioId
  subscribe: (listener: () => void) => () => void
  /** Writes of one step are undone together. False when refused. */
  write: (data: DirectorStageData, stepId: string) => boolean
  undo: () => unknown
  redo: () => unknown
  t: Translate
  onCapture: (captures: DirectorStageCapture[]) => Promise<void>
  onExportPreview: (preview: DirectorStagePreviewExport) => Promise<void>
}

/** What the workspace knows beside the stage. None of it is stored. */
export interface WorkspaceState {
  selected: StageTarget | undefined
  transformMode: TransformMode
  /** The playhead, in seconds. */
  timelineTime: number
  playing: boolean
  timelineOpen: boolean
  timelineHeight: number
  /** A path as it was drawn on the ground: while the pointer draws it, and while it waits to be confirmed. */
  path: { phase: 'drawing' | 'pending'; stroke: readonly Vector3[] } | undefined
  /** At most one for each camera. */
  pendingCaptures: readonly DirectorStageCapture[]
  capturing: boolean
  sending: boolean
  exportingPreview: boolean
  /** The last capture, sending or recording failed. */
  captureError: boolean
  capturePreview: { imageUrl: string; label: string } | undefined
  question: StageQuestion | undefined
  viewport: DirectorStageViewportHandle | undefined
}

/** What the user is asked to confirm. A capture without a time is the camera's pending one. */
export type StageQuestion =
  { kind: 'deleteObject' | 'deleteCamera' | 'clearPath' } | { kind: 'deleteCapture'; cameraId: string; capturedAt?: string }

export const FIRST_WORKSPACE_STATE: WorkspaceState = {
  selected: undefined,
  transformMode: 'translate',
  timelineTime: 0,
  playing: false,
  timelineOpen: false,
  timelineHeight: 220,
  path: undefined,
  pendingCaptures: [],
  capturing: false,
  sending: false,
  exportingPreview: false,
  captureError: false,
  capturePreview: undefined,
  question: undefined,
  viewport: undefined,
}

/** What all operations of the workspace build on. */
export interface SessionCore {
  host: StageHost
  get: StoreApi<WorkspaceState>['getState']
  set: (patch: Partial<WorkspaceState>) => void
  commit: (data: DirectorStageData) => boolean
  select: (target: StageTarget | undefined) => void
  seek: (time: number) => void
}

/** The target as the keyframes have it at that second. */
export function findPosed(
  data: DirectorStageData,
  target: StageTarget | undefined,
  time: number,
): { object?: DirectorStageObject; camera?: DirectorStageCamera } {
  const isTarget = ({ id }: { id: string }) => id === target?.id
  const object = target?.kind === 'object' && data.objects.find(isTarget)
  if (object) return { object: evaluateObjectAtTime(data, object, time) }
  const camera = target?.kind === 'camera' && data.cameras.find(isTarget)
  return camera ? { camera: evaluateCameraAtTime(data, camera, time) } : {}
}

/** A capture or a recording waits for the view to show its second, so nobody else may move the playhead meanwhile. */
export const holdsPlayhead = ({ capturing, exportingPreview }: WorkspaceState) => capturing || exportingPreview
