import { clamp, isOneOf, isRecord, type JsonRecord, numberOr, toList, toRecord } from '../../record-reading'
import {
  type DirectorStageActorPreset,
  type DirectorStagePalette,
  type DirectorStagePosePreset,
  type DirectorStagePrimitivePreset,
  isAspectRatioId,
  isPalette,
  isPosePreset,
  isPrimitivePreset,
  normalizeActorPreset,
} from './director-stage-presets'
import type { VideoAspectRatioId } from '../shots/shot-generation-contract'

export const DIRECTOR_STAGE_SCHEMA_VERSION = 2

/** x, y and z; y points up. Positions are in metres, rotations in radians. */
export type Vector3 = readonly [number, number, number]

/** A blocking set of mannequins, set pieces and cameras: the data of a "director-stage" canvas node. */
export interface DirectorStageData {
  schemaVersion: number
  worldId?: string
  stage: DirectorStageSettings
  objects: DirectorStageObject[]
  cameras: DirectorStageCamera[]
  activeCameraId?: string
  timeline: DirectorStageTimeline
  captures: DirectorStageCaptureEntry[]
}

/** How the whole set is placed and shown. */
export interface DirectorStageSettings {
  scale: number
  position: Vector3
  rotation: Vector3
  background: 'dark' | 'light' | 'transparent'
  gridVisible: boolean
  snapToGrid: boolean
  groundVisible: boolean
  groundOpacity: number
  groundHeight: number
  labelsVisible: boolean
  panorama?: DirectorStagePanorama
  unit: 'meter'
}

/** An image on the inside of a sphere around the set. */
export interface DirectorStagePanorama {
  imageUrl: string
  name: string
  rotation: number
  radius: number
  blobHash?: string
}

/** An actor has an `actorPreset`, a set piece a `primitivePreset`. */
export interface DirectorStageObject {
  id: string
  kind: 'actor' | 'primitive'
  name: string
  actorPreset?: DirectorStageActorPreset
  primitivePreset?: DirectorStagePrimitivePreset
  pose: DirectorStagePosePreset
  palette: DirectorStagePalette
  transform: DirectorStageTransform
  visible: boolean
  locked: boolean
  worldBinding?: DirectorStageWorldBinding
}

export interface DirectorStageTransform {
  position: Vector3
  /** Its y component is the yaw: 0 faces +z. */
  rotation: Vector3
  scale: Vector3
}

export interface DirectorStageWorldBinding {
  kind: 'character' | 'scene' | 'prop'
  entityId: string
  entityRevision?: number
}

/** What a camera sees, apart from its aspect ratio. */
export interface DirectorStageCameraPose {
  position: Vector3
  /** The point looked at. */
  target: Vector3
  roll: number
  /** The vertical field of view of the captured image, in degrees. */
  fov: number
}

export interface DirectorStageCamera extends DirectorStageCameraPose {
  id: string
  name: string
  aspectRatioId: VideoAspectRatioId
  /** Changes with everything that changes the camera's picture, so that older captures are told apart. */
  contentVersion: string
}

export interface DirectorStageTimeline {
  /** Seconds. */
  duration: number
  loop: boolean
  /** In time order. */
  keyframes: DirectorStageKeyframe[]
}

interface KeyframeTarget {
  id: string
  targetId: string
  time: number
}

export interface DirectorStageObjectKeyframe extends KeyframeTarget {
  kind: 'object'
  transform: DirectorStageTransform
  pose: DirectorStagePosePreset
}

export interface DirectorStageCameraKeyframe extends KeyframeTarget, DirectorStageCameraPose {
  kind: 'camera'
}

export type DirectorStageKeyframe = DirectorStageObjectKeyframe | DirectorStageCameraKeyframe

/** The latest published capture of a camera. */
export interface DirectorStageCaptureEntry {
  blobHash: string
  cameraId: string
  capturedAt: string
  width: number
  height: number
  /** The image node that shows the capture. */
  outputWindowId?: string
}

const ORIGIN: Vector3 = [0, 0, 0]

export function createInitialDirectorStageData(worldId?: string | null): DirectorStageData {
  return {
    schemaVersion: DIRECTOR_STAGE_SCHEMA_VERSION,
    ...(worldId && { worldId }),
    stage: normalizeSettings({}),
    objects: [],
    cameras: [],
    timeline: normalizeTimeline(undefined, [], []),
    captures: [],
  }
}

/** The stage in whatever a canvas node holds. The given world counts only for a stage that names none. */
export function normalizeDirectorStageData(value: unknown, worldId?: string | null): DirectorStageData {
  const initial = createInitialDirectorStageData(worldId)
  if (!isRecord(value)) return initial
  const objects = toList(value.objects).flatMap(normalizeObject)
  if (objects.length === 0) objects.push(...readLegacyCameraObjects(value.cameras))
  const cameras = toList(value.cameras).flatMap(normalizeCamera)
  const activeCameraId = cameras.find((camera) => camera.id === value.activeCameraId)?.id
  const storedCaptures = Array.isArray(value.captures) ? value.captures : [value.latestCapture]
  return {
    ...initial,
    ...(typeof value.worldId === 'string' && { worldId: value.worldId }),
    stage: normalizeSettings(toRecord(value.stage)),
    objects,
    cameras,
    ...(activeCameraId !== undefined && { activeCameraId }),
    timeline: normalizeTimeline(value.timeline, objects, cameras),
    captures: storedCaptures.flatMap((capture) => normalizeCapture(capture) ?? []),
  }
}

function normalizeTimeline(
  value: unknown,
  objects: readonly DirectorStageObject[],
  cameras: readonly DirectorStageCamera[],
): DirectorStageTimeline {
  const timeline = toRecord(value)
  const duration = clamp(numberOr(timeline.duration, 10), 1, 60)
  const objectIds = new Set(objects.map((object) => object.id))
  const cameraIds = new Set(cameras.map((camera) => camera.id))
  return {
    duration,
    loop: timeline.loop !== false,
    keyframes: toList(timeline.keyframes)
      .flatMap((keyframe) => normalizeKeyframe(keyframe, duration, objectIds, cameraIds))
      .sort((first, second) => first.time - second.time),
  }
}

/** One entry, or none for a value that is no object; so are the two below. */
function normalizeObject(value: unknown): DirectorStageObject[] {
  if (!isRecord(value) || typeof value.id !== 'string' || typeof value.name !== 'string') return []
  const worldBinding = normalizeWorldBinding(value.worldBinding)
  return [
    {
      id: value.id,
      name: value.name,
      ...(value.kind === 'primitive'
        ? { kind: 'primitive', primitivePreset: isPrimitivePreset(value.primitivePreset) ? value.primitivePreset : 'cube' }
        : { kind: 'actor', actorPreset: normalizeActorPreset(value.actorPreset) }),
      pose: normalizePose(value.pose),
      palette: isPalette(value.palette) ? value.palette : 'slate',
      transform: normalizeTransform(value.transform),
      visible: value.visible !== false,
      locked: value.locked === true,
      ...(worldBinding && { worldBinding }),
    },
  ]
}

function normalizeCamera(value: unknown): DirectorStageCamera[] {
  if (!isRecord(value) || typeof value.id !== 'string' || typeof value.name !== 'string') return []
  return [
    {
      id: value.id,
      name: value.name,
      ...normalizeCameraPose(value),
      aspectRatioId: isAspectRatioId(value.aspectRatioId) ? value.aspectRatioId : '16:9',
      contentVersion: typeof value.contentVersion === 'string' ? value.contentVersion : 'legacy',
    },
  ]
}

function normalizeKeyframe(
  value: unknown,
  duration: number,
  objectIds: ReadonlySet<string>,
  cameraIds: ReadonlySet<string>,
): DirectorStageKeyframe[] {
  if (!isRecord(value) || typeof value.id !== 'string' || typeof value.targetId !== 'string') return []
  const target = { id: value.id, targetId: value.targetId, time: clamp(numberOr(value.time, 0), 0, duration) }
  if (value.kind === 'object' && objectIds.has(value.targetId)) {
    return [{ kind: 'object', ...target, transform: normalizeTransform(value.transform), pose: normalizePose(value.pose) }]
  }
  return value.kind === 'camera' && cameraIds.has(value.targetId) ? [{ kind: 'camera', ...target, ...normalizeCameraPose(value) }] : []
}

export function normalizeTransform(value: unknown): DirectorStageTransform {
  const transform = toRecord(value)
  const [x, y, z] = normalizeVector3(transform.scale, [1, 1, 1])
  return {
    position: normalizeVector3(transform.position, ORIGIN),
    rotation: normalizeVector3(transform.rotation, ORIGIN),
    scale: [Math.max(x, 0.05), Math.max(y, 0.05), Math.max(z, 0.05)],
  }
}

function normalizeWorldBinding(value: unknown): DirectorStageWorldBinding | undefined {
  if (!isRecord(value) || typeof value.entityId !== 'string') return undefined
  if (!isOneOf(['character', 'scene', 'prop'], value.kind)) return undefined
  const { kind, entityId, entityRevision } = value
  const isRevision = typeof entityRevision === 'number' && Number.isSafeInteger(entityRevision) && entityRevision >= 0
  return { kind, entityId, ...(isRevision && { entityRevision }) }
}

function normalizePanorama(value: unknown): DirectorStagePanorama | undefined {
  if (!isRecord(value) || typeof value.imageUrl !== 'string' || typeof value.name !== 'string') return undefined
  return {
    imageUrl: value.imageUrl,
    name: value.name,
    rotation: numberOr(value.rotation, 0),
    radius: clamp(numberOr(value.radius, 60), 10, 500),
    ...(typeof value.blobHash === 'string' && { blobHash: value.blobHash }),
  }
}

function normalizeCapture(value: unknown): DirectorStageCaptureEntry | undefined {
  if (!isRecord(value)) return undefined
  const { blobHash, cameraId, capturedAt, outputWindowId } = value
  if (typeof blobHash !== 'string' || typeof cameraId !== 'string' || typeof capturedAt !== 'string') return undefined
  return {
    blobHash,
    cameraId,
    capturedAt,
    width: numberOr(value.width, 1920),
    height: numberOr(value.height, 1080),
    ...(typeof outputWindowId === 'string' && { outputWindowId }),
  }
}

function normalizeVector3(value: unknown, fallback: Vector3): Vector3 {
  if (!Array.isArray(value) || value.length !== 3 || !value.every(Number.isFinite)) return fallback
  const [x, y, z] = value as [number, number, number]
  return [x, y, z]
}

function normalizeSettings(stage: JsonRecord): DirectorStageSettings {
  const panorama = normalizePanorama(stage.panorama)
  return {
    scale: clamp(numberOr(stage.scale, 1), 0.1, 10),
    position: normalizeVector3(stage.position, ORIGIN),
    rotation: normalizeVector3(stage.rotation, ORIGIN),
    background: stage.background === 'light' || stage.background === 'transparent' ? stage.background : 'dark',
    gridVisible: stage.gridVisible !== false,
    snapToGrid: stage.snapToGrid !== false,
    groundVisible: stage.groundVisible !== false,
    groundOpacity: clamp(numberOr(stage.groundOpacity, 0.4), 0, 1),
    groundHeight: clamp(numberOr(stage.groundHeight, 0), -10, 10),
    labelsVisible: stage.labelsVisible !== false,
    ...(panorama && { panorama }),
    unit: 'meter',
  }
}

function normalizeCameraPose(value: JsonRecord): DirectorStageCameraPose {
  return {
    position: normalizeVector3(value.position, [7, 5, 7]),
    target: normalizeVector3(value.target, [0, 1, 0]),
    roll: clamp(numberOr(value.roll, 0), -Math.PI, Math.PI),
    fov: clamp(numberOr(value.fov, 45), 15, 120),
  }
}

function normalizePose(value: unknown): DirectorStagePosePreset {
  return isPosePreset(value) ? value : 'stand'
}

/** Older stages kept the objects with their cameras; the first list counts for the whole stage. */
function readLegacyCameraObjects(cameras: unknown): DirectorStageObject[] {
  const camera = toList(cameras).find((item) => Array.isArray(toRecord(item).sceneObjects))
  return toList(toRecord(camera).sceneObjects).flatMap(normalizeObject)
}
