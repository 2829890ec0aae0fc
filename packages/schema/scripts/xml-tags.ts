/** A tag of an XML text. */
export interface XmlTag {
  /** In lower case and without its prefix. */
  name: string
  kind: 'open' | 'close' | 'empty'
  /** Everything between the name and the end of the tag. */
  attributes: string
  start: number
  /** Behind the tag. */
  end: number
}

const OPAQUE = [
  { opening: '<!--', closing: '-->' },
  { opening: '<![CDATA[', closing: ']]>' },
  { opening: '<?', closing: '?>' },
]
const [QUOTE, APOSTROPHE, SLASH, COLON, END] = Array.from('"\'/:>', (character) => character.charCodeAt(0)) as [
  number,
  number,
  number,
  number,
  number,
]
const BLANK = 32
const ENTITY = /&(?:#x([0-9a-f]{1,6})|#(\d{1,7})|(amp|lt|gt|quot|apos));/giu
const NAMED_ENTITIES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }
const LAST_CODE_POINT = 0x10ffff

/** The tags in their order. A text that breaks off ends the list. Declared entities are never expanded. */
export function* readXmlTags(xml: string): Generator<XmlTag> {
  let start = xml.indexOf('<')
  while (start !== -1) {
    const opaque = OPAQUE.find(({ opening }) => xml.startsWith(opening, start))
    const end = opaque ? findEnd(xml, opaque.closing, start) : findTagEnd(xml, start)
    if (end === -1) return
    if (!opaque) yield readTag(xml, start, end)
    start = xml.indexOf('<', end)
  }
}

/** The text between two tags, without the parts that a CDATA section or an entity hides. */
export function decodeXml(text: string): string {
  if (!text.includes('&') && !text.includes('<')) return text
  const sections = text.split(/<!\[CDATA\[|\]\]>/u)
  return sections.map((section, position) => (position % 2 === 0 ? section.replace(ENTITY, decodeEntity) : section)).join('')
}

/** A reader for one attribute, whatever its letter case. */
export function createXmlAttributeReader(name: string): (attributes: string) => string | undefined {
  const pattern = new RegExp(`(?<![^\\s])${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`, 'iu')
  return (attributes) => {
    const match = pattern.exec(attributes)
    return match ? decodeXml(match[1] ?? match[2] ?? '') : undefined
  }
}

/** The first value that the reader finds in a tag of that name. */
export function findXmlAttribute(
  xml: string | undefined,
  tagName: string,
  read: (attributes: string) => string | undefined,
): string | undefined {
  for (const { name, kind, attributes } of readXmlTags(xml ?? '')) {
    const value = name === tagName && kind !== 'close' ? read(attributes) : undefined
    if (value !== undefined) return value
  }
  return undefined
}

function findEnd(xml: string, closing: string, from: number): number {
  const start = xml.indexOf(closing, from)
  return start === -1 ? -1 : start + closing.length
}

/** An attribute may hold a ">". */
function findTagEnd(xml: string, start: number): number {
  for (let index = start + 1; index < xml.length; index += 1) {
    const code = xml.charCodeAt(index)
    if (code === END) return index + 1
    if (code !== QUOTE && code !== APOSTROPHE) continue
    index = xml.indexOf(code === QUOTE ? '"' : "'", index + 1)
    if (index === -1) return -1
  }
  return -1
}

/** Character by character, since a workbook has a million of them. */
function readTag(xml: string, start: number, end: number): XmlTag {
  const closes = xml.charCodeAt(start + 1) === SLASH
  let nameStart = start + (closes ? 2 : 1)
  let nameEnd = nameStart
  for (let code = xml.charCodeAt(nameEnd); code > BLANK && code !== SLASH && code !== END; code = xml.charCodeAt(nameEnd)) {
    nameEnd += 1
    if (code === COLON) nameStart = nameEnd
  }
  const kind = closes ? 'close' : xml.charCodeAt(end - 2) === SLASH ? 'empty' : 'open'
  return { name: xml.slice(nameStart, nameEnd).toLowerCase(), kind, attributes: xml.slice(nameEnd, end - 1), start, end }
}

/** What names no character stays as it is written. */
function decodeEntity(entity: string, hexadecimal?: string, decimal?: string, name?: string): string {
  if (name) return NAMED_ENTITIES[name.toLowerCase()] ?? entity
  const codePoint = hexadecimal ? Number.parseInt(hexadecimal, 16) : Number(decimal)
  return codePoint <= LAST_CODE_POINT ? String.fromCodePoint(codePoint) : entity
}
