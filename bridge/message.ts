import type { Packr as PackrType } from 'msgpackr'
// @ts-expect-error The build that runs under a strict content security policy comes without types.
import { addExtension, Packr } from 'msgpackr/index-no-eval'

/** What the page sends. */
export interface RequestMessage {
  id: number
  /** Namespace and method, such as `system.openExternalUrl`. */
  request: string
  args: unknown[]
}

/** What the main process sends: the answer to a request, or an event. */
export type MainMessage = { id: number; result: unknown } | { id: number; error: string } | { event: string; payload: unknown }

export const MAX_MESSAGE_BYTES = 512 * 1024 * 1024

const LARGE_BYTES = 1024 * 1024

const packr: PackrType = new Packr({
  useRecords: false,
  writeFunction: () => {
    throw new TypeError('Functions cannot cross the script bridge.')
  },
})

// They would arrive as empty records.
for (const Class of [Blob, Promise]) {
  const write = () => {
    throw new TypeError(`A ${Class.name} cannot cross the script bridge.`)
  }
  addExtension({ Class, write })
}

export function encode(value: unknown): Uint8Array<ArrayBuffer> {
  const bytes = packr.pack(value) as Uint8Array<ArrayBuffer>
  if (bytes.byteLength > LARGE_BYTES) {
    // The packer would go on writing into the rest of this large buffer and keep all of it in memory.
    packr.useBuffer(smallBuffer())
    if (bytes.byteLength > MAX_MESSAGE_BYTES) throw new RangeError('The data is too large for the script bridge.')
  }
  return bytes
}

/** Byte arrays in the result are views of `bytes`. */
export function decode(bytes: Uint8Array): unknown {
  return packr.unpack(bytes)
}

/** In Node the packer writes texts with the methods of Buffer. */
function smallBuffer(): Uint8Array {
  const { Buffer } = globalThis as { Buffer?: { allocUnsafeSlow(size: number): Uint8Array } }
  return Buffer?.allocUnsafeSlow(8192) ?? new Uint8Array(8192)
}
