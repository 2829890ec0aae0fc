import { createUniqueNumberedEntityName } from '#schema/copy-names'
import { isEqual } from '#schema/is-equal'
import { createRandomUuid } from '#schema/random-uuid'
import { isRecord, type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'

const TEXTS = ['stylePrompt', 'negativePrompt']

/** Where both have rewritten a style of a world, the other one stays beside it, under a name of its own. */
export function keepReplacedStyles(base: JsonRecord, sides: readonly JsonRecord[], united: JsonRecord): JsonRecord {
  const { bundle } = united
  const world = toRecord(toRecord(bundle).world)
  const [before, after] = [base, united].map((snapshot) => new Map(listStyles(snapshot).map((style) => [style.id, style])))
  const profiles = listStyles(united)
  for (const style of sides.flatMap(listStyles)) {
    const [known, now] = [before!.get(style.id), after!.get(style.id)]
    const isLost = (field: string) => Boolean(style[field]) && [known?.[field], now?.[field]].every((text) => !isEqual(text, style[field]))
    if (!now || !TEXTS.some(isLost)) continue
    const named = profiles.map(({ id, name }) => ({ id: toText(id), name: toText(name) }))
    profiles.push({ ...style, id: createRandomUuid(), name: createUniqueNumberedEntityName(toText(style.name), named) })
  }
  if (!isRecord(bundle) || profiles.length === after!.size) return united
  return { ...united, bundle: { ...bundle, world: { ...world, style: { ...toRecord(world.style), profiles } } } }
}

const listStyles = ({ bundle }: JsonRecord) => toList(toRecord(toRecord(toRecord(bundle).world).style).profiles).map(toRecord)
