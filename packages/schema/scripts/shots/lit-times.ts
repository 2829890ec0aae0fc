import type { GeneratedScript } from '../../production/generated-script'
import { setFields } from '../../production/set-fields'
import { changeRows, listRowIds, type PlayedCut } from '../../production/shots/editorial-shots'
import { toText } from '../../record-reading'
import { listPlayedRows } from '../assets/looks-of-scene'

interface Time {
  words: RegExp
  /** What tells it without naming it, and what it is called then. */
  lights: RegExp
  names: { latin: string; han: string }
}

const TIMES: readonly Time[] = [
  {
    words: /\b(?:dawn|sunrise|daybreak|morning)\b|夜明け|明け方|黎明|拂晓|日出|清晨|早[晨上朝]|上午|午前|朝(?![阳陽日霞])/iu,
    lights: /朝[阳陽日霞]|晨[光曦]/u,
    names: { latin: 'morning', han: '黎明' },
  },
  {
    words: /\b(?:noon|midday|afternoon|daytime)\b|正午|中午|午[后後]|下午|昼(?:下がり|すぎ|間)?|白[天昼]|日中/iu,
    lights: /\bdaylight\b/iu,
    names: { latin: 'daytime', han: '正午' },
  },
  {
    words: /\b(?:evening|dusk|sunset|twilight|nightfall)\b|夕方|夕暮れ|日暮れ|黄昏|傍晚|日[落没]/iu,
    lights: /夕[阳陽日焼照]|晚霞/u,
    names: { latin: 'evening', han: '黄昏' },
  },
  {
    words: /\b(?:mid)?night\b|真?夜中|[深午半子]夜|夜[晚里]?(?!明け)/iu,
    lights: /\bmoon(?:light|lit|beams?)\b|月[光明]|星[光明]/iu,
    names: { latin: 'night', han: '夜' },
  },
]

/** Whoever gives a row the light of another time of day, such as moonlight to a morning, has it play then. */
export function followLights(before: GeneratedScript, after: GeneratedScript): GeneratedScript {
  const formerRows = mapRows(before)
  return changePlayedRows(before, after, (row, id) => {
    const former = formerRows.get(id)
    const [location, planned] = [row, former].map(readLocation)
    if (!former || former.lightingMood === row.lightingMood || location !== planned) return row
    const sceneLocation = timeAs(location!, toText(former.lightingMood), toText(row.lightingMood))
    return sceneLocation === location ? row : { ...row, directorPlan: { ...row.directorPlan, sceneLocation } }
  })
}

/**
 * Where light and plan tell different times of day, the one counts that was written last. An older light remembers what it was written for.
 * `lit` has what the edit says of the lights, and `after` where the rows play by it.
 */
export function noteOldLights(before: GeneratedScript, lit: GeneratedScript, after: GeneratedScript): GeneratedScript {
  const [formerRows, litRows] = [mapRows(before), mapRows(lit)]
  return changePlayedRows(before, after, (row, id) => {
    const former = formerRows.get(id)
    const [planned, location] = [former, row].map(readLocation)
    const isNew = toText(former?.lightingMood) !== toText(litRows.get(id)?.lightingMood)
    if (!isNew && location === planned) return row
    const writtenFor = former?.litFor ?? planned
    const isOld = !isNew && toText(row.lightingMood) !== '' && writtenFor !== location
    return setFields({ ...row, litFor: isOld && writtenFor ? writtenFor : undefined })
  })
}

const readLocation = (row: PlayedCut | undefined) => toText(row?.directorPlan?.sceneLocation)

const mapRows = (script: GeneratedScript) => new Map(listPlayedRows(script).map(({ id, cut }) => [id, cut]))

/** Each row of the clips that an edit has changed. */
function changePlayedRows(
  before: GeneratedScript,
  after: GeneratedScript,
  change: <Row extends PlayedCut>(row: Row, id: string) => Row,
): GeneratedScript {
  const known = new Map(before.shots.map((unit) => [unit.id, unit]))
  const shots = after.shots.map((unit) => {
    const previous = known.get(unit.id)
    if (!previous || previous === unit) return unit
    const ids = listRowIds(unit)
    return changeRows(unit, (row) => {
      // What the clip of a single row tells is carried into that later.
      if (ids.length === 1 && 'sourceShotId' in row) return row
      return change(row, 'sourceShotId' in row ? row.sourceShotId : ids[0]!)
    })
  })
  return shots.some((unit, at) => unit !== after.shots[at]) ? { ...after, shots } : after
}

/**
 * "Exterior, the wood, May morning" in "red evening sun" is "Exterior, the wood, May evening", if the light told the morning before. So the
 * former light brings it back.
 */
function timeAs(location: string, formerLight: string, light: string): string {
  const [former, lit] = [formerLight, light].map((told) => nameTimeOfDay(told, location))
  const clause = /[^，,、；;]*$/u.exec(location)![0]
  const planned = TIMES.flatMap(({ words }) => words.exec(clause)?.[0] ?? [])
  // What stands behind it may be a part of the word, as in 夜半.
  if (!former || !lit || planned.join() !== former || !location.endsWith(former)) return location
  return location.slice(0, -former.length) + lit
}

const listTimes = (text: string) => TIMES.filter(({ words, lights }) => words.test(text) || lights.test(text))

/** Whether the light is one of another time of day than the place is planned for. */
export function isOfOtherTime(light: string, location: string): boolean {
  const [lit, planned] = [listTimes(light), listTimes(location)]
  return lit.length === 1 && planned.length === 1 && lit[0] !== planned[0]
}

/** The time of day that a light tells, as it is called beside a place. Nothing for several, such as blue dusk behind a lamp at night. */
export function nameTimeOfDay(light: string, location: string): string | undefined {
  const [time, ...others] = listTimes(light)
  if (others.length > 0) return undefined
  return time && (time.words.exec(light)?.[0].toLowerCase() ?? time.names[/\p{Script=Han}[^，,、；;]*$/u.test(location) ? 'han' : 'latin'])
}
