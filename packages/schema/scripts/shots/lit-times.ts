import type { GeneratedScript } from '../../production/generated-script'
import { setFields } from '../../production/set-fields'
import { changeRows, listRowIds, type PlayedCut } from '../../production/shots/editorial-shots'
import { isDaylitMorning, isOfOtherTime, nameTimeOfDay, tellAgeOfLight, TIMES } from '../../production/shots/times-of-day'
import { toText } from '../../record-reading'
import { listPlayedRows } from '../assets/looks-of-scene'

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
 * Where light and plan tell different times of day, the one counts that was written last. A light remembers the plan that it was written for.
 * One that was chosen for a single row of a clip stays when the whole clip is planned anew.
 * `lit` has what the edit says of the lights, and `after` where the rows play by it.
 */
export function noteOldLights(before: GeneratedScript, lit: GeneratedScript, after: GeneratedScript): GeneratedScript {
  const [formerRows, litRows, clips] = [mapRows(before), mapRows(lit), mapClips(lit)]
  return changePlayedRows(before, after, (row, id) => {
    const former = formerRows.get(id)
    // One that comes back, or from another clip's row, knows its own.
    if (!former) return row
    const [planned, location] = [readLocation(former), readLocation(row)]
    const [litRow, clip] = [litRows.get(id), clips.get(id)]
    const isNew = toText(former.lightingMood) !== toText(litRow?.lightingMood)
    if (!isNew && location === planned) return row
    const isMovedWithClip = location === clip?.location && readLocation(litRow) === planned
    if (!isNew && isMovedWithClip && tellAgeOfLight(former).isLitAnew) return keepLight(row, location)
    const light = toText(row.lightingMood)
    const lastPlanned = former.litFor ?? (isOfOtherTime(light, planned) ? '' : planned)
    const writtenFor = isNew ? location : lastPlanned
    const isOwnTime = isNew && Boolean(clip?.besides.some((told) => isOfOtherTime(light, told)))
    const isTold = light !== '' && (writtenFor !== location || isOfOtherTime(light, location) || isOwnTime)
    return setFields({ ...row, litFor: isTold && writtenFor ? writtenFor : undefined })
  })
}

/** A row whose clip plays elsewhere now, in the light that was chosen for the row alone, and at that time of day. */
function keepLight<Row extends PlayedCut>(row: Row, location: string): Row {
  const light = toText(row.lightingMood)
  const sceneLocation = isOfOtherTime(light, location) ? timeAs(location, location, light) : location
  return { ...row, litFor: sceneLocation, directorPlan: { ...row.directorPlan, sceneLocation } }
}

const readLocation = (row: PlayedCut | undefined) => toText(row?.directorPlan?.sceneLocation)

/** By the ids of rows that share a clip, where that plays, and what tells when the others do: another one's plan, and their pictures. */
const mapClips = ({ shots }: GeneratedScript) =>
  new Map(
    shots.flatMap((unit) => {
      const { timelineSegments: rows = [] } = unit
      const location = readLocation(unit)
      return rows.length > 1
        ? rows.map(({ sourceShotId }, at) => {
            const pictures = rows.flatMap(({ visualDescription }, other) => (other === at ? [] : toText(visualDescription)))
            return [sourceShotId, { location, besides: [readLocation(rows[at > 0 ? 0 : 1]), ...pictures] }] as const
          })
        : []
    }),
  )

export const mapRows = (script: GeneratedScript) => new Map(listPlayedRows(script).map(({ id, cut }) => [id, cut]))

/** Each row of the clips that an edit has changed. */
export function changePlayedRows(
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
  if (!former || !lit || planned.join() !== former || !location.endsWith(former) || isDaylitMorning(light, clause)) return location
  return location.slice(0, -former.length) + lit
}
