// Node and the page both have them, but neither's types are known here.
declare const TextDecoder: new (encoding: string, options?: { fatal?: boolean }) => { decode(bytes: Uint8Array): string }
declare const TextEncoder: new () => { encode(text: string): Uint8Array }

const BYTE_ORDER_MARKS = [
  { encoding: 'utf-8', mark: [0xef, 0xbb, 0xbf] },
  { encoding: 'utf-16le', mark: [0xff, 0xfe] },
  { encoding: 'utf-16be', mark: [0xfe, 0xff] },
]

/** Reads a text file of unknown encoding; Chinese Windows programs still write GB18030. Throws when no encoding fits. */
export function decodeText(bytes: Uint8Array): string {
  const encoding = readMarkedEncoding(bytes)
  if (encoding) return decodeAs(encoding, bytes)
  try {
    return decodeAs('utf-8', bytes)
  } catch {
    return decodeAs('gb18030', bytes)
  }
}

/** As `decodeText`, with U+FFFD in the place of what can't be read. */
export function decodeDamagedText(bytes: Uint8Array): string {
  try {
    return decodeText(bytes)
  } catch {
    return new TextDecoder(readMarkedEncoding(bytes) ?? 'gb18030').decode(bytes)
  }
}

export function decodeUtf8(bytes: Uint8Array): string {
  return new TextDecoder('utf-8').decode(bytes)
}

export function encodeUtf8(text: string): Uint8Array {
  return new TextEncoder().encode(text)
}

function readMarkedEncoding(bytes: Uint8Array): string | undefined {
  return BYTE_ORDER_MARKS.find(({ mark }) => mark.every((byte, position) => bytes[position] === byte))?.encoding
}

function decodeAs(encoding: string, bytes: Uint8Array): string {
  return new TextDecoder(encoding, { fatal: true }).decode(bytes)
}
