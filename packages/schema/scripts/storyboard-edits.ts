import { equalJsonValue } from '../equal-json-value'
import { extractDialogueSpeakerLabels } from '../production/dialogue'
import { expandGeneratedScriptGenerationUnit } from './editorial-shots'
import type { GeneratedScript, GeneratedScriptShot, GeneratedScriptTimelineSegment } from './generated-script'
import { renumberShots } from './shot-merging'

/** Where a script plays one of its rows. */
interface PlayedRow {
  unit: GeneratedScriptShot
  segment?: GeneratedScriptTimelineSegment
}

/** What a row, a unit that plays it alone and its segment hold under the same name. */
const SHARED_FIELDS = [
  'visualDescription',
  'shotSize',
  'lightingMood',
  'cameraMotion',
  'dialogueOrNarration',
  'speechMode',
  'soundEffect',
  'acceptanceCriteria',
  'directorPlan',
  'sourceEvidence',
  'requiredAssetNames',
  'referencedAssetIds',
] as const

const OWN_FIELDS = [
  ...SHARED_FIELDS,
  'emotionChange',
  'durationSeconds',
  'editorialDurationSeconds',
  'generationContract',
  'mentionRefs',
] as const

/**
 * The storyboard table edits generation units. Prompts are written from a unit's segments and the next grouping starts
 * from the stored rows, so every edit of the table passes through here to reach them both.
 */
export function carryStoryboardEdits(before: GeneratedScript, after: GeneratedScript): GeneratedScript {
  const previousUnits = new Map(before.shots.map((unit) => [unit.id, unit]))
  const shots = after.shots.map((unit) => carryIntoOnlySegment(previousUnits.get(unit.id), unit))
  const { editorialShots } = after
  // An edit that writes the rows itself has the last word about them.
  if (!editorialShots?.length || editorialShots !== before.editorialShots) return { ...after, shots }

  const previousRows = mapPlayedRows(before.shots)
  const playedRows = mapPlayedRows(shots)
  const rows = editorialShots
    .filter((row) => playedRows.has(row.id) || !previousRows.has(row.id))
    .map((row) => carryIntoRow(row, previousRows.get(row.id), playedRows.get(row.id)))
  const storedIds = new Set(editorialShots.map((row) => row.id))
  const playedIds = [...playedRows.keys()]
  for (const [position, rowId] of playedIds.entries()) {
    if (storedIds.has(rowId) || previousRows.has(rowId)) continue
    const added = shots.flatMap(expandGeneratedScriptGenerationUnit).filter((row) => row.id === rowId)
    rows.splice(rows.findIndex((row) => row.id === playedIds[position - 1]) + 1, 0, ...added)
  }
  const sameRows = rows.length === editorialShots.length && rows.every((row, index) => row.id === editorialShots[index]?.id)
  return sameRows ? { ...after, shots, editorialShots: rows } : { ...after, ...numberRows(rows, shots) }
}

function mapPlayedRows(units: readonly GeneratedScriptShot[]): Map<string, PlayedRow> {
  return new Map(
    units.flatMap((unit): [string, PlayedRow][] =>
      unit.timelineSegments?.length
        ? unit.timelineSegments.map((segment) => [segment.sourceShotId, { unit, segment }])
        : [[unit.id, { unit }]],
    ),
  )
}

/** The table shows a unit of one row by the unit's own fields; its segment has to tell the same. */
function carryIntoOnlySegment(previous: GeneratedScriptShot | undefined, unit: GeneratedScriptShot): GeneratedScriptShot {
  const [segment] = unit.timelineSegments ?? []
  const [previousSegment] = previous?.timelineSegments ?? []
  if (!previous || previous === unit || !segment || segment.sourceShotId !== previousSegment?.sourceShotId) return unit
  if (!playsAlone({ unit: previous }) || !playsAlone({ unit })) return unit

  const changes: Partial<GeneratedScriptTimelineSegment> = pickChanges(previous, unit, SHARED_FIELDS)
  // A line that names its speakers knows better than the plan that the old line came from.
  if (extractDialogueSpeakerLabels(changes.dialogueOrNarration).length > 0) changes.speakerName = undefined
  if (changes.directorPlan) {
    const { cameraAngle, openingFrame, closingFrame } = changes.directorPlan
    Object.assign(changes, { cameraAngle, continuityIn: openingFrame, continuityOut: closingFrame })
  }
  if (unit.emotionChange !== previous.emotionChange) changes.performance = unit.emotionChange
  if (unit.durationSeconds !== previous.durationSeconds) {
    Object.assign(changes, { startSeconds: 0, endSeconds: unit.durationSeconds, durationSeconds: unit.durationSeconds })
  }
  return Object.keys(changes).length > 0 ? { ...unit, timelineSegments: [{ ...segment, ...changes }] } : unit
}

function carryIntoRow(row: GeneratedScriptShot, previous: PlayedRow | undefined, played: PlayedRow | undefined): GeneratedScriptShot {
  if (!previous || !played || previous.unit === played.unit) return row
  if (playsAlone(previous) && playsAlone(played)) return { ...row, ...pickChanges(previous.unit, played.unit, OWN_FIELDS) }
  // Merging and splitting units rewrites their texts, which says nothing new about the rows.
  if (!previous.segment || !played.segment) return row
  const changes = pickChanges(previous.segment, played.segment, SHARED_FIELDS)
  const { durationSeconds } = played.segment
  if (durationSeconds === previous.segment.durationSeconds) return { ...row, ...changes }
  const generationSeconds = Math.max(row.durationSeconds, durationSeconds)
  return { ...row, ...changes, editorialDurationSeconds: durationSeconds, durationSeconds: generationSeconds }
}

function playsAlone({ unit }: Pick<PlayedRow, 'unit'>): boolean {
  return (unit.timelineSegments?.length ?? 0) < 2
}

function pickChanges<T extends object, K extends keyof T>(previous: T, next: T, keys: readonly K[]): Partial<Pick<T, K>> {
  const changes: Partial<Pick<T, K>> = {}
  for (const key of keys) if (!equalJsonValue(previous[key], next[key])) changes[key] = next[key]
  return changes
}

/** Rows are numbered without gaps, and their segments know them by their numbers. */
function numberRows(
  rows: readonly GeneratedScriptShot[],
  units: readonly GeneratedScriptShot[],
): Pick<GeneratedScript, 'shots' | 'editorialShots'> {
  const numbers = new Map(rows.map((row, position) => [row.id, position + 1]))
  const numberSegment = (segment: GeneratedScriptTimelineSegment) => ({
    ...segment,
    sourceShotIndex: numbers.get(segment.sourceShotId) ?? segment.sourceShotIndex,
  })
  return {
    editorialShots: renumberShots(rows),
    shots: units.map((unit) => (unit.timelineSegments ? { ...unit, timelineSegments: unit.timelineSegments.map(numberSegment) } : unit)),
  }
}
