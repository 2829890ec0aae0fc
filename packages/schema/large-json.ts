import { isRecord } from './record-reading'
import { createTextsKeeper } from './repeated-texts'

/**
 * JSON of any length, in steps: a text ends at about 500 million characters, and nothing else is done while a long one is written or
 * read, which takes seconds for a large canvas. Of the outermost lists, a step takes some entries.
 */

// Node and the page both have them, but neither's types are known here.
declare const TextEncoder: new () => { encodeInto(text: string, target: Uint8Array): { written: number } }
declare const TextDecoder: new () => { decode(bytes: Uint8Array): string }

const CHUNK_BYTES = 1024 * 1024
const LONG_ENTRY_BYTES = 2 * CHUNK_BYTES
const [BACKSLASH, QUOTE, COMMA] = [0x5c, 0x22, 0x2c]
const [LIST_START, LIST_END, RECORD_START, RECORD_END] = [0x5b, 0x5d, 0x7b, 0x7d]

/** The bytes of `JSON.stringify(value, null, indentation)` for plain data. */
export function* encodeJson(value: unknown, indentation = 0): Generator<Uint8Array> {
  const encoder = new TextEncoder()
  let chunk = new Uint8Array(0)
  let length = 0
  for (const piece of listPieces(value, 0, indentation)) {
    const mostBytes = piece.length * 3
    if (length + mostBytes > chunk.length) {
      if (length > 0) yield chunk.subarray(0, length)
      chunk = new Uint8Array(Math.max(CHUNK_BYTES, mostBytes))
      length = 0
    }
    length += encoder.encodeInto(piece, chunk.subarray(length)).written
  }
  yield chunk.subarray(0, length)
}

function* listPieces(value: unknown, depth: number, indentation: number): Generator<string> {
  const entries = Array.isArray(value) ? value : []
  const fields = isRecord(value) ? Object.entries(value).filter(([, field]) => field !== undefined) : []
  if (entries.length + fields.length === 0) return yield JSON.stringify(value)
  const line = (inner: number) => (indentation > 0 ? `\n${' '.repeat(indentation * inner)}` : '')
  const [start, end] = fields.length > 0 ? '{}' : '[]'
  let before = start + line(depth + 1)
  if (entries.length === 1 && isRecord(entries[0])) {
    yield before
    yield* listPieces(entries[0], depth + 1, indentation)
    return yield line(depth) + end
  }
  for (const entry of entries) {
    yield before + stringifyAt(depth + 1, entry, indentation)
    before = `,${line(depth + 1)}`
  }
  for (const [name, field] of fields) {
    yield `${before}${JSON.stringify(name)}:${indentation > 0 ? ' ' : ''}`
    yield* listPieces(field, depth + 1, indentation)
    before = `,${line(depth + 1)}`
  }
  yield line(depth) + end
}

/** With its lines as far in as they are there. */
function stringifyAt(depth: number, value: unknown, indentation: number): string {
  let nested = value
  for (let level = 0; level < depth; level += 1) nested = [nested]
  const around = indentation > 0 ? 2 * depth + (indentation * depth * (depth - 1)) / 2 : depth
  return JSON.stringify(nested, null, indentation).slice(around + indentation * depth, -around)
}

/** Answers or throws what `JSON.parse` does, and yields where there is time for other work. Repeated texts are in memory only once. */
export function* parseJson(bytes: Uint8Array): Generator<void, unknown> {
  const decoder = new TextDecoder()
  if (bytes.length <= CHUNK_BYTES) return JSON.parse(decoder.decode(bytes))
  const keepTextsOnce = createTextsKeeper()
  // The text with the number of each outermost list in place of its entries.
  let outline = ''
  let outlinedTo = 0
  const lists: unknown[][] = []
  let [depth, listDepth, start, entryStart, before] = [0, 0, 0, 0, '[']
  let isInText = false
  for (let at = 0; at < bytes.length; at += 1) {
    const byte = bytes[at]
    if (isInText) {
      if (byte === BACKSLASH) at += 1
      else isInText = byte !== QUOTE
      continue
    }
    if (byte === QUOTE) isInText = true
    else if (byte === RECORD_START || byte === LIST_START) depth += 1
    if (byte === LIST_START && listDepth === 0) {
      outline += decoder.decode(bytes.subarray(outlinedTo, at + 1)) + lists.length
      lists.push([])
      ;[listDepth, start, entryStart, before] = [depth, at + 1, at + 1, '[']
    }
    const isListEnd = byte === LIST_END && depth === listDepth
    const isEntryEnd = isListEnd || (byte === COMMA && depth === listDepth)
    if (isListEnd || (isEntryEnd && at - start > CHUNK_BYTES)) {
      const list = lists.at(-1)
      const isLong = at - entryStart > LONG_ENTRY_BYTES
      // A long entry has lists of its own. In the place after the last comma stands another one.
      const text = isLong ? `${decoder.decode(bytes.subarray(start, entryStart))}0` : decoder.decode(bytes.subarray(start, at))
      const entries = JSON.parse(`${before}${text}]`) as unknown[]
      for (const entry of entries.slice(before.length - 1, isLong ? -1 : undefined)) list?.push(keepTextsOnce(entry))
      if (isLong)
        list?.push(yield* parseJson(bytes.subarray(entryStart, at)))
        // What follows begins with the comma.
      ;[start, before] = [at, '[0']
      yield
    }
    if (isEntryEnd) entryStart = at + 1
    if (isListEnd) [listDepth, outlinedTo] = [0, at]
    if (byte === RECORD_END || byte === LIST_END) depth -= 1
  }
  if (listDepth > 0) throw new SyntaxError('The JSON ends within a list.')
  return fillLists(JSON.parse(outline + decoder.decode(bytes.subarray(outlinedTo))), lists)
}

function fillLists(outline: unknown, lists: readonly unknown[][]): unknown {
  if (Array.isArray(outline)) return lists[outline[0]]
  if (isRecord(outline)) for (const name of Object.keys(outline)) outline[name] = fillLists(outline[name], lists)
  return outline
}
