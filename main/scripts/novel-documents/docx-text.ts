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
const readStyleId = createXmlAttributeReader('\\w+:styleId')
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
  const path = resolveArchivePath('', target ?? 'word/document.xml')
  const xml = readPart(path)
  if (xml === undefined) throw new Error('This is no Word document.')
  return readParagraphs(xml, listHiddenStyles(readPart(path.replace(/[^/]*$/u, 'styles.xml')) ?? ''), maxCharacters)
}

/** The ids of the styles whose text is hidden, by themselves or by the style that they are based on. */
function listHiddenStyles(xml: string): ReadonlySet<string> {
  const hides = new Map<string, boolean>()
  const bases = new Map<string, string>()
  let style = ''
  for (const { name, kind, attributes } of readXmlTags(xml)) {
    if (kind === 'close') continue
    if (name === 'style') style = readStyleId(attributes) ?? ''
    else if (name === 'basedon') bases.set(style, readValue(attributes) ?? '')
    else if (name === 'vanish') hides.set(style, isOn(attributes))
  }
  const isHidden = (id: string | undefined, depth = 0): boolean =>
    id !== undefined && depth <= bases.size && (hides.get(id) ?? isHidden(bases.get(id), depth + 1))
  return new Set([...hides.keys(), ...bases.keys()].filter((id) => isHidden(id)))
}

const isOn = (attributes: string) => !/^(?:0|false|off)$/iu.test(readValue(attributes) ?? '')

function readParagraphs(xml: string, hiddenStyles: ReadonlySet<string>, maxCharacters: number): string {
  let text = ''
  let paragraph = ''
  let skippedDepth = 0
  /** Word shows hidden text only to those who edit it. A hidden end lets the next paragraph go on in the same line. */
  let isHidden = false
  let hasHiddenEnd = false
  let hasHiddenStyle = false
  let isEarlierFormat = false
  let textStart = 0
  /** Paragraphs around a text box, which has paragraphs of its own. */
  const outer: { paragraph: string; hasHiddenEnd: boolean; hasHiddenStyle: boolean }[] = []
  for (const { name, kind, attributes, start, end } of readXmlTags(xml)) {
    if (SKIPPED.has(name) && kind !== 'empty') skippedDepth += kind === 'open' ? 1 : -1
    if (name === 'rprchange' || name === 'pprchange') isEarlierFormat = kind === 'open'
    else if (name === 'vanish' && !isEarlierFormat) isHidden = isOn(attributes)
    else if (name === 'rstyle' && !isEarlierFormat) isHidden ||= hiddenStyles.has(readValue(attributes) ?? '')
    else if (name === 'pstyle' && !isEarlierFormat) isHidden = hasHiddenStyle = hiddenStyles.has(readValue(attributes) ?? '')
    else if (name === 'ppr' && kind === 'close' && !isEarlierFormat) hasHiddenEnd = isHidden
    if (name === 'p' && kind === 'open') isHidden = hasHiddenStyle = false
    else if (name === 'r' && kind === 'open') isHidden = hasHiddenStyle
    if (skippedDepth > 0 || (isHidden && !HOLDS_PARAGRAPHS.has(name))) continue
    if (name === 't') {
      if (kind === 'open') textStart = end
      else if (kind === 'close') paragraph += decodeXml(xml.slice(textStart, start))
    } else if (name === 'txbxcontent' && kind === 'open') {
      outer.push({ paragraph, hasHiddenEnd, hasHiddenStyle })
      paragraph = ''
      hasHiddenEnd = false
    } else if (name === 'txbxcontent' || name === 'tc') {
      // Nothing goes on behind the end of a text box or a table's cell.
      if (kind === 'open') continue
      if (paragraph) text += `${paragraph}\n`
      paragraph = ''
      if (name === 'txbxcontent') ({ paragraph, hasHiddenEnd, hasHiddenStyle } = outer.pop() ?? { paragraph, hasHiddenEnd, hasHiddenStyle })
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
