import type { JsonRecord } from '#schema/record-reading'
import { describePacked, PACKED_BYTES, type PackedSnapshot } from '../../db'
import { compress, encodeInSteps } from '../../platform/json-in-steps'

/** A large project is stored a tenth as large. That takes a while, for which nothing else has to wait. */
export async function packSnapshot(payload: JsonRecord): Promise<PackedSnapshot> {
  let length = 0
  const start: Uint8Array[] = []
  const chunks = encodeInSteps(payload)
  async function* readOn() {
    yield* start
    for await (const chunk of chunks) {
      length += chunk.length
      yield chunk
    }
  }
  while (length <= PACKED_BYTES) {
    const { done, value } = await chunks.next()
    if (done) return { text: Buffer.concat(start).toString(), length }
    length += value.length
    start.push(value)
  }
  return { text: describePacked(payload, await compress(readOn())), length }
}
