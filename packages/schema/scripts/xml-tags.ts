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
const TAG_NAME = /^\/?(?:[^\s/>:]*:)?([^\s/>]*)/u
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

function findEnd(xml: string, closing: string, from: number): number {
  const start = xml.indexOf(closing, from)
  return start === -1 ? -1 : start + closing.length
}

/** An attribute may hold a ">". */
function findTagEnd(xml: string, start: number): number {
  for (let index = start + 1; index < xml.length; index += 1) {
    const character = xml.charAt(index)
    if (character === '>') return index + 1
    if (character !== '"' && character !== "'") continue
    index = xml.indexOf(character, index + 1)
    if (index === -1) return -1
  }
  return -1
}

function readTag(xml: string, start: number, end: number): XmlTag {
  const content = xml.slice(start + 1, end - 1)
  const [opening, name = ''] = TAG_NAME.exec(content) ?? ['']
  const kind = content.startsWith('/') ? 'close' : content.endsWith('/') ? 'empty' : 'open'
  return { name: name.toLowerCase(), kind, attributes: content.slice(opening.length), start, end }
}

/** What names no character stays as it is written. */
function decodeEntity(entity: string, hexadecimal?: string, decimal?: string, name?: string): string {
  if (name) return NAMED_ENTITIES[name.toLowerCase()] ?? entity
  const codePoint = hexadecimal ? Number.parseInt(hexadecimal, 16) : Number(decimal)
  return codePoint <= LAST_CODE_POINT ? String.fromCodePoint(codePoint) : entity
}
