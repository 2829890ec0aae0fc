import { isRecord } from '#schema/record-reading'
import { serializeJson } from './atomic-files'

const CHUNK_BYTES = 1024 * 1024

/** The bytes of `serializeJson`, piece by piece: the whole text of a large canvas takes seconds in which nothing else is done. */
export function* encodeDocument(document: object): Generator<Uint8Array> {
  const encoder = new TextEncoder()
  let chunk = new Uint8Array(0)
  let length = 0
  for (const piece of listPieces(document)) {
    const mostBytes = piece.length * 3
    if (length + mostBytes > chunk.length) {
      yield chunk.subarray(0, length)
      chunk = new Uint8Array(Math.max(CHUNK_BYTES, mostBytes))
      length = 0
    }
    length += encoder.encodeInto(piece, chunk.subarray(length)).written
  }
  yield chunk.subarray(0, length)
}

/** One for each entry of the document's lists, and for each other field. */
function* listPieces(document: object): Generator<string> {
  const fields = isRecord(document) ? Object.entries(document).filter(([, value]) => value !== undefined) : []
  if (fields.length === 0) return yield serializeJson(document)
  let start = '{\n'
  for (const [name, value] of fields) {
    if (Array.isArray(value) && value.length > 0) {
      yield `${start}  ${JSON.stringify(name)}: [\n`
      // As deep as in the document, so that its lines begin where they do there.
      for (const [index, entry] of value.entries()) {
        if (index > 0) yield ',\n'
        yield JSON.stringify([[entry]], null, 2).slice('[\n  [\n'.length, -'\n  ]\n]'.length)
      }
      yield '\n  ]'
    } else yield start + JSON.stringify({ [name]: value }, null, 2).slice('{\n'.length, -'\n}'.length)
    start = ',\n'
  }
  yield '\n}\n'
}
