import { isRecord } from './record-reading'

/**
 * One compact text for one value, without the members that `omitted` names. Keys that are list indices come first, in
 * numeric order, as every JavaScript object has them; the others follow by code units. Stored hashes depend on this order.
 */
export function canonicalJson(value: unknown, omitted?: ReadonlySet<string>): string {
  const ordered = (_key: string, item: unknown) => {
    if (!isRecord(item)) return item
    const keys = Object.keys(item).filter((key) => !omitted?.has(key))
    return Object.fromEntries(keys.sort().map((key) => [key, item[key]]))
  }
  return JSON.stringify(value, ordered) ?? 'null'
}
