import { isEqual } from '../../is-equal'
import { extractDialogueSpeakerLabels } from '../../production/voices/dialogue'
import { expandGeneratedScriptGenerationUnit } from '../../production/shots/editorial-shots'
import {
  type GeneratedScript,
  type GeneratedScriptShot,
  type GeneratedScriptTimelineSegment,
  SHOT_CONTENT_FIELDS,
} from '../../production/generated-script'
import { followLooksOfScenes } from '../assets/followed-looks'
import { takeOffLooks } from '../assets/named-looks'
import { followShotEdits } from './follow-shot-edits'
import { noteFormerAssets } from './former-assets'
import { followLights, noteOldLights } from './lit-times'
import { followPlannedPlaces } from './moved-places'
import { returnVoicesToClips, withoutFormerVoices } from './former-voices'
import { speakGivenLines } from './given-lines'
import { settlePromptStatuses } from '../prompt-sources/prompt-source'
import { notePlannedPictures } from './planned-pictures'
import { syncScriptShotAssetReferences } from '../mentions/script-asset-mentions'
import { outdateStrangersPrompts } from './newcomers'
import { leaveNamesToNewcomers } from './renamed-asset'
import { renumberShots } from './shot-merging'

/** A storyboard row as the unit that plays it has it now. */
interface PlayedRow {
  unit: GeneratedScriptShot
  row: GeneratedScriptShot
}

/** What a row, a unit that plays it alone and its segment hold under the same name. */
const SHARED_FIELDS = [
  ...SHOT_CONTENT_FIELDS.filter((field) => field !== 'emotionChange'),
  'acceptanceCriteria',
  'directorPlan',
  'sourceEvidence',
  'requiredAssetNames',
  'looksOfScene',
  'formerLooks',
  'formerAssetNames',
  'newPlaceNames',
  'formerPlace',
  'plannedPicture',
  'litFor',
  'referencedAssetIds',
  'intendedCut',
  'lengthBeforeLine',
] as const

const ROW_FIELDS = [...SHARED_FIELDS, 'emotionChange', 'editorialDurationSeconds'] as const
/** A unit of several rows has these in common for all of them. */
const UNIT_FIELDS = ['durationSeconds', 'generationContract', 'mentionRefs'] as const

/**
 * What is stored after any edit of a script's shots or assets: the edit reaches segments and rows, and the shots' references
 * and prompts follow the assets. An edit that answers nothing, or the script itself, changes nothing.
 */
export function editScript(script: GeneratedScript, edit: (script: GeneratedScript) => GeneratedScript | undefined): GeneratedScript {
  const given = edit(script) ?? script
  if (given === script) return script
  const edited = leaveNamesToNewcomers(script, given)
  const spoken = carryStoryboardEdits(script, edited)
  const reworded = notePlannedPictures(script, spoken)
  const lit = followLights(script, withoutFormerVoices(script, speakGivenLines(script, reworded)))
  const moved = noteOldLights(script, lit, followPlannedPlaces(script, lit))
  const heard = noteFormerAssets(script, followLooksOfScenes(script, takeOffLooks(script, moved)))
  const carried = heard === spoken ? spoken : carryStoryboardEdits(spoken, heard)
  // A new grouping words its shots anew without changing what they show.
  const isRegrouped = edited.editorialShots !== script.editorialShots
  const followed = isRegrouped ? carried : returnVoicesToClips(followShotEdits(script, carried))
  return syncScriptShotAssetReferences(outdateStrangersPrompts(script, settlePromptStatuses(script, followed))).script
}

/**
 * The storyboard table edits generation units. Prompts are written from a unit's segments and the next grouping starts
 * from the stored rows, so an edit has to reach them both.
 */
function carryStoryboardEdits(before: GeneratedScript, after: GeneratedScript): GeneratedScript {
  const previousUnits = new Map(before.shots.map((unit) => [unit.id, unit]))
  const shots = after.shots.map((unit) => carryIntoOnlySegment(previousUnits.get(unit.id), unit))
  const { editorialShots } = after
  // An edit that writes the rows itself has the last word about them.
  if (!editorialShots?.length || !isEqual(editorialShots, before.editorialShots)) return { ...after, shots }

  const previousRows = mapPlayedRows(before.shots)
  const playedRows = mapPlayedRows(shots)
  const rows = editorialShots
    .filter((row) => playedRows.has(row.id) || !previousRows.has(row.id))
    .map((row) => carryIntoRow(row, previousRows.get(row.id), playedRows.get(row.id)))
  const storedIds = new Set(editorialShots.map((row) => row.id))
  let previousId: string | undefined
  for (const [rowId, { row }] of playedRows) {
    const isNew = !storedIds.has(rowId) && !previousRows.has(rowId)
    if (isNew) rows.splice(rows.findIndex(({ id }) => id === previousId) + 1, 0, row)
    previousId = rowId
  }
  // Or the next grouping would put a moved cut back.
  const places = new Map([...playedRows.keys()].map((rowId, place) => [rowId, place]))
  if (rows.every(({ id }) => places.has(id))) rows.sort((one, other) => Number(places.get(one.id)) - Number(places.get(other.id)))
  return { ...after, ...numberRows(rows, shots) }
}

/** The table shows a unit of one row by the unit's own fields; its segment has to tell the same. */
function carryIntoOnlySegment(previous: GeneratedScriptShot | undefined, unit: GeneratedScriptShot): GeneratedScriptShot {
  const [segment] = unit.timelineSegments ?? []
  if (!previous || previous === unit || !segment || !playsOneRow(previous) || !playsOneRow(unit)) return unit
  if (previous.timelineSegments?.[0]?.sourceShotId !== segment.sourceShotId) return unit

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

/** Only what the edit changed: a plan may have chosen other words and framings than the row has. */
function carryIntoRow(row: GeneratedScriptShot, previous: PlayedRow | undefined, played: PlayedRow | undefined): GeneratedScriptShot {
  if (!previous || !played || previous.unit === played.unit) return row
  const playedAlone = playsOneRow(previous.unit) && playsOneRow(played.unit)
  const isReworded = previous.row.visualDescription !== played.row.visualDescription
  // Or the row would keep the length that a longer line took.
  const { clipSeconds = row.durationSeconds } = row.lengthBeforeLine ?? {}
  const edited = {
    ...row,
    ...(!playedAlone && { durationSeconds: clipSeconds }),
    // Or a longer clip would count as a longer cut.
    editorialDurationSeconds: row.editorialDurationSeconds ?? previous.row.editorialDurationSeconds,
    ...pickChanges(previous.row, played.row, ROW_FIELDS),
    ...(isReworded && { mentionRefs: played.row.mentionRefs }),
    ...(playedAlone && pickChanges(previous.unit, played.unit, UNIT_FIELDS)),
  }
  const { lengthBeforeLine } = edited
  return {
    ...edited,
    ...(lengthBeforeLine && { lengthBeforeLine: { ...lengthBeforeLine, clipSeconds: lengthBeforeLine.clipSeconds ?? clipSeconds } }),
    durationSeconds: Math.max(edited.durationSeconds, edited.editorialDurationSeconds ?? 0),
  }
}

function mapPlayedRows(units: readonly GeneratedScriptShot[]): Map<string, PlayedRow> {
  return new Map(units.flatMap((unit) => expandGeneratedScriptGenerationUnit(unit).map((row) => [row.id, { unit, row }] as const)))
}

function playsOneRow(unit: GeneratedScriptShot): boolean {
  return (unit.timelineSegments?.length ?? 0) < 2
}

function pickChanges<T extends object, K extends keyof T>(previous: T, next: T, keys: readonly K[]): Partial<Pick<T, K>> {
  const changes: Partial<Pick<T, K>> = {}
  for (const key of keys) if (!isEqual(previous[key], next[key])) changes[key] = next[key]
  return changes
}

/** Rows are numbered without gaps, and their segments know them by their numbers. */
export function numberRows(
  rows: readonly GeneratedScriptShot[],
  units: readonly GeneratedScriptShot[],
): Pick<GeneratedScript, 'shots' | 'editorialShots'> {
  const numbers = new Map(rows.map((row, position) => [row.id, position + 1]))
  const numberOf = ({ sourceShotId, sourceShotIndex }: GeneratedScriptTimelineSegment) => numbers.get(sourceShotId) ?? sourceShotIndex
  return {
    editorialShots: renumberShots(rows),
    // The table draws a unit anew only when it is another one.
    shots: units.map((unit) =>
      unit.timelineSegments?.some((segment) => segment.sourceShotIndex !== numberOf(segment))
        ? { ...unit, timelineSegments: unit.timelineSegments.map((segment) => ({ ...segment, sourceShotIndex: numberOf(segment) })) }
        : unit,
    ),
  }
}
