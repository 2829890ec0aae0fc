import { isRecord, type JsonRecord } from './record-reading'

/**
 * A production says the same over and over: each clip notes its prompt and the film's style with all that was ordered by them. Of a
 * canvas with thousands of clips, these texts are by far the most.
 */

/** Shorter ones take no more room than what would stand for them. */
const LONG_TEXT = 32

/**
 * For plain data that is sent in pieces: in the copy, a number stands for each text that was sent before. Numbers of that kind don't
 * occur in stored data.
 */
export function createRepeatsOmission(): <Value>(value: Value) => Value {
  const sent = new Map<string, bigint>()
  const omit = (value: unknown): unknown => {
    if (typeof value === 'string') {
      if (value.length < LONG_TEXT) return value
      const number = sent.get(value)
      if (number === undefined) sent.set(value, BigInt(sent.size))
      return number ?? value
    }
    if (Array.isArray(value)) return value.map(omit)
    return isRecord(value) ? Object.fromEntries(Object.entries(value).map(([key, field]) => [key, omit(field)])) : value
  }
  return omit as <Value>(value: Value) => Value
}

/** Puts the texts of such pieces back, in the pieces themselves. They have to come in the order in which they were sent. */
export function createRepeatsReturn(): <Value>(value: Value) => Value {
  const sent: string[] = []
  return (value) =>
    replaceLeaves(value, (leaf) => {
      if (typeof leaf === 'bigint') return sent[Number(leaf)]
      if (typeof leaf === 'string' && leaf.length >= LONG_TEXT) sent.push(leaf)
      return leaf
    })
}

/** For plain data that is read in pieces: keeps each text only once in memory, where parsed pieces have it as often as it was said. */
export function createTextsKeeper(): <Value>(value: Value) => Value {
  const kept = new Map<string, string>()
  return (value) =>
    replaceLeaves(value, (leaf) => {
      if (typeof leaf !== 'string' || leaf.length < LONG_TEXT) return leaf
      const known = kept.get(leaf)
      if (known === undefined) kept.set(leaf, leaf)
      return known ?? leaf
    })
}

function replaceLeaves<Value>(value: Value, replace: (leaf: unknown) => unknown): Value {
  if (typeof value !== 'object' || value === null) return replace(value) as Value
  const record = value as JsonRecord
  for (const key in record) record[key] = replaceLeaves(record[key], replace)
  return value
}
