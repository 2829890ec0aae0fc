import type { GeneratedScript, GeneratedScriptMentionRef, GeneratedScriptShot, ShotTextField } from '../../production/generated-script'
import { changeRows, listRowIds, resolveGeneratedScriptEditorialDurationSeconds } from '../../production/shots/editorial-shots'
import { resolveRequiredAssetIds } from '../mentions/mention-candidates'
import { readScriptMentions } from '../mentions/referenced-assets'
import { createShot, deleteShot, insertRowOf, insertShot, releaseRows } from './shot-arrangement'
import { MAX_MERGED_SHOT_DURATION_SECONDS } from './shot-merging'
import { createDurationPatch, createSegmentDurationPatch, createSegmentTextPatch, createTextPatch, type ShotPatch } from './shot-patches'
import { updateShot } from './shot-updates'
import { moveGeneratedScriptTimelineSegment, removeTimelineSegment } from './timeline-segments'

// What the storyboard table does, for whoever knows a row by its id and not by the clip that plays it. Stored through `editScript`.

/** Where the storyboard plays a row. The position in the unit is left out for a unit that plays the row alone. */
export interface PlayedPlace {
  shotId: string
  segmentIndex?: number
}

export function findPlace({ shots }: GeneratedScript, rowId: string | undefined): PlayedPlace | undefined {
  for (const { id: shotId, timelineSegments = [] } of shots) {
    const segmentIndex = timelineSegments.findIndex(({ sourceShotId }) => sourceShotId === rowId)
    if (timelineSegments.length > 1 && segmentIndex >= 0) return { shotId, segmentIndex }
    if (timelineSegments.length > 1 ? false : segmentIndex === 0 || (timelineSegments.length === 0 && shotId === rowId)) return { shotId }
  }
  return undefined
}

/** With mentions, they take the place of the frame's former ones. */
export function writeRow(
  script: GeneratedScript,
  rowId: string,
  field: ShotTextField,
  text: string,
  mentionRefs?: GeneratedScriptMentionRef[],
): GeneratedScript {
  return editRow(script, rowId, (unit, { segmentIndex }) => {
    const isAlone = segmentIndex === undefined
    if (field === 'emotionChange')
      return isAlone ? { emotionChange: text } : patchSegment(unit, segmentIndex, () => ({ performance: text }))
    const edit = { field, text, mentionRefs }
    return isAlone ? createTextPatch(script, unit, edit) : createSegmentTextPatch(script, unit, segmentIndex, edit)
  })
}

/**
 * How long the row plays. A clip that is too short for it becomes longer, and `neededSeconds` is the least that it can have then. One that is yet
 * to be made becomes shorter as well.
 */
export function retimeRow(
  script: GeneratedScript,
  rowId: string,
  seconds: number,
  neededSeconds: number,
  isToBeMade = false,
): GeneratedScript {
  return editRow(script, rowId, (unit, { segmentIndex }) =>
    segmentIndex === undefined
      ? timeCut(unit, seconds, fitClip(unit, seconds, neededSeconds, isToBeMade))
      : createSegmentDurationPatch(unit, segmentIndex, seconds),
  )
}

/** Where the row plays, as its plan says it. An empty text is no place. */
export function moveRow(script: GeneratedScript, rowId: string, sceneLocation: string | undefined): GeneratedScript {
  const { candidates, scenes } = readScriptMentions(script)
  const isPlace = (name: string) =>
    resolveRequiredAssetIds([name], candidates, undefined).some((id) => scenes.some((scene) => scene.id === id))
  return editRow(script, rowId, (unit) =>
    changeRows(unit, (row) => {
      if ('sourceShotId' in row && row.sourceShotId !== rowId) return row
      return {
        ...row,
        directorPlan: { ...row.directorPlan, ...(sceneLocation !== undefined && { sceneLocation }) },
        ...(sceneLocation === '' && { requiredAssetNames: row.requiredAssetNames?.filter((name) => !isPlace(name)) }),
      }
    }),
  )
}

/** Between two cuts of one clip it becomes another cut of it, unless no clip can be as long. */
export function insertRow(script: GeneratedScript, row: GeneratedScriptShot, previousId: string | undefined): GeneratedScript {
  const place = findPlace(script, previousId)
  const position = script.shots.findIndex(({ id }) => id === place?.shotId)
  const inserted = insertShot(script, row, position + 1)
  const unit = script.shots[position]
  const segmentIndex = (unit?.timelineSegments ?? []).findIndex(({ sourceShotId }) => sourceShotId === previousId) + 1
  if (!unit || segmentIndex === 0 || segmentIndex === unit.timelineSegments?.length) return inserted
  const seconds = [unit, row].map(resolveGeneratedScriptEditorialDurationSeconds)
  if (seconds[0]! + seconds[1]! > MAX_MERGED_SHOT_DURATION_SECONDS) return inserted
  const target = { shotId: unit.id, segmentIndex }
  return moveGeneratedScriptTimelineSegment(inserted, { shotId: row.id, segmentIndex: 0 }, target) ?? inserted
}

/** As a clip of its own, also between two cuts of another one, which becomes two. */
export function insertRowAlone(
  script: GeneratedScript,
  row: GeneratedScriptShot,
  previousId: string | undefined,
  createShotId: () => string,
): GeneratedScript {
  // What a clip has before and after a row that is taken out of it becomes a clip each.
  const parted = releaseRows(insertRow(script, row, previousId), (rowId) => rowId === row.id, createShotId) ?? script
  const place = findPlace(parted, previousId)
  return insertShot(parted, row, parted.shots.findIndex(({ id }) => id === place?.shotId) + 1)
}

/**
 * Gives rows of one clip other numbers: those that they have once all of them are moved. Between two cuts of a clip that has room for it, a row is
 * another cut of that, and elsewhere a clip of its own; those that go side by side share it. A clip that goes there whole stays that clip.
 */
export function renumberRows(
  script: GeneratedScript,
  numbers: ReadonlyMap<string, number>,
  mostSeconds: number,
  createShotId: () => string,
): GeneratedScript {
  const order = orderRows(script, numbers)
  const moved = order.filter((rowId) => numbers.has(rowId))
  const findPrevious = (rowId: string) => order[order.indexOf(rowId) - 1]
  const clip = script.shots.find(({ id }) => id === findPlace(script, moved[0])?.shotId)
  const isWhole =
    clip && listRowIds(clip).length === moved.length && order.indexOf(moved[0]!) + moved.length - 1 === order.indexOf(moved.at(-1)!)
  const started = isWhole && moved.length > 1 ? moveClip(script, clip, findPrevious(moved[0]!), mostSeconds, createShotId) : script
  return moved.reduce((after, rowId) => {
    const previousId = findPrevious(rowId)
    return placeRow(after, rowId, previousId, numbers.has(previousId ?? ''), mostSeconds, createShotId)
  }, started)
}

/** Of two that ask for the same number, the first one gets it. */
function orderRows({ shots }: GeneratedScript, numbers: ReadonlyMap<string, number>): string[] {
  const rowIds = shots.flatMap(listRowIds)
  const moved = rowIds.filter((rowId) => numbers.has(rowId)).toSorted((one, other) => numbers.get(one)! - numbers.get(other)!)
  return moved.reduce(
    (order, rowId, at) => order.toSpliced(Math.max(numbers.get(rowId)! - 1, order.indexOf(moved[at - 1] ?? '') + 1), 0, rowId),
    rowIds.filter((rowId) => !numbers.has(rowId)),
  )
}

/** Nothing where its rows become further cuts of another one. */
function moveClip(
  script: GeneratedScript,
  clip: GeneratedScriptShot,
  previousId: string | undefined,
  mostSeconds: number,
  createShotId: () => string,
): GeneratedScript {
  const rowIds = script.shots.flatMap(listRowIds)
  if (rowIds[rowIds.indexOf(listRowIds(clip)[0]!) - 1] === previousId) return script
  const others = deleteShot(script, clip.id)!
  const around = others.shots.find((shot) =>
    listRowIds(shot)
      .slice(0, -1)
      .includes(previousId ?? ''),
  )
  const seconds = [clip, around].map((shot) => (shot ? resolveGeneratedScriptEditorialDurationSeconds(shot) : 0))
  if (around && seconds[0]! + seconds[1]! <= mostSeconds) return script
  const place = createShot(createShotId())
  const parted = insertRowAlone(others, place, previousId, createShotId)
  const position = parted.shots.findIndex(({ id }) => id === place.id)
  return insertShot(deleteShot(parted, place.id)!, clip, position)
}

/** Behind another row, or as the first one. */
function placeRow(
  script: GeneratedScript,
  rowId: string,
  previousId: string | undefined,
  isWithPrevious: boolean,
  mostSeconds: number,
  createShotId: () => string,
): GeneratedScript {
  const { shotId, segmentIndex } = findPlace(script, rowId) ?? {}
  const clip = script.shots.find(({ id }) => id === shotId)
  const allIds = script.shots.flatMap(listRowIds)
  if (!clip || allIds[allIds.indexOf(rowId) - 1] === previousId) return script
  const rowIds = allIds.filter((id) => id !== rowId)
  const nextId = rowIds[rowIds.indexOf(previousId ?? '') + 1]
  const [previous, next] = [previousId, nextId].map((id) => findPlace(script, id))
  const moveTo = (unitId: string, position: number) =>
    moveGeneratedScriptTimelineSegment(
      script,
      { shotId: clip.id, segmentIndex: segmentIndex ?? 0 },
      { shotId: unitId, segmentIndex: position },
    ) ?? script
  if (next?.shotId === clip.id) return moveTo(clip.id, next.segmentIndex!)
  if (previous?.shotId === clip.id) return moveTo(clip.id, previous.segmentIndex! + 1)

  const around = previous && (previous.shotId === next?.shotId || isWithPrevious) ? previous : undefined
  const joined = around && moveTo(around.shotId, (around.segmentIndex ?? 0) + 1)
  const seconds = joined?.shots.filter(({ id }) => id === around?.shotId).map(resolveGeneratedScriptEditorialDurationSeconds)
  if (joined && seconds!.every((length) => length <= mostSeconds)) return joined
  const others = joined ? releaseRows(joined, (id) => id === rowId, createShotId) : deleteRow(script, rowId)
  const position = others!.shots.findIndex((shot) => listRowIds(shot).includes(previousId ?? '')) + 1
  return insertRowOf(others!, clip, segmentIndex, position, createShotId)
}

/** Its clip goes with it unless that plays others, too. */
export function deleteRow(script: GeneratedScript, rowId: string): GeneratedScript | undefined {
  const place = findPlace(script, rowId)
  if (!place) return undefined
  const { shotId, segmentIndex } = place
  return segmentIndex === undefined ? deleteShot(script, shotId) : removeTimelineSegment(script, { shotId, segmentIndex })
}

function editRow(
  script: GeneratedScript,
  rowId: string,
  createPatch: (unit: GeneratedScriptShot, place: PlayedPlace) => ShotPatch,
): GeneratedScript {
  const place = findPlace(script, rowId)
  return (place && updateShot(script, place.shotId, (unit) => createPatch(unit, place))) ?? script
}

/** With the length that it was planned for, nobody has timed the row. */
function timeCut(unit: GeneratedScriptShot, seconds: number, clipSeconds: number): ShotPatch {
  const { durationSeconds, intendedCut } = unit
  const planned = intendedCut ?? { seconds: resolveGeneratedScriptEditorialDurationSeconds(unit), clipSeconds: durationSeconds }
  const isAsPlanned = seconds === planned.seconds && clipSeconds === planned.clipSeconds
  return {
    ...{ intendedCut: isAsPlanned ? undefined : planned },
    ...createDurationPatch(unit, clipSeconds),
    editorialDurationSeconds: seconds,
  }
}

/**
 * The seconds of a clip whose row plays that long. One that was made longer for its row gets its own length back with it. Where somebody has
 * chosen what the film plays of a clip, it keeps its length.
 */
function fitClip(unit: GeneratedScriptShot, rowSeconds: number, neededSeconds: number, isToBeMade: boolean): number {
  const { durationSeconds, editorialDurationSeconds, intendedCut, lengthBeforeLine: line } = unit
  const planned = intendedCut?.seconds === rowSeconds ? intendedCut.clipSeconds : undefined
  const ownSeconds = line?.lineSeconds === editorialDurationSeconds ? line?.clipSeconds : undefined
  const isChosenCut = intendedCut !== undefined && intendedCut.clipSeconds === undefined
  const isShortened = isToBeMade && !isChosenCut && rowSeconds < (editorialDurationSeconds ?? durationSeconds)
  return planned ?? Math.max(ownSeconds ?? (isShortened ? 0 : durationSeconds), neededSeconds)
}

type Segment = NonNullable<GeneratedScriptShot['timelineSegments']>[number]

function patchSegment(unit: GeneratedScriptShot, index: number, createPatch: (row: Segment) => Partial<Segment>): ShotPatch {
  const segment = unit.timelineSegments?.[index]
  return segment ? { timelineSegments: unit.timelineSegments?.with(index, { ...segment, ...createPatch(segment) }) } : {}
}
