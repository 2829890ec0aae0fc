import { isRecord, type JsonRecord } from '#schema/record-reading'
import { parseWrittenJson } from './answer-reading'

export interface BrokenOffObject {
  /** Whatever was whole when the text broke off. */
  value: JsonRecord
  /** The member that lacks its last elements. */
  openList: string | undefined
}

/** Brackets, and strings, whose own brackets don't count. The last string may have no end. */
const TOKENS = /"[^"\\]*(?:\\.[^"\\]*)*(?:"|$)|[[\]{}]/gsu

/** Reads a JSON object that broke off, up to its last whole member or the last whole element of a list in it. */
export function readBrokenOffObject(text: string): BrokenOffObject | undefined {
  const json = text.slice(Math.max(0, text.indexOf('{')))
  let depth = 0
  let whole = { end: 0, closing: '' }
  for (const { 0: token, index } of json.matchAll(TOKENS)) {
    if (token === '{' || token === '[') depth += 1
    if (token !== '}' && token !== ']') continue
    depth -= 1
    if (depth === 1) whole = { end: index + 1, closing: '}' }
    if (depth === 2 && token === '}') whole = { end: index + 1, closing: ']}' }
  }
  try {
    const value = parseWrittenJson(json.slice(0, whole.end) + whole.closing)
    return isRecord(value) ? { value, openList: whole.closing === '}' ? undefined : Object.keys(value).at(-1) } : undefined
  } catch {
    return undefined
  }
}
