import { isRecord } from '#schema/record-reading'

const HOLDS_ADDRESS = /(url|src)s?$/i
/** As browsers read it, which skip blanks before an address and line breaks within. */
const IS_OUTSIDE = /^(?:(?:https?|ftp|file|wss?):|[/\\]{2})/i

/**
 * A package's data without addresses of media that lie elsewhere: whoever wrote it would learn who opens it, and when. What a
 * user has written about such an address stays.
 */
export function withoutOutsideAddresses<Value>(value: Value): Value
export function withoutOutsideAddresses(value: unknown): unknown {
  if (Array.isArray(value)) return value.map((item: unknown) => withoutOutsideAddresses(item))
  if (!isRecord(value)) return value
  const kept: [string, unknown][] = []
  for (const [field, item] of Object.entries(value)) {
    if (!HOLDS_ADDRESS.test(field)) kept.push([field, withoutOutsideAddresses(item)])
    else if (Array.isArray(item)) kept.push([field, withoutOutsideAddresses(item.filter((entry) => !isOutside(entry)))])
    else if (!isOutside(item)) kept.push([field, withoutOutsideAddresses(item)])
  }
  return Object.fromEntries(kept)
}

const isOutside = (value: unknown) => typeof value === 'string' && IS_OUTSIDE.test(value.slice(0, 100).replaceAll(/[\0-\x20]/g, ''))
