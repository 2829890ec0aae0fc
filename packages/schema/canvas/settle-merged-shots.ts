import { type GeneratedScript, type GeneratedScriptShot, isGeneratedScript } from '../production/generated-script'
import { reconcileGeneratedScriptShotLinks } from '../production/shots/shot-links'
import type { JsonRecord } from '../record-reading'
import { splitShotUnit } from '../scripts/shots/shot-arrangement'
import { renumberShots } from '../scripts/shots/shot-merging'
import { unlessScriptIsDamaged } from './script-shots'

/**
 * A node's data after a merge of `sides`. Each has numbered the shots of its storyboard for itself, and may have put them together into other
 * clips: what both have a clip for has one afterwards.
 */
export function settleMergedShots(data: JsonRecord, sides: readonly JsonRecord[]): JsonRecord {
  return unlessScriptIsDamaged(data, () => {
    const { script } = data
    if (!isGeneratedScript(script)) return data
    const shots = returnSharedRows(
      script.shots,
      sides.flatMap((side) => (isGeneratedScript(side.script) ? side.script : [])),
    )
    if (shots === script.shots && shots.every(({ index }, position) => index === position + 1)) return data
    return { ...data, script: reconcileGeneratedScriptShotLinks({ ...script, shots: renumberShots(shots) }) }
  })
}

const listRows = ({ id, timelineSegments }: GeneratedScriptShot) =>
  timelineSegments?.length ? timelineSegments.map((row) => row.sourceShotId) : [id]

function returnSharedRows(merged: readonly GeneratedScriptShot[], sides: readonly GeneratedScript[]): readonly GeneratedScriptShot[] {
  if (sides.length < 2) return merged
  const [first = new Set<string>(), ...others] = sides.map(({ shots }) => new Set(shots.flatMap(listRows)))
  const played = new Set(merged.flatMap(listRows))
  const missing = new Set([...first].filter((row) => !played.has(row) && others.every((rows) => rows.has(row))))
  if (missing.size === 0) return merged
  // A clip of one side that is missing whole comes back as it was, and the longest one first.
  const whole = sides
    .flatMap((script) => script.shots.map((clip) => ({ clip, script })))
    .sort((one, other) => listRows(other.clip).length - listRows(one.clip).length)
  const parts = whole.flatMap(({ clip, script }) =>
    (splitShotUnit({ ...script, shots: [clip] }, clip.id, () => clip.id)?.shots ?? []).map((part) => ({ clip: part, script })),
  )
  return [...whole, ...parts].reduce((shots, { clip, script }) => {
    const rows = listRows(clip)
    if (!rows.every((row) => missing.has(row)) || shots.some(({ id }) => id === clip.id)) return shots
    for (const row of rows) missing.delete(row)
    const order = script.shots.flatMap(listRows)
    const earlier = new Set(order.slice(0, order.indexOf(rows[0]!)))
    return shots.toSpliced(shots.findLastIndex((other) => listRows(other).some((row) => earlier.has(row))) + 1, 0, clip)
  }, merged)
}
