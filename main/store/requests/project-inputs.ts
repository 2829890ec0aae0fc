import type { CanvasSaveOptions, ReplacedWorkKeeping } from '#bridge/local-store/projects'
import type { CanvasChanges } from '#schema/canvas/canvas-changes'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import type { JsonRecord } from '#schema/record-reading'
import { CANVAS_MEDIA_KINDS, CANVAS_MEDIA_SOURCES, type CanvasMediaVersionInput } from '#schema/records/canvas-media-version'
import {
  optionalFiniteNumber,
  optionalJsonObject,
  optionalString,
  optionalStringArray,
  requireArray,
  requireOneOf,
  requireRecord,
  requireString,
  requireStringArray,
  requireWholeNumber,
} from './argument-readers'

type Save = [projectId: string, document: JsonRecord, options: CanvasSaveOptions | undefined]

export function saveCanvasDocumentInput(projectId: unknown, document: unknown, options: unknown): Save {
  const canvas = requireRecord(document, 'Canvas document')
  return [requireString(projectId, 'Project id'), canvas, canvasDocumentSaveOptions(options)]
}

export function keepReplacedWorkInput(value: unknown): ReplacedWorkKeeping {
  const { projectId, name, work } = requireRecord(value, 'Replaced work')
  const { node, shotIds } = requireRecord(work, 'Replaced work')
  const [window] = readCanvasDocument({ windows: [requireRecord(node, 'Replaced work')] }, 'solo')?.windows ?? []
  if (!window) throw new Error('Replaced work must be that of a node.')
  return {
    projectId: requireString(projectId, 'Project id'),
    name: requireString(name, 'Name of the replaced work'),
    work: { node: window, ...(shotIds !== undefined && { shotIds: requireStringArray(shotIds, 'Shot ids must be strings.') }) },
  }
}

export function saveCanvasDocumentIfRevisionInput(
  projectId: unknown,
  document: unknown,
  expectedRevision: unknown,
  options: unknown,
): [projectId: string, document: JsonRecord, expectedRevision: number, options: CanvasSaveOptions | undefined] {
  const canvas = requireRecord(document, 'Canvas document')
  const revision = requireWholeNumber(expectedRevision, 'Expected canvas revision must be a non-negative integer.')
  return [requireString(projectId, 'Project id'), canvas, revision, canvasDocumentSaveOptions(options)]
}

const SAME_FIELDS = 'The fields that canvas nodes keep must be lists of names.'

export function saveCanvasChangesInput(
  projectId: unknown,
  changes: unknown,
  expectedRevision: unknown,
  options: unknown,
): [projectId: string, changes: CanvasChanges, expectedRevision: number, options: CanvasSaveOptions | undefined] {
  const { document, ids, sameFields } = requireRecord(changes, 'Canvas changes')
  const { windows, connections, groups } = requireRecord(ids, 'Ids of the canvas')
  return [
    requireString(projectId, 'Project id'),
    {
      document: requireCanvas(document, 'Canvas document'),
      ids: {
        windows: optionalStringArray(windows, 'Ids of the windows'),
        connections: optionalStringArray(connections, 'Ids of the connections'),
        groups: optionalStringArray(groups, 'Ids of the groups'),
      },
      sameFields:
        sameFields === undefined ? undefined : requireArray(sameFields, SAME_FIELDS).map((names) => requireStringArray(names, SAME_FIELDS)),
    },
    requireWholeNumber(expectedRevision, 'Expected canvas revision must be a non-negative integer.'),
    canvasDocumentSaveOptions(options),
  ]
}

export function mergeCanvasDocumentInput(
  projectId: unknown,
  document: unknown,
  base: unknown,
  options: unknown,
): [projectId: string, document: CanvasDocument, base: CanvasDocument | null, options: CanvasSaveOptions | undefined] {
  const canvas = requireCanvas(document, 'Canvas document')
  const known = base === undefined || base === null ? null : requireCanvas(base, 'Base of the canvas document')
  return [requireString(projectId, 'Project id'), canvas, known, canvasDocumentSaveOptions(options)]
}

function requireCanvas(value: unknown, label: string): CanvasDocument {
  const record = requireRecord(value, label)
  const canvas = readCanvasDocument(record, record.mode === 'collaboration' ? 'collaboration' : 'solo')
  if (!canvas) throw new Error(`${label} must have a list of windows.`)
  return canvas
}

function canvasDocumentSaveOptions(value: unknown): CanvasSaveOptions | undefined {
  if (value === undefined || value === null) return undefined
  const { updateProjectModifiedAt, inBackground } = requireRecord(value, 'Canvas document save options')
  if (updateProjectModifiedAt !== undefined && typeof updateProjectModifiedAt !== 'boolean') {
    throw new Error('Canvas document save option updateProjectModifiedAt must be a boolean.')
  }
  return { updateProjectModifiedAt, inBackground: inBackground === true }
}

export function upsertCanvasMediaVersionInput(value: unknown): CanvasMediaVersionInput {
  const input = requireRecord(value, 'Canvas media version')
  const mediaKind = requireOneOf(CANVAS_MEDIA_KINDS, requireString(input.mediaKind, 'Media kind'), 'Media kind must be image or video.')
  const source = requireOneOf(CANVAS_MEDIA_SOURCES, requireString(input.source, 'Media source'), 'Media source is invalid.')
  return {
    projectId: requireString(input.projectId, 'Project id'),
    windowId: requireString(input.windowId, 'Window id'),
    mediaKind,
    blobHash: requireString(input.blobHash, 'Blob hash'),
    source,
    mimeType: optionalString(input.mimeType, 'Mime type') ?? null,
    sizeBytes: optionalFiniteNumber(input.sizeBytes, 'Size bytes') ?? null,
    width: optionalFiniteNumber(input.width, 'Width') ?? null,
    height: optionalFiniteNumber(input.height, 'Height') ?? null,
    durationSeconds: optionalFiniteNumber(input.durationSeconds, 'Duration') ?? null,
    generationRunId: optionalString(input.generationRunId, 'Generation run id') ?? null,
    generationTaskId: optionalString(input.generationTaskId, 'Generation task id') ?? null,
    generationSnapshot: optionalJsonObject(input.generationSnapshot, 'Generation snapshot') ?? {},
    createdAt: requireString(input.createdAt, 'Created at'),
  }
}

export function activateCanvasMediaVersionInput(value: unknown): { projectId: string; windowId: string; versionId: string } {
  const input = requireRecord(value, 'Canvas media version activation')
  return {
    projectId: requireString(input.projectId, 'Project id'),
    windowId: requireString(input.windowId, 'Window id'),
    versionId: requireString(input.versionId, 'Version id'),
  }
}
