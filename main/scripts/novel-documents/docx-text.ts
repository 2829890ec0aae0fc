import { ArchiveEntries, resolveArchivePath } from '#schema/scripts/archive-entries'
import { decodeText } from '#schema/scripts/decode-text'
import { createXmlAttributeReader, decodeXml, findXmlAttribute, readXmlTags } from '#schema/scripts/xml-tags'
import { symbolCharacter } from './symbol-characters'

const MAX_UNPACKED_BYTES = 128 * 1024 * 1024
/** Formats, pronunciations, and text that stands elsewhere as well: where it was moved to, and in another form. */
const SKIPPED = new Set(['ppr', 'rpr', 'rt', 'movefrom', 'fallback'])
const HOLDS_PARAGRAPHS = new Set(['p', 'tc', 'txbxcontent'])
const CHARACTERS = new Map([
  ['tab', '\t'],
  ['br', '\n'],
  ['cr', '\n'],
  ['nobreakhyphen', '-'],
])

const readValue = createXmlAttributeReader('\\w+:val')
const readType = createXmlAttributeReader('Type')
const readFont = createXmlAttributeReader('\\w+:font')
const readCode = createXmlAttributeReader('\\w+:char')
const readTarget = createXmlAttributeReader('Target')

/** The body text of a document, a line for each paragraph. Reading ends with the paragraph that passes the limit. */
export function readDocxText(bytes: Uint8Array, maxCharacters: number): string {
  const archive = new ArchiveEntries(bytes, MAX_UNPACKED_BYTES)
  const readPart = (path: string) => {
    const part = archive.read(path)
    return part && decodeText(part)
  }
  const target = findXmlAttribute(readPart('_rels/.rels'), 'relationship', (attributes) =>
    readType(attributes)?.endsWith('/officeDocument') ? readTarget(attributes) : undefined,
  )
  const xml = readPart(resolveArchivePath('', target ?? 'word/document.xml'))
  if (xml === undefined) throw new Error('This is no Word document.')
  return readParagraphs(xml, maxCharacters)
}

function readParagraphs(xml: string, maxCharacters: number): string {
  let text = ''
  let paragraph = ''
  let skippedDepth = 0
  /** Word shows hidden text only to those who edit it. A hidden end lets the next paragraph go on in the same line. */
  let isHidden = false
  let hasHiddenEnd = false
  let isEarlierFormat = false
  let textStart = 0
  /** Paragraphs around a text box, which has paragraphs of its own. */
  const outer: { paragraph: string; hasHiddenEnd: boolean }[] = []
  for (const { name, kind, attributes, start, end } of readXmlTags(xml)) {
    if (SKIPPED.has(name) && kind !== 'empty') skippedDepth += kind === 'open' ? 1 : -1
    if (name === 'rprchange') isEarlierFormat = kind === 'open'
    else if (name === 'vanish' && !isEarlierFormat) isHidden = !/^(?:0|false|off)$/iu.test(readValue(attributes) ?? '')
    else if (name === 'ppr' && kind === 'close') hasHiddenEnd = isHidden
    if ((name === 'p' || name === 'r') && kind === 'open') isHidden = false
    if (skippedDepth > 0 || (isHidden && !HOLDS_PARAGRAPHS.has(name))) continue
    if (name === 't') {
      if (kind === 'open') textStart = end
      else if (kind === 'close') paragraph += decodeXml(xml.slice(textStart, start))
    } else if (name === 'txbxcontent' && kind === 'open') {
      outer.push({ paragraph, hasHiddenEnd })
      paragraph = ''
      hasHiddenEnd = false
    } else if (name === 'txbxcontent' || name === 'tc') {
      // Nothing goes on behind the end of a text box or a table's cell.
      if (kind === 'open') continue
      if (paragraph) text += `${paragraph}\n`
      paragraph = ''
      if (name === 'txbxcontent') ({ paragraph, hasHiddenEnd } = outer.pop() ?? { paragraph, hasHiddenEnd })
    } else if (name === 'p' && kind !== 'open') {
      if (!hasHiddenEnd) {
        text += `${paragraph}\n`
        paragraph = ''
      }
      hasHiddenEnd = false
      if (text.length > maxCharacters) break
    } else if ((name === 'sym' || name === 'symex') && kind !== 'close') {
      paragraph += symbolCharacter(readFont(attributes), Number.parseInt(readCode(attributes) ?? '', 16))
    } else if (kind !== 'close') {
      paragraph += CHARACTERS.get(name) ?? ''
    }
  }
  return text + paragraph
}
