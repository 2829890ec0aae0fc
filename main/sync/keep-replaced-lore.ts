import { isEqual } from '#schema/is-equal'
import { mergeTexts } from '#schema/merge-texts'
import { isRecord, type JsonRecord, toRecord } from '#schema/record-reading'

/** Where both have changed the same fact of a world, it says what both have written. Its lore has no history that could bring one back. */
export function keepReplacedLore(base: JsonRecord, [theirs, ours]: readonly [JsonRecord, JsonRecord], united: JsonRecord): JsonRecord {
  const { bundle } = united
  if (!isRecord(bundle)) return united
  const lore = joinFacts(readLore(base), readLore(ours), readLore(theirs))
  return { ...united, bundle: { ...bundle, world: { ...toRecord(bundle.world), lore } } }
}

const readLore = ({ bundle }: JsonRecord) => toRecord(toRecord(toRecord(bundle).world).lore)

/** Agents write what they like: texts and numbers, lists, and facts within facts. Nothing stands for one that isn't there. */
function joinFacts(common: unknown, ours: unknown, theirs: unknown): unknown {
  if (isEqual(ours, theirs) || isEqual(theirs, common)) return ours
  if (isEqual(ours, common)) return theirs
  if (ours === undefined || theirs === undefined) return ours ?? theirs
  if (isRecord(ours) && isRecord(theirs)) {
    const before = toRecord(common)
    const names = new Set([ours, theirs].flatMap(Object.keys))
    const facts = [...names].map((name) => [name, joinFacts(before[name], ours[name], theirs[name])] as const)
    return Object.fromEntries(facts.filter(([, fact]) => fact !== undefined))
  }
  const sides = [common, ours, theirs]
  return sides.some((fact) => typeof fact === 'object')
    ? joinLists(...(sides.map(toItems) as Lists))
    : mergeTexts(...(sides.map(toWords) as Texts))
}

type Lists = [common: unknown[], ours: unknown[], theirs: unknown[]]
type Texts = [common: string, ours: string, theirs: string]

const toItems = (fact: unknown) => (Array.isArray(fact) ? fact : fact === undefined ? [] : [fact])
const toWords = (fact: unknown) => (typeof fact === 'string' ? fact : (JSON.stringify(fact) ?? ''))

function joinLists(...[common, ours, theirs]: Lists): unknown[] {
  const has = (items: readonly unknown[], item: unknown) => items.some((other) => isEqual(other, item))
  const kept = ours.filter((item) => has(theirs, item) || !has(common, item))
  return [...kept, ...theirs.filter((item) => !has(ours, item) && !has(common, item))]
}
