import { clamp, isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'
import { parseEmbeddedJson } from '../db'

interface Paging {
  total: number
  offset: number
  /** Absent on the last page. */
  nextOffset?: number
}

export type EvidencePage = { pointer: string } & (
  | (Paging & { kind: 'text'; text: string })
  | (Paging & { kind: 'array'; items: unknown[] })
  | (Paging & { kind: 'object'; fields: JsonRecord })
  | { kind: 'value'; value: unknown }
)

// All in the units of `transportSize`.
const PAGE_SIZE = 8000
const TEXT_PAGE_SIZE = 7000
const LARGEST_ENTRY = 4000
const SMALLEST_ROOM = 1000

/** Names a piece of evidence. It grants nothing: the reader's access is checked when it is read. */
export function evidenceUri(conversationId: string, evidenceId: string): string {
  return `tovan://agent_session/${conversationId}/evidence/${evidenceId}`
}

/** A part of any stored value that is small enough to show to a model. What is too large is named by a pointer to read on from. */
export function evidencePage(evidence: unknown, givenPointer = '', offset = 0, limit = 50): EvidencePage {
  const pointer = givenPointer || (isJsonToolResult(evidence) ? '/content/0/text' : '')
  const value = structuredEvidence(walk(evidence, pointer))
  const count = clamp(limit, 1, 100)
  const paging = (total: number, shown: number): Paging => ({
    total,
    offset,
    ...(offset + shown < total && { nextOffset: offset + shown }),
  })

  if (typeof value === 'string') {
    let text = value.slice(offset, offset + Math.min(count * 100, 5000))
    while (transportSize(text) > TEXT_PAGE_SIZE) text = text.slice(0, Math.ceil(text.length / 2))
    return { pointer, kind: 'text', text, ...paging(value.length, text.length) }
  }
  if (typeof value !== 'object' || value === null) return { pointer, kind: 'value', value }

  const isList = Array.isArray(value)
  const entries = Object.entries(value)
  const shown: [string, unknown][] = []
  let room = PAGE_SIZE - transportSize(pointer)
  for (const [name, item] of entries.slice(offset, offset + count)) {
    if (room <= SMALLEST_ROOM) break
    if (!isList) room -= transportSize(name)
    const whole = structuredEvidence(item)
    const fits = transportSize(whole) <= Math.min(LARGEST_ENTRY, room)
    const entry = fits ? whole : referTo(whole, `${pointer}/${name.replaceAll('~', '~0').replaceAll('/', '~1')}`)
    room -= transportSize(entry)
    shown.push([name, entry])
  }
  const page = { pointer, ...paging(entries.length, shown.length) }
  return isList
    ? { ...page, kind: 'array', items: shown.map(([, item]) => item) }
    : { ...page, kind: 'object', fields: Object.fromEntries(shown) }
}

/** JSON inside a text is read like the value that it stands for. */
function structuredEvidence(value: unknown): unknown {
  return typeof value === 'string' ? (parseEmbeddedJson(value) ?? value) : value
}

function isJsonToolResult(value: unknown): boolean {
  const content = toList(toRecord(value).content)
  const { type, text } = toRecord(content[0])
  return content.length === 1 && type === 'text' && structuredEvidence(text) !== text
}

function walk(root: unknown, pointer: string): unknown {
  const [start, ...tokens] = pointer.split('/')
  if (start !== '') throw new Error('AGENT_EVIDENCE_POINTER_INVALID')
  return tokens.reduce((current, token) => {
    const [parent, name] = [structuredEvidence(current), token.replaceAll('~1', '/').replaceAll('~0', '~')]
    const isMember = typeof parent === 'object' && parent !== null && Object.prototype.propertyIsEnumerable.call(parent, name)
    if (!isMember) throw new Error('AGENT_EVIDENCE_POINTER_INVALID')
    return (parent as JsonRecord)[name]
  }, root)
}

function referTo(value: unknown, readPointer: string): JsonRecord {
  const identity = isRecord(value) ? ['id', 'name', 'title', 'type'].map((key) => [key, value[key]] as const) : []
  return {
    readPointer,
    kind: Array.isArray(value) ? 'array' : typeof value,
    ...Object.fromEntries(identity.filter(([, text]) => typeof text === 'string' && text.length <= 200)),
  }
}

/** The room that a value takes as a text inside another JSON document, which is how tool results travel. */
function transportSize(value: unknown): number {
  return JSON.stringify(JSON.stringify(value) ?? 'null').length
}
