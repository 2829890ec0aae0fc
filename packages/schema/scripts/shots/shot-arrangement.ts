import { listRowIds, resolveGeneratedScriptEditorialDurationSeconds } from '../../production/shots/editorial-shots'
import {
  type GeneratedScript,
  type GeneratedScriptShot,
  type GeneratedScriptTimelineSegment,
  mapShotTexts,
} from '../../production/generated-script'
import { createDefaultShotGenerationContract } from '../../production/shots/shot-generation-contract'
import { reconcileGeneratedScriptShotLinks } from '../../production/shots/shot-links'
import { DEFAULT_SHOT_SIZE } from '../../production/shots/shot-size'
import {
  listRowsOf,
  MIN_GENERATION_SECONDS,
  mergeGeneratedScriptShots,
  mergeScriptShotsById,
  renumberShots,
  type ShotMerge,
} from './shot-merging'

// Edits that change which generation units a storyboard has. Their results are stored through `editScript`.

/** `sourceId` goes into `targetId`, which keeps its place. */
export interface ShotMergeRequest {
  targetId: string
  sourceId: string
  /** Where a dragged source plays in the merged unit. Without it the source must be the unit after the target. */
  position?: 'before' | 'after'
}

export interface PlannedShotMerge extends ShotMerge {
  script: GeneratedScript
}

const NEW_SHOT_SECONDS = 5

export const addShot = (script: GeneratedScript, id: string) => insertShot(script, createShot(id), script.shots.length)

/** One that says nothing yet. */
export function createShot(id: string): GeneratedScriptShot {
  return {
    id,
    index: 0,
    durationSeconds: NEW_SHOT_SECONDS,
    ...mapShotTexts(() => ''),
    shotSize: DEFAULT_SHOT_SIZE,
    finalPrompt: '',
    finalPromptStatus: 'pending',
    referencedAssetIds: [],
    directorPlan: {
      ...{ sceneLocation: '', sceneBeat: '', dramaticPurpose: '', cameraAngle: '', composition: '', blocking: '' },
      ...{ openingFrame: '', actionProgression: '', closingFrame: '', propContinuity: '', referenceStrategy: '', transitionIntent: '' },
      physicalConstraints: [],
      generationMode: 'multi_reference',
    },
    generationContract: createDefaultShotGenerationContract({ hasSpeech: false, music: 'global_post' }),
  }
}

export function insertShot(script: GeneratedScript, shot: GeneratedScriptShot, position: number): GeneratedScript {
  return arrange(script, script.shots.toSpliced(position, 0, shot))
}

/** Brings the shots into the order in which the ids first name them. Shots that aren't named stay behind the one before them. */
export function orderShots(script: GeneratedScript, shotIds: readonly (string | undefined)[]): GeneratedScript {
  const places = new Map<string | undefined, number>()
  for (const [place, id] of shotIds.entries()) if (!places.has(id)) places.set(id, place)
  let last = -1
  const placed = script.shots.map((shot) => ({ shot, place: (last = places.get(shot.id) ?? last) }))
  const shots = placed.sort((one, other) => one.place - other.place).map(({ shot }) => shot)
  return shots.every((shot, position) => shot === script.shots[position]) ? script : arrange(script, shots)
}

export function deleteShot(script: GeneratedScript, shotId: string): GeneratedScript | undefined {
  const shots = script.shots.filter(({ id }) => id !== shotId)
  return shots.length < script.shots.length ? arrange(script, shots) : undefined
}

/** Each segment becomes a unit of its own. */
export function splitShotUnit(script: GeneratedScript, shotId: string, createShotId: () => string): GeneratedScript | undefined {
  const position = script.shots.findIndex(({ id }) => id === shotId)
  const unit = script.shots[position]
  const rows = unit ? listRowsOf(unit) : []
  if (!unit || rows.length < 2) return undefined
  const others = script.shots.toSpliced(position, 1)
  const units = rows.map((row, at) => claimIdentity(playAlone(row, unit.timelineSegments?.[at]), [unit], others, createShotId))
  return arrange(script, others.toSpliced(position, 0, ...units))
}

/** Adds a unit that plays one row of another, which has left it. The only row of a unit comes back as that unit. */
export function insertRowOf(
  script: GeneratedScript,
  unit: GeneratedScriptShot,
  segmentIndex: number | undefined,
  position: number,
  createShotId: () => string,
): GeneratedScript {
  const row = listRowsOf(unit)[segmentIndex ?? 0]!
  const alone = segmentIndex === undefined ? unit : playAlone(row, unit.timelineSegments?.[segmentIndex])
  return insertShot(script, claimIdentity(alone, [unit], script.shots, createShotId), position)
}

/** Takes storyboard rows out of the units that play them. What one has left before and after them becomes a unit each. */
export function releaseRows(
  script: GeneratedScript,
  isReleased: (rowId: string, unit: GeneratedScriptShot) => boolean,
  createShotId: () => string,
): GeneratedScript | undefined {
  const units = script.shots.filter((unit) => listRowIds(unit).some((rowId) => isReleased(rowId, unit)))
  if (units.length === 0) return undefined
  const others = script.shots.filter((unit) => !units.includes(unit))
  const parts = new Map(units.map((unit) => [unit, listParts(unit, (rowId) => isReleased(rowId, unit))]))
  const partIds = new Set([...parts.values()].flat().map(({ id }) => id))
  const shots = script.shots.flatMap((unit) => {
    // A unit whose first row plays elsewhere stays the one that its video and other devices know.
    const ownIds = partIds.has(unit.id) ? [] : [unit.id]
    return parts.get(unit)?.map((part) => claimIdentity(part, [unit], others, () => ownIds.pop() ?? createShotId())) ?? unit
  })
  return arrange(script, shots)
}

function listParts(unit: GeneratedScriptShot, isReleased: (rowId: string) => boolean): GeneratedScriptShot[] {
  const parts: GeneratedScriptShot[][] = [[]]
  for (const [at, row] of listRowsOf(unit).entries()) {
    if (isReleased(row.id)) parts.push([])
    else parts.at(-1)!.push(playAlone(row, unit.timelineSegments?.[at]))
  }
  return parts.flatMap((rows) => mergeGeneratedScriptShots(rows)?.shot ?? rows)
}

/** A clip can't be as short as a short cut, which keeps its length in the film. */
function playAlone(row: GeneratedScriptShot, segment: GeneratedScriptTimelineSegment | undefined): GeneratedScriptShot {
  const editorialDurationSeconds = resolveGeneratedScriptEditorialDurationSeconds(row)
  const durationSeconds = Math.max(MIN_GENERATION_SECONDS, editorialDurationSeconds)
  const timelineSegments = segment && [{ ...segment, startSeconds: 0, endSeconds: durationSeconds, durationSeconds }]
  return { ...row, unitRole: 'generation_unit', durationSeconds, editorialDurationSeconds, timelineSegments }
}

/** The script as it would be. An over-long merge is planned all the same, and refused by its warning. */
export function planShotMerge(
  script: GeneratedScript,
  request: ShotMergeRequest,
  createShotId: () => string,
): PlannedShotMerge | undefined {
  const { targetId, sourceId, position } = request
  if (!position) {
    const merged = mergeScriptShotsById(script.shots, [targetId, sourceId])
    return merged && { ...merged.merge, script: arrange(script, merged.shots) }
  }
  const [target, source] = [targetId, sourceId].map((shotId) => script.shots.find(({ id }) => id === shotId))
  if (!target || !source || target === source) return undefined
  const pair = position === 'before' ? [source, target] : [target, source]
  const merge = mergeGeneratedScriptShots(pair.flatMap(listRowsOf))
  if (!merge) return undefined
  const others = script.shots.filter((unit) => !pair.includes(unit))
  const shot = claimIdentity(merge.shot, pair, others, createShotId)
  const shots = script.shots.flatMap((unit) => (unit === source ? [] : unit === target ? shot : unit))
  return { ...merge, shot, script: arrange(script, shots) }
}

/**
 * A unit keeps its id when its first segment moves away, so that segment's id may be taken. The production shot stays with
 * the id that it was made for.
 */
function claimIdentity(
  unit: GeneratedScriptShot,
  replaced: readonly GeneratedScriptShot[],
  others: readonly GeneratedScriptShot[],
  createShotId: () => string,
): GeneratedScriptShot {
  const id = others.some((other) => other.id === unit.id) ? createShotId() : unit.id
  return { ...unit, id, productionShotId: replaced.find((former) => former.id === id)?.productionShotId }
}

function arrange(script: GeneratedScript, shots: readonly GeneratedScriptShot[]): GeneratedScript {
  return reconcileGeneratedScriptShotLinks({ ...script, shots: renumberShots(shots) })
}
