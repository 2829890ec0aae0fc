// Node and the page both have them, but neither's types are known here.
declare const TextDecoder: new (
  encoding: string,
  options?: { fatal?: boolean },
) => {
  decode(bytes: Uint8Array, options?: { stream?: boolean }): string
}
declare const TextEncoder: new () => { encode(text: string): Uint8Array }

const BYTE_ORDER_MARKS = [
  { encoding: 'utf-8', mark: [0xef, 0xbb, 0xbf] },
  { encoding: 'utf-16le', mark: [0xff, 0xfe] },
  { encoding: 'utf-16be', mark: [0xfe, 0xff] },
]

/**
 * What programs on Windows write when they don't write Unicode, with what shows that a text was read right: almost any
 * bytes are some Chinese text, so that "don’t" turns into "don抰" without an error.
 */
const OLD_ENCODINGS = [
  { encoding: 'gb18030', familiar: /[，。：“”的了是不在有我他她这那]/gu },
  { encoding: 'shift_jis', familiar: /[ぁ-んァ-ヶー、。「」]/gu },
  { encoding: 'big5', familiar: /[，。：「」的了是不在有我他她這那]/gu },
  { encoding: 'windows-1252', familiar: /(?<![^\s\w"'(])[‘’“”–—…À-ÖØ-öø-ÿ](?![^\s\w"'.,;:!?)‘’“”–—…])/gu },
]
const SAMPLE_BYTES = 100_000
/** What Windows-1252 has from 0x80 to 0x9F. Node's decoder takes these bytes for control characters. */
const WINDOWS_CHARACTERS = '€\0‚ƒ„…†‡ˆ‰Š‹Œ\0Ž\0\0‘’“”•–—˜™š›œ\0žŸ'

/** Reads a text file of unknown encoding. Throws when no encoding fits. */
export function decodeText(bytes: Uint8Array): string {
  const encoding = readMarkedEncoding(bytes)
  if (encoding) return decodeAs(encoding, bytes)
  try {
    return decodeAs('utf-8', bytes)
  } catch {
    return decodeAs(guessOldEncoding(bytes), bytes)
  }
}

/** As `decodeText`, with U+FFFD in the place of what can't be read. */
export function decodeDamagedText(bytes: Uint8Array): string {
  try {
    return decodeText(bytes)
  } catch {
    return decodeAs(readMarkedEncoding(bytes) ?? guessOldEncoding(bytes), bytes, false)
  }
}

/** Puts the characters that Windows-1252 adds to Latin-1 in their places. */
export function readWindowsCharacters(latinText: string): string {
  return latinText.replace(/[\x80-\x9F]/gu, (character) => WINDOWS_CHARACTERS.charAt(character.charCodeAt(0) - 0x80))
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

/** GB18030 when nothing speaks for another one. */
function guessOldEncoding(bytes: Uint8Array): string {
  const start = bytes.findIndex((byte) => byte > 0x7f)
  // With the character before, which tells whether a mark stands right.
  const sample = bytes.subarray(Math.max(0, start - 1), start + SAMPLE_BYTES)
  const scores = OLD_ENCODINGS.map(({ encoding, familiar }) => {
    try {
      const text = decodeAs(encoding, sample, true, { stream: true })
      // No text holds control characters, which Windows-1252 would take for some, or UTF-8 that is damaged elsewhere.
      return /(?!\s)\p{Cc}|â€/u.test(text) ? 0 : (text.match(familiar)?.length ?? 0)
    } catch {
      return 0
    }
  })
  return OLD_ENCODINGS[scores.indexOf(Math.max(...scores))]?.encoding ?? 'gb18030'
}

function decodeAs(encoding: string, bytes: Uint8Array, fatal = true, options?: { stream?: boolean }): string {
  const text = new TextDecoder(encoding, { fatal }).decode(bytes, options)
  return encoding === 'windows-1252' ? readWindowsCharacters(text) : text
}
