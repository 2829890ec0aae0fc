import { type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'

/** By computer, how many of the documents that it has written something has all of. */
export type DocumentVersion = Record<string, number>

export interface WrittenVersion {
  hash: string
  version: DocumentVersion
}

/** What a computer has had of the canvas of a project, or of the file of a World, in a shared folder. */
export interface DocumentHistory {
  /** The last document there that the store's has all of, by its hash. */
  canvas: string
  version: DocumentVersion
  /** The last documents that it has written there, latest first. */
  written: WrittenVersion[]
}

export function readDocumentHistory(value: unknown): DocumentHistory {
  const { canvas, version, written } = toRecord(value)
  const read = ({ hash, version: of }: JsonRecord) => (typeof hash === 'string' ? [{ hash, version: readDocumentVersion(of) }] : [])
  return { canvas: toText(canvas), version: readDocumentVersion(version), written: toList(written).map(toRecord).flatMap(read) }
}

export function readDocumentVersion(value: unknown): DocumentVersion {
  return Object.fromEntries(Object.entries(toRecord(value)).flatMap(([id, count]) => (typeof count === 'number' ? [[id, count]] : [])))
}
