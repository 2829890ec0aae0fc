/*
 * Checks that the time limit of an exchange counts from the last bytes that moved, not from its
 * start. Each entry of `transfers` takes a list of pauses and gives the code a `fetch` that moves
 * a fake clock between bytes or parts. The loop at the end puts the same two lists through every
 * entry.
 */
import { buffer } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { download, rawRequest } from './cloud-exchange'
import { FileForm } from './file-form'

const TARGET = { baseUrl: 'https://cloud.example' }
const timeoutMs = 120_000

/** One byte after each pause, as a connection gives them that ends with its request. */
async function* slowLine(pausesMs: number[], isAborted: () => boolean | undefined) {
  for (const pauseMs of pausesMs) {
    // A limit that falls within the pause fires here, so the abort is seen before the next byte is
    // given.
    await vi.advanceTimersByTimeAsync(pauseMs)
    if (isAborted()) throw new Error('Aborted.')
    yield new Uint8Array(1)
  }
}

const transfers = {
  download(pausesMs: number[]) {
    const send: typeof fetch = async (_address, request) =>
      ({ ok: true, headers: new Headers(), body: slowLine(pausesMs, () => request?.signal?.aborted) }) as never
    return buffer(download(send, TARGET, '/file', { timeoutMs }))
  },
  upload(pausesMs: number[]) {
    let signal: AbortSignal | null | undefined
    // The generator runs only when the body is read, and by then `send` has set `signal`.
    const content = slowLine(pausesMs, () => signal?.aborted)
    const body = new FileForm({ fileName: 'film.mp4', contentType: 'video/mp4', sizeBytes: pausesMs.length, content })
    const send: typeof fetch = async (_address, request) => {
      signal = request?.signal
      // Reading the body to its end is what draws the bytes through the form and so extends the
      // limit.
      return new Response(await new Response(request?.body).text())
    }
    return rawRequest(send, TARGET, { method: 'POST', path: '/file', body, timeoutMs })
  },
  answer(pausesMs: number[]) {
    const send: typeof fetch = async (_address, request) =>
      new Response(ReadableStream.from(slowLine(pausesMs, () => request?.signal?.aborted)))
    return rawRequest(send, TARGET, { method: 'GET', path: '/list', timeoutMs })
  },
  question(pausesMs: number[]) {
    const send: typeof fetch = async (_address, request) => {
      const pauses = [...pausesMs]
      for await (const _part of request!.body as unknown as AsyncIterable<Uint8Array>) {
        await vi.advanceTimersByTimeAsync(pauses.shift() ?? 0)
        if (request!.signal?.aborted) throw new Error('Aborted.')
      }
      return new Response('{}')
    }
    // One part of 64 KB for each pause, with the quotes.
    const body = 'x'.repeat(pausesMs.length * 64 * 1024 - 2)
    // Two pauses make 131,070 letters, with quotes 131,072 bytes, which leave in two parts of
    // 65,536.
    return rawRequest(send, TARGET, { method: 'POST', path: '/list', body, timeoutMs })
  },
}

for (const [name, transfer] of Object.entries(transfers)) {
  test(`a slow ${name} may take any time, and one that stands still ends`, async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    // Together 300 seconds, far over the limit of 120, but no single pause reaches it. In the next
    // line, the second pause does.
    await transfer([100_000, 100_000, 100_000])
    await expect(transfer([100_000, 130_000])).rejects.toThrow('timed out.')
  })
}
