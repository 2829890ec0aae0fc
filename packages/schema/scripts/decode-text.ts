// Node and the page both have them, but neither's types are known here.
declare const TextDecoder: new (
  encoding: string,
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
 * What programs write when they don't write Unicode, with what shows that a text was read right: almost any
 * bytes are some Chinese text, so that "don’t" turns into "don抰" without an error.
 */
const OLD_ENCODINGS = [
  { encoding: 'gb18030', familiar: /[，。：“”的了是不在有我他她这那]/gu },
  { encoding: 'shift_jis', familiar: /[ぁ-んァ-ヶー、。「」]/gu },
  { encoding: 'euc-jp', familiar: /[ぁ-んァ-ヶー、。「」]/gu },
  { encoding: 'big5', familiar: /[，。：「」的了是不在有我他她這那]/gu },
  { encoding: 'windows-1252', familiar: /(?<![^\s\w"'(])[‘’“”–—…À-ÖØ-öø-ÿ](?![^\s\w"'.,;:!?)‘’“”–—…])/gu },
]
const SAMPLE_BYTES = 100_000
/** What Windows-1252 has from 0x80 to 0x9F. Node's decoder takes these bytes for control characters. */
const WINDOWS_CHARACTERS = '€\0‚ƒ„…†‡ˆ‰Š‹Œ\0Ž\0\0‘’“”•–—˜™š›œ\0žŸ'

/** Reads a text file of unknown encoding. A few damaged bytes turn into U+FFFD. Throws when no encoding fits. */
export function decodeText(bytes: Uint8Array): string {
  return decodeUnicode(bytes) ?? decodeOldText(bytes)
}

/** As `decodeText`, however much of it can't be read. */
export function decodeDamagedText(bytes: Uint8Array): string {
  return decodeUnicode(bytes) ?? decodeAs(guessOldEncoding(bytes), bytes)
}

function decodeOldText(bytes: Uint8Array): string {
  const text = decodeAs(guessOldEncoding(bytes), bytes)
  if (!isNearlyWhole(text)) throw new TypeError('The text has no known encoding.')
  return text
}

function decodeUnicode(bytes: Uint8Array): string | undefined {
  const marked = readMarkedEncoding(bytes)
  const text = decodeAs(marked ?? 'utf-8', bytes)
  return marked || isUtf8(text) ? text : undefined
}

/** Bytes of other encodings pass for a short UTF-8 character now and then, and hardly ever for one of three bytes. */
function isUtf8(decoded: string): boolean {
  const [short, long] = [decoded.match(/[\x80-\u07FF]/gu), decoded.match(/[^\0-\u07FF\uFFFD]/gu)]
  return (short?.length ?? 0) + 4 * (long?.length ?? 0) >= 4 * countDamages(decoded)
}

function isNearlyWhole(decoded: string): boolean {
  const damages = countDamages(decoded)
  return damages === 0 || damages <= (decoded.match(/[^\0-\x7F]/gu)?.length ?? 0) / 50
}

const countDamages = (decoded: string) => decoded.match(/\uFFFD/gu)?.length ?? 0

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
    const text = decodeAs(encoding, sample, { stream: true })
    // No text holds control characters, which Windows-1252 would take for some, or UTF-8 that is damaged elsewhere.
    return isNearlyWhole(text) && !/(?!\s)\p{Cc}|â€/u.test(text) ? (text.match(familiar)?.length ?? 0) : 0
  })
  return OLD_ENCODINGS[scores.indexOf(Math.max(...scores))]?.encoding ?? 'gb18030'
}

function decodeAs(encoding: string, bytes: Uint8Array, options?: { stream?: boolean }): string {
  const text = new TextDecoder(encoding).decode(bytes, options)
  return encoding === 'windows-1252' ? readWindowsCharacters(text) : text
}
