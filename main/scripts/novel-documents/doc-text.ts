import { CompoundFile } from './compound-file'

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
const [FIELD_START, FIELD_RESULT, FIELD_END] = ['\x13', '\x14', '\x15']
/** Ends of cells, lines, pages, paragraphs and columns, and a hyphen that keeps its word on one line. */
const CONTROL_TEXTS = new Map([['\t', '\t'], ...Array.from('\n\x07\x0b\x0c\r\x0e', (mark) => [mark, '\n'] as const), ['\x1e', '-']])

/** The body text of a document of Word 97 to 2003, without deletions that wait for approval. */
export function readDocText(bytes: Uint8Array): string {
  const file = new CompoundFile(bytes)
  const document = file.readStream('WordDocument')
  if (document?.readUInt16LE(0) !== WORD_DOCUMENT) throw new Error('This is no Word document.')
  if (document.readUInt16LE(2) < OLDEST_VERSION) throw new Error('Documents from before Word 97 cannot be read.')
  const flags = document.readUInt16LE(10)
  if (flags & ENCRYPTED) throw new Error('The document is protected with a password.')
  const table = file.readStream(flags & SECOND_TABLE ? '1Table' : '0Table')
  if (!table) throw new Error('The document is damaged.')
  blankDeletions(document, readPart(document, table, 0xfa))
  return cleanText(readPieces(document, readPart(document, table, 0x1a2)))
}

/** The header of the document tells where in the table stream a part lies. */
function readPart(document: Buffer, table: Buffer, field: number): Buffer {
  const start = document.readUInt32LE(field)
  return table.subarray(start, start + document.readUInt32LE(field + 4))
}

/** The text lies in pieces, in the order in which it was written and not in which it is read. */
function readPieces(document: Buffer, part: Buffer): string {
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
    if (position & ONE_BYTE_CHARACTERS) {
      const offset = (position & ~ONE_BYTE_CHARACTERS) / 2
      text += new TextDecoder('windows-1252').decode(document.subarray(offset, offset + length))
    } else {
      text += document.toString('utf16le', position, position + length * 2)
    }
  }
  return text
}

/** Overwrites deleted text with zeros. Pages of properties name the runs of text that they hold for. */
function blankDeletions(document: Buffer, pageTable: Buffer): void {
  const pageCount = Math.floor((pageTable.length - 4) / 8)
  let blankedTo = 0
  for (let index = 0; index < pageCount; index += 1) {
    const number = pageTable.readUInt32LE((pageCount + 1) * 4 + index * 4) & PAGE_NUMBER
    const page = Buffer.from(document.subarray(number * PROPERTY_PAGE_SIZE, (number + 1) * PROPERTY_PAGE_SIZE))
    const runCount = page.readUInt8(PROPERTY_PAGE_SIZE - 1)
    for (let run = 0; run < runCount; run += 1) {
      const offset = page.readUInt8((runCount + 1) * 4 + run) * 2
      if (offset === 0 || !tellsDeletion(page.subarray(offset + 1, offset + 1 + page.readUInt8(offset)))) continue
      const end = page.readUInt32LE(run * 4 + 4)
      document.fill(0, Math.min(Math.max(page.readUInt32LE(run * 4), blankedTo), document.length), Math.min(end, document.length))
      blankedTo = Math.max(blankedTo, end)
    }
  }
}

function tellsDeletion(properties: Buffer): boolean {
  let offset = 0
  while (offset + 2 < properties.length) {
    const property = properties.readUInt16LE(offset)
    if (property === DELETED) return properties.readUInt8(offset + 2) !== 0
    // The highest bits tell the size of the value; 6 means that its first byte does.
    const size = [1, 1, 2, 4, 2, 2, 1 + properties.readUInt8(offset + 2), 3][property >> 13] ?? 1
    offset += 2 + size
  }
  return false
}

/** Control characters stand for breaks, pictures and notes, and for fields, of which only the result is text. */
function cleanText(text: string): string {
  const fields: { inResult: boolean }[] = []
  let instructionDepth = 0
  let visible = ''
  for (const [position, part] of text.split(/(\p{Cc})/u).entries()) {
    if (part === FIELD_START) {
      fields.push({ inResult: false })
      instructionDepth += 1
    } else if (part === FIELD_RESULT || part === FIELD_END) {
      const field = part === FIELD_RESULT ? fields.at(-1) : fields.pop()
      if (field?.inResult === false) instructionDepth -= 1
      if (field) field.inResult = true
    } else if (instructionDepth === 0) {
      visible += position % 2 === 0 ? part : (CONTROL_TEXTS.get(part) ?? '')
    }
  }
  return visible
}
