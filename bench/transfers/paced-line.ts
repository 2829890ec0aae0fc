import { setTimeout as sleep } from 'node:timers/promises'

export const MB = 1024 * 1024
/** Megabytes a second: as fast as this computer can, and a gigabit line. */
export const LINES = { loopback: 1e9, gigabit: 119 }

export async function* paced(chunks: AsyncIterable<Buffer> | Iterable<Buffer>, speed: number) {
  const started = performance.now()
  let bytes = 0
  for await (const chunk of chunks) {
    bytes += chunk.length
    const early = started + (bytes / MB / speed) * 1000 - performance.now()
    if (early > 1) await sleep(early)
    yield chunk
  }
}
