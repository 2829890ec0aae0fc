import { type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'

/** By computer, how many of the canvases that it has written something has all of. */
export type CanvasVersion = Record<string, number>

export interface WrittenCanvas {
  hash: string
  version: CanvasVersion
}

/** What a computer has had of a project's folder. */
export interface CanvasHistory {
  /** The last canvas there that the store's has all of, by its hash. */
  canvas: string
  version: CanvasVersion
  /** The last canvases that it has written there, latest first. */
  written: WrittenCanvas[]
}

export function readCanvasHistory(value: unknown): CanvasHistory {
  const { canvas, version, written } = toRecord(value)
  const read = ({ hash, version: of }: JsonRecord) => (typeof hash === 'string' ? [{ hash, version: readCanvasVersion(of) }] : [])
  return { canvas: toText(canvas), version: readCanvasVersion(version), written: toList(written).map(toRecord).flatMap(read) }
}

export function readCanvasVersion(value: unknown): CanvasVersion {
  return Object.fromEntries(Object.entries(toRecord(value)).flatMap(([id, count]) => (typeof count === 'number' ? [[id, count]] : [])))
}
