import { isRecord, type JsonRecord, toSnakeCase } from './record-reading'

const STRAYS: readonly unknown[] = [
  null,
  true,
  false,
  0,
  -1,
  2.5,
  1e308,
  '',
  ' \n',
  'true',
  '12',
  ' 雨夜：“走。” ',
  '🎬'.repeat(900),
  '__proto__',
  'constructor',
  [],
  [null, '', ' a ', 'a', 7, {}],
  {},
  { id: '', type: 'cut', name: 3 },
]

/**
 * For tests: the sample itself, then variants of it as a careless writer would leave them, with parts missing, doubled,
 * moved, of another type or under snake_case keys. The same sample always gives the same variants.
 */
export function* hostileVariants(sample: unknown, count = 400): Generator<unknown> {
  const random = seededRandom(20240607)
  const pick = <T>(items: readonly T[]) => items[Math.floor(random() * items.length)] as T

  function mutate(value: unknown, rate: number): unknown {
    if (random() < rate) return pick(STRAYS)
    if (typeof value === 'string') return random() < rate ? pick([` ${value}\t`, value.toUpperCase(), `${value} ${value}`, 4]) : value
    if (typeof value === 'number') return random() < rate ? pick([-value, value * 1000, value + 0.5, String(value)]) : value
    if (Array.isArray(value)) {
      const items = value.flatMap((item) => (random() < rate ? pick([[], [item, item], [item, mutate(item, rate)]]) : [mutate(item, rate)]))
      return random() < rate ? items.toReversed() : items
    }
    if (!isRecord(value)) return value
    const record: JsonRecord = {}
    for (const [key, item] of Object.entries(value)) {
      if (random() < rate) continue
      record[random() < rate ? toSnakeCase(key) : key] = mutate(item, rate)
    }
    return random() < rate ? { ...record, surplus: pick(STRAYS) } : record
  }

  yield sample
  yield undefined
  yield* STRAYS
  for (let index = 0; index < count; index += 1) yield mutate(sample, pick([0.03, 0.1, 0.25]))
}

/**
 * For tests: tells the shortest hostile variant that a normaliser throws on or changes in place, or whose result reads
 * differently once it has been stored as JSON and normalised again.
 */
export function findNormaliserFault(normalize: (value: unknown) => unknown, sample: unknown): string | undefined {
  const faults = Array.from(hostileVariants(sample), (value) => describeFault(normalize, value)).filter((fault) => fault !== undefined)
  return faults.sort((first, second) => first.length - second.length)[0]
}

function describeFault(normalize: (value: unknown) => unknown, value: unknown): string | undefined {
  const input = JSON.stringify(value)
  try {
    const stored = JSON.stringify(normalize(value))
    if (JSON.stringify(value) !== input) return `changed its input ${input}`
    const again = stored === undefined ? undefined : JSON.stringify(normalize(JSON.parse(stored)))
    return again === stored ? undefined : `for ${input}\ngave ${stored}\nthen ${again}`
  } catch (error) {
    return `threw ${String(error)} for ${input}`
  }
}

function seededRandom(seed: number): () => number {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296
  }
}
