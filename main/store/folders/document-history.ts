import { isRecord, type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'

export const COMPUTER_ID_KEY = 'local_workspace.computer.v1'
/** Before the id of a project or World. */
export const DOCUMENT_HISTORY_PREFIX = 'local_workspace.canvas_history.v1:'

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
  /** The document of another studio with which it has begun to tell, and when. Whoever has written that may be away. */
  found?: { hash: string; at: string }
  /** What the document was before this computer went on with it, as long as nobody else has what has become of it. */
  former?: JsonRecord
}

export function readDocumentHistory(value: unknown): DocumentHistory {
  const { canvas, version, written, found, former } = toRecord(value)
  const read = ({ hash, version: of }: JsonRecord) => (typeof hash === 'string' ? [{ hash, version: readDocumentVersion(of) }] : [])
  return {
    canvas: toText(canvas),
    version: readDocumentVersion(version),
    written: toList(written).map(toRecord).flatMap(read),
    ...(isRecord(found) && { found: { hash: toText(found.hash), at: toText(found.at) } }),
    ...(isRecord(former) && { former }),
  }
}

export function readDocumentVersion(value: unknown): DocumentVersion {
  return Object.fromEntries(Object.entries(toRecord(value)).flatMap(([id, count]) => (typeof count === 'number' ? [[id, count]] : [])))
}
