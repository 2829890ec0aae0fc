import { closeSync, openSync, readSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { encodeJson, parseJson } from '#schema/large-json'
import type { JsonRecord } from '#schema/record-reading'
import { runAtOnce } from '#schema/run-at-once'
import { readJsonObject } from '../../db'
import { readJson, replaceFile } from '../formats'

// Each project and world has a line of its own, and nothing else begins a line like them.
const ENTRY_BEGINNINGS = ['{"project":', '{"bundle":']

interface Line {
  start: number
  length: number
}

/**
 * Writes JSON whose lists may be generators: one project at a time is in memory, since a library can be larger than that,
 * and longer than a text may be.
 */
export async function writeRecoveryRecord(path: string, record: JsonRecord): Promise<void> {
  await replaceFile(path, listPieces(record))
}

function* listPieces(record: JsonRecord): Generator<string | Uint8Array> {
  let separator = '{'
  for (const [key, value] of Object.entries(record)) {
    yield `${separator}${JSON.stringify(key)}:`
    if (isGenerator(value)) {
      let before = '[\n'
      for (const entry of value) {
        yield before
        yield* encodeJson(entry)
        before = '\n,\n'
      }
      yield before === '[\n' ? '[]' : '\n]'
    } else yield JSON.stringify(value)
    separator = '\n,'
  }
  yield '\n}\n'
}

const isGenerator = (value: unknown): value is Generator => typeof value === 'object' && value !== null && 'next' in value

/** The entries of its lists are read one by one, with `readEntry`. */
export async function readRecoveryRecord(path: string): Promise<{ record: unknown; readEntry: (entry: unknown) => unknown }> {
  const lines = await findLines(path)
  // Earlier versions wrote one indented text.
  if (!lines) return { record: await readJson(path), readEntry: (entry) => entry }
  const outline = lines.map((line, index) => {
    const beginning = readPart(path, { ...line, length: Math.min(line.length, 11) }).toString()
    return ENTRY_BEGINNINGS.some((known) => beginning.startsWith(known)) ? String(index) : readPart(path, line).toString()
  })
  return {
    record: readJsonObject(outline.join('\n')),
    readEntry: (entry) => {
      const line = typeof entry === 'number' ? lines[entry] : undefined
      return line ? runAtOnce(parseJson(readPart(path, line))) : entry
    },
  }
}

async function findLines(path: string): Promise<Line[] | undefined> {
  const file = await open(path)
  try {
    const lines: Line[] = []
    const buffer = Buffer.alloc(1 << 20)
    let [start, position] = [0, 0]
    for (;;) {
      const { bytesRead } = await file.read(buffer, 0, buffer.length, position)
      if (bytesRead === 0) return start < position ? [...lines, { start, length: position - start }] : lines
      const chunk = buffer.subarray(0, bytesRead)
      if (position === 0 && !chunk.toString('latin1', 0, 2).startsWith('{"')) return undefined
      for (let end = chunk.indexOf(10); end !== -1; end = chunk.indexOf(10, end + 1)) {
        lines.push({ start, length: position + end - start })
        start = position + end + 1
      }
      position += bytesRead
    }
  } finally {
    await file.close()
  }
}

/** At once, since a transaction can't wait for it. */
function readPart(path: string, { start, length }: Line): Buffer {
  const file = openSync(path, 'r')
  try {
    const bytes = Buffer.alloc(length)
    for (let read = 0; read < length; ) {
      const count = readSync(file, bytes, read, length - read, start + read)
      if (count === 0) throw new Error(`${path} is shorter than it was.`)
      read += count
    }
    return bytes
  } finally {
    closeSync(file)
  }
}
