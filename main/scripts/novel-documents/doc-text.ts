import { readWindowsCharacters } from '#schema/scripts/decode-text'
import { CompoundFile } from './compound-file'
import { symbolCharacter } from './symbol-characters'

const WORD_DOCUMENT = 0xa5ec
/** Of Word 97, since when documents are laid out like this. */
const OLDEST_VERSION = 0xc1
const ENCRYPTED = 0x0100
const SECOND_TABLE = 0x0200
const PIECE_TABLE = 2
const ONE_BYTE_CHARACTERS = 0x40000000
const PROPERTY_PAGE_SIZE = 512
const PAGE_NUMBER = 0x3fffff
const DELETED = 0x0800
/** Odd also where it only says that the text's style is otherwise. */
const HIDDEN = 0x083c
const SYMBOL = 0x6a09
const FONT_NAME_OFFSET = 39
/** A word with its pronunciation above it is a formula without a result: `EQ … \o\ad(\s\up 9(とうきょう),東京)`. */
const RUBY_FIELD = /^\s*EQ\s[^(]*\\o[^(]*\(\s*\\s\s*\\(?:up|do)[^(]*\([^)]*\)[,;](.*)\)\s*$/iu
const [FIELD_START, FIELD_RESULT, FIELD_END] = ['\x13', '\x14', '\x15']
/** Ends of cells, lines, pages, paragraphs and columns, and a hyphen that keeps its word on one line. */
const CONTROL_TEXTS = new Map([['\t', '\t'], ...Array.from('\n\x07\x0b\x0c\r\x0e', (mark) => [mark, '\n'] as const), ['\x1e', '-']])

/** By their place in the file, where the text has only a "(". */
type Symbols = Map<number, string>

/** The body text of a document of Word 97 to 2003, without deletions that wait for approval and what is hidden. */
export function readDocText(bytes: Uint8Array): string {
  const file = new CompoundFile(bytes)
  const document = file.readStream('WordDocument')
  if (document?.readUInt16LE(0) !== WORD_DOCUMENT) throw new Error('This is no Word document.')
  if (document.readUInt16LE(2) < OLDEST_VERSION) throw new Error('Documents from before Word 97 cannot be read.')
  const flags = document.readUInt16LE(10)
  if (flags & ENCRYPTED) throw new Error('The document is protected with a password.')
  const table = file.readStream(flags & SECOND_TABLE ? '1Table' : '0Table')
  if (!table) throw new Error('The document is damaged.')
  const symbols = applyProperties(document, readPart(document, table, 0xfa), readFontNames(readPart(document, table, 0x112)))
  return cleanText(readPieces(document, readPart(document, table, 0x1a2), symbols))
}

/** The header of the document tells where in the table stream a part lies. */
function readPart(document: Buffer, table: Buffer, field: number): Buffer {
  const start = document.readUInt32LE(field)
  return table.subarray(start, start + document.readUInt32LE(field + 4))
}

/** The text lies in pieces, in the order in which it was written and not in which it is read. */
function readPieces(document: Buffer, part: Buffer, symbols: Symbols): string {
  let start = 0
  // Formats of single pieces come first.
  while (part.readUInt8(start) !== PIECE_TABLE) start += 3 + part.readUInt16LE(start + 1)
  const pieces = part.subarray(start + 5, start + 5 + part.readUInt32LE(start + 1))
  const count = Math.floor((pieces.length - 4) / 12)
  // Footnotes and headers follow.
  const bodyLength = document.readUInt32LE(0x4c)
  if (bodyLength > document.length) throw new Error('The document is damaged.')
  let text = ''
  for (let index = 0; index < count && text.length < bodyLength; index += 1) {
    const length = Math.min(pieces.readUInt32LE(index * 4 + 4), bodyLength) - pieces.readUInt32LE(index * 4)
    const position = pieces.readUInt32LE((count + 1) * 4 + index * 8 + 2)
    if (length < 0) throw new Error('The document is damaged.')
    const width = position & ONE_BYTE_CHARACTERS ? 1 : 2
    const offset = width === 1 ? (position & ~ONE_BYTE_CHARACTERS) / 2 : position
    const bytes = document.subarray(offset, offset + length * width)
    const piece = width === 1 ? readWindowsCharacters(bytes.toString('latin1')) : bytes.toString('utf16le')
    text += piece.replaceAll('(', (bracket, place: number) => symbols.get(offset + place * width) ?? bracket)
  }
  return text
}

function readFontNames(part: Buffer): string[] {
  const names: string[] = []
  for (let start = 4; start < part.length; start += 1 + part.readUInt8(start)) {
    const [name = ''] = part.toString('utf16le', start + 1 + FONT_NAME_OFFSET, start + 1 + part.readUInt8(start)).split('\0')
    names.push(name)
  }
  return names
}

/** Overwrites deleted and hidden text with zeros, and finds the symbols. Pages of properties name the runs of text that they hold for. */
function applyProperties(document: Buffer, pageTable: Buffer, fonts: readonly string[]): Symbols {
  const pageCount = Math.floor((pageTable.length - 4) / 8)
  const symbols: Symbols = new Map()
  let doneTo = 0
  for (let index = 0; index < pageCount; index += 1) {
    const number = pageTable.readUInt32LE((pageCount + 1) * 4 + index * 4) & PAGE_NUMBER
    const page = Buffer.from(document.subarray(number * PROPERTY_PAGE_SIZE, (number + 1) * PROPERTY_PAGE_SIZE))
    const runCount = page.readUInt8(PROPERTY_PAGE_SIZE - 1)
    for (let run = 0; run < runCount; run += 1) {
      const offset = page.readUInt8((runCount + 1) * 4 + run) * 2
      const start = Math.max(page.readUInt32LE(run * 4), doneTo)
      const end = Math.min(page.readUInt32LE(run * 4 + 4), document.length)
      if (offset === 0 || start >= end) continue
      const properties = page.subarray(offset + 1, offset + 1 + page.readUInt8(offset))
      const symbol = findProperty(properties, SYMBOL)
      if (findProperty(properties, DELETED)?.[0] || (findProperty(properties, HIDDEN)?.[0] ?? 0) % 2 === 1) document.fill(0, start, end)
      else if (symbol?.length === 4) {
        const character = symbolCharacter(fonts[symbol.readUInt16LE(0)], symbol.readUInt16LE(2))
        for (let place = start; place < end; place += 1) symbols.set(place, character)
      } else continue
      doneTo = end
    }
  }
  return symbols
}

function findProperty(properties: Buffer, wanted: number): Buffer | undefined {
  let offset = 0
  while (offset + 2 < properties.length) {
    const property = properties.readUInt16LE(offset)
    // The highest bits tell the size of the value; 6 means that its first byte does.
    const size = [1, 1, 2, 4, 2, 2, 1 + properties.readUInt8(offset + 2), 3][property >> 13] ?? 1
    if (property === wanted) return properties.subarray(offset + 2, offset + 2 + size)
    offset += 2 + size
  }
  return undefined
}

/** Control characters stand for breaks, pictures and notes, and for fields, of which only the result is text. */
function cleanText(text: string): string {
  const fields: { inResult: boolean; instruction: string }[] = []
  let instructionDepth = 0
  let visible = ''
  for (const [position, part] of text.split(/(\p{Cc})/u).entries()) {
    if (part === FIELD_START) {
      fields.push({ inResult: false, instruction: '' })
      instructionDepth += 1
    } else if (part === FIELD_RESULT || part === FIELD_END) {
      const field = part === FIELD_RESULT ? fields.at(-1) : fields.pop()
      if (field?.inResult === false) instructionDepth -= 1
      if (part === FIELD_END && field?.inResult === false && instructionDepth === 0)
        visible += RUBY_FIELD.exec(field.instruction)?.[1] ?? ''
      if (field) field.inResult = true
    } else if (instructionDepth === 0) {
      visible += position % 2 === 0 ? part : (CONTROL_TEXTS.get(part) ?? '')
    } else if (position % 2 === 0) {
      const field = fields.at(-1)
      if (field) field.instruction += part
    }
  }
  return visible
}
