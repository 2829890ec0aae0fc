import { createRandomUuid } from '../../random-uuid'
import { clamp } from '../../record-reading'
import type {
  DirectorStageCamera,
  DirectorStageCameraKeyframe,
  DirectorStageCameraPose,
  DirectorStageData,
  DirectorStageKeyframe,
  DirectorStageObject,
  DirectorStageObjectKeyframe,
  DirectorStageTransform,
} from './director-stage'
import {
  type DirectorStageActorPreset,
  type DirectorStagePalette,
  type DirectorStagePrimitivePreset,
  isPrimitivePreset,
  normalizeActorPreset,
} from './director-stage-presets'
import type { VideoAspectRatioId } from '../shots/shot-generation-contract'

/** The current view of the 3D stage. */
export type DirectorStageCameraView = Omit<DirectorStageCameraPose, 'roll'> & { roll?: number }

export type DirectorStageIdPrefix = 'stage_object' | 'stage_camera' | 'stage_keyframe' | 'stage_content'

/** Keyframes of one target that are no further apart stand at the same time. */
export const KEYFRAME_TIME_TOLERANCE_SECONDS = 0.025

const OBJECTS_PER_ROW = 4
const OBJECT_SPACING_METERS = 1.5
const FIRST_COLUMN_X = -2.25
const COPY_OFFSET_METERS = 0.5

export function createDirectorStageId(prefix: DirectorStageIdPrefix): string {
  return `${prefix}_${createRandomUuid()}`
}

/** The index is the object's place in the grid where new objects stand. */
export function createDirectorStageObject(
  kind: DirectorStageObject['kind'],
  preset: DirectorStageActorPreset | DirectorStagePrimitivePreset,
  index: number,
  name: string,
  palette: DirectorStagePalette = kind === 'actor' ? 'blue' : 'slate',
): DirectorStageObject {
  const x = (index % OBJECTS_PER_ROW) * OBJECT_SPACING_METERS + FIRST_COLUMN_X
  const z = Math.floor(index / OBJECTS_PER_ROW) * OBJECT_SPACING_METERS
  return {
    id: createDirectorStageId('stage_object'),
    kind,
    name,
    ...(kind === 'actor'
      ? { actorPreset: normalizeActorPreset(preset) }
      : { primitivePreset: isPrimitivePreset(preset) ? preset : 'cube' }),
    pose: 'stand',
    palette,
    transform: { position: [x, 0, z], rotation: [0, 0, 0], scale: [1, 1, 1] },
    visible: true,
    locked: false,
  }
}

export function duplicateDirectorStageObject(source: DirectorStageObject, name: string): DirectorStageObject {
  return { ...source, id: createDirectorStageId('stage_object'), name, transform: moveAside(source.transform) }
}

/** Where the copy of something with that transform stands. */
export function moveAside(transform: DirectorStageTransform): DirectorStageTransform {
  const [x, y, z] = transform.position
  return { ...transform, position: [x + COPY_OFFSET_METERS, y, z + COPY_OFFSET_METERS] }
}

export function createDirectorStageCamera(
  view: DirectorStageCameraView,
  name: string,
  aspectRatioId: VideoAspectRatioId = '16:9',
): DirectorStageCamera {
  return {
    id: createDirectorStageId('stage_camera'),
    name,
    position: view.position,
    target: view.target,
    roll: clamp(view.roll ?? 0, -Math.PI, Math.PI),
    fov: clamp(view.fov, 15, 120),
    aspectRatioId,
    contentVersion: createDirectorStageId('stage_content'),
  }
}

export function createDirectorStageObjectKeyframe(object: DirectorStageObject, time: number): DirectorStageObjectKeyframe {
  const { id: targetId, transform, pose } = object
  return { id: createDirectorStageId('stage_keyframe'), kind: 'object', targetId, time, transform, pose }
}

export function createDirectorStageCameraKeyframe(camera: DirectorStageCamera, time: number): DirectorStageCameraKeyframe {
  const { id: targetId, position, target, roll, fov } = camera
  return { id: createDirectorStageId('stage_keyframe'), kind: 'camera', targetId, time, position, target, roll, fov }
}

/** The objects that the 3D view shows and the editor edits. */
export function getDirectorStageActiveSceneObjects(data: DirectorStageData): DirectorStageObject[] {
  return data.objects
}

/** `changed` is false only when the cameras still show the same, as after locking an object. */
export function updateDirectorStageActiveSceneObjects(
  data: DirectorStageData,
  objects: DirectorStageObject[],
  changed = true,
): DirectorStageData {
  const updated = { ...data, objects }
  return changed ? touchDirectorStageCameras(updated) : updated
}

/** Marks what every camera shows as changed, so that captures taken before are refused. */
export function touchDirectorStageCameras(data: DirectorStageData): DirectorStageData {
  const cameras = data.cameras.map((camera) => ({ ...camera, contentVersion: createDirectorStageId('stage_content') }))
  return { ...data, cameras }
}

/** The content version stays: a capture tells the camera's own view by its camera state. */
export function updateDirectorStageCamera(
  data: DirectorStageData,
  cameraId: string,
  patch: Partial<DirectorStageCamera>,
): DirectorStageData {
  return { ...data, cameras: data.cameras.map((camera) => (camera.id === cameraId ? { ...camera, ...patch } : camera)) }
}

export function hasTimelineKeyframeAtTime(
  keyframes: readonly DirectorStageKeyframe[],
  kind: DirectorStageKeyframe['kind'],
  targetId: string,
  time: number,
): boolean {
  return keyframes.some(
    (keyframe) =>
      keyframe.kind === kind && keyframe.targetId === targetId && Math.abs(keyframe.time - time) <= KEYFRAME_TIME_TOLERANCE_SECONDS,
  )
}

/** The stage of a copied canvas node: everything gets an id of its own, and the captures stay with the original. */
export function duplicateDirectorStageData(
  data: DirectorStageData,
  createId: (prefix: DirectorStageIdPrefix) => string = createDirectorStageId,
): DirectorStageData {
  const objectIds = new Map(data.objects.map(({ id }) => [id, createId('stage_object')]))
  const cameraIds = new Map(data.cameras.map(({ id }) => [id, createId('stage_camera')]))
  const { activeCameraId: sourceCameraId, ...stage } = data
  const activeCameraId = cameraIds.get(sourceCameraId ?? '')
  return {
    ...stage,
    objects: data.objects.map((object) => ({ ...object, id: objectIds.get(object.id) ?? object.id })),
    cameras: data.cameras.map((camera) => ({ ...camera, id: cameraIds.get(camera.id) ?? camera.id })),
    ...(activeCameraId !== undefined && { activeCameraId }),
    timeline: {
      ...data.timeline,
      keyframes: data.timeline.keyframes.flatMap((keyframe) => {
        const targetId = (keyframe.kind === 'object' ? objectIds : cameraIds).get(keyframe.targetId)
        return targetId === undefined ? [] : [{ ...keyframe, id: createId('stage_keyframe'), targetId }]
      }),
    },
    captures: [],
  }
}
