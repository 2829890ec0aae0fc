import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { setImmediate } from 'node:timers/promises'
import { createGzip } from 'node:zlib'
import { encodeJson } from '#schema/large-json'

/** The JSON of plain data, with time for other work between its pieces. */
export async function* encodeInSteps(value: unknown): AsyncGenerator<Uint8Array> {
  for (const chunk of encodeJson(value)) {
    yield chunk
    await setImmediate()
  }
}

/** About an eighth of what comes in, at a third of the time that more would take. */
export function compress(chunks: AsyncIterable<Uint8Array>): Promise<Buffer> {
  return buffer(Readable.from(chunks, { objectMode: false }).pipe(createGzip({ level: 1 })))
}
