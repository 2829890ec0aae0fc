import { listOverwrittenWork, type OverwrittenWork } from '#schema/canvas/replaced-work/index'
import { isEqual } from '#schema/is-equal'
import { keepKnownParts } from '#schema/keep-known-parts'
import { isRecord, type JsonRecord, toList } from '#schema/record-reading'
import type { DocumentContent } from '../../../db'
import { runInSteps } from '../../../platform/run-in-steps'
import type { CanvasDocuments } from '../../canvas/canvas-documents'
import { withOwnGenerationOnly } from '../../packages/executable-generation'
import type { StoreCore } from '../../store-core'

/** A canvas from another device, made ready to take the place of the one that is here: for a large one, that takes seconds. */
export interface ArrivingCanvas {
  stored: JsonRecord | null
  /** Of the stored one. */
  version: { revision: number; updatedAt: string } | null
  document: JsonRecord
  overwritten: OverwrittenWork[]
  /** Where there is none yet. */
  content?: DocumentContent
}

const NODES_PER_STEP = 50

/** Undefined when the canvas that is here can't be read, or is changed meanwhile. */
export async function prepareArrivingCanvas(
  core: StoreCore,
  canvas: CanvasDocuments,
  projectId: string,
  arriving: JsonRecord,
): Promise<ArrivingCanvas | undefined> {
  const { projects, canvasDocuments } = core.repositories
  const version = canvasDocuments.getVersion(projectId)
  if (version && !projects.get(projectId)) return undefined
  try {
    if (version) await canvas.readAhead(projectId)
    const stored = version && canvas.peekCanvasDocument(projectId)
    const settled = await runInSteps(settleArrivingCanvas(arriving, stored, version))
    const content = stored ? undefined : await runInSteps(canvasDocuments.prepareContent(settled.document))
    if (isEqual(version, canvasDocuments.getVersion(projectId))) return { ...settled, ...(content && { content }) }
    if (content) canvasDocuments.discardContent(content)
    return undefined
  } catch {
    return undefined
  }
}

/** With what this device is generating, and without what the other is. It yields where there is time for other work. */
export function* settleArrivingCanvas(
  arriving: JsonRecord,
  stored: JsonRecord | null,
  version: ArrivingCanvas['version'],
): Generator<void, ArrivingCanvas> {
  const known = new Map(toList(stored?.windows).map((node) => [isRecord(node) ? node.id : undefined, node]))
  const document = yield* mapCanvas(arriving, (part, id) => {
    const former = id === undefined ? { ...stored, windows: [] } : known.get(id)
    return keepKnownParts(withOwnGenerationOnly(part, former), former)
  })
  const overwritten = stored ? listOverwrittenWork(stored, document) : []
  return { stored, version, document, overwritten }
}

/** A few nodes at a time. All else of the canvas is a part without an id. */
export function* mapCanvas(canvas: JsonRecord, change: (part: JsonRecord, id?: unknown) => JsonRecord): Generator<void, JsonRecord> {
  if (!Array.isArray(canvas.windows)) return change(canvas)
  const windows: unknown[] = []
  for (const node of canvas.windows) {
    windows.push(isRecord(node) ? change(node, node.id) : node)
    if (windows.length % NODES_PER_STEP === 0) yield
  }
  return { ...change({ ...canvas, windows: [] }), windows }
}
