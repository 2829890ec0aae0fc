import { normalizeVideoDurationSecondsForModel, VOLCENGINE_SEEDANCE_25_MODEL } from '../generation/video-models'
import type { CanvasDocument, CanvasWindow } from './canvas-document'
import { indexInputs } from './canvas-index'
import { isGenerationRunning } from './generation-state/run-ownership'
import type { VideoGenerationData } from './node-data'
import { isEqual } from '../is-equal'
import type { GeneratedScript, GeneratedScriptShot } from '../production/generated-script'
import { resolveGeneratedScriptEditorialShots } from '../production/shots/editorial-shots'
import { type JsonRecord, toText, toTexts } from '../record-reading'
import { findScriptShot, isStoryboardGuideBoard, mapGeneratedScripts, readGuideBoardBinding, unlessScriptIsDamaged } from './script-shots'

/**
 * The canvas after an edit of a storyboard. A clip plays as long in its film as the edited shot. That of a shot that was deleted stays
 * on the canvas and leaves the film, unless the shot's cuts have joined another clip, which may still have to be made.
 */
export function followStoryboardEdit(
  document: CanvasDocument,
  scriptWindowId: string,
  before: GeneratedScript,
  after: GeneratedScript,
): CanvasDocument {
  const marked = markNodesOfRemovedShots(document.windows, scriptWindowId, before, after)
  const shots = new Map(after.shots.map((shot) => [shot.id, shot]))
  const isPlayed = createRowTest(after)
  const deleted = new Set<string>()
  const windows = marked.map((window, position) => {
    const { type, data } = window
    if (type !== 'video-generation' || data.sourceScriptWindowId !== scriptWindowId) return window
    const known = findScriptShot(before, data.sourceScriptShotId, data.sourceScriptShotIndex)
    if (known && data.sourceScriptShotMissing && window !== document.windows[position] && !isPlayed(known.id)) deleted.add(window.id)
    const shot = !data.sourceScriptShotMissing && shots.get(known?.id ?? '')
    if (!known || !shot) return window
    const patch = {
      ...(shot.durationSeconds !== known.durationSeconds && followLength(data, known, shot)),
      ...(shot.editorialDurationSeconds !== known.editorialDurationSeconds &&
        playSameRows(known, shot) && { editorialDurationSeconds: shot.editorialDurationSeconds }),
    }
    return Object.keys(patch).length > 0 ? { ...window, data: { ...data, ...patch } } : window
  })
  return leaveFilms({ ...document, windows }, deleted)
}

/** A length that only the clip has stays its own. What a finished clip was made with stays until another is ordered. */
function followLength(data: JsonRecord, ...shots: [before: GeneratedScriptShot, after: GeneratedScriptShot]): VideoGenerationData {
  const [before, seconds] = shots.map((shot) => normalizeVideoDurationSecondsForModel(shot.durationSeconds, VOLCENGINE_SEEDANCE_25_MODEL))
  const hasOwnLength = data.videoDurationSource === 'manual' && data.videoDurationSeconds !== before
  if (hasOwnLength || data.durationBeforeVideoEdit || isGenerationRunning(data)) return {}
  const isMade = toText(data.videoBlobHash) !== ''
  return { videoDurationSource: 'script', ...(!isMade && { videoDurationSeconds: seconds, cloudDurationSeconds: seconds }) }
}

/** Whether the storyboard still has the shot, if only as one of a clip's cuts. */
export function createRowTest(script: GeneratedScript): (shotId: unknown) => boolean {
  const rowIds = new Set<unknown>(resolveGeneratedScriptEditorialShots(script).map(({ id }) => id))
  return (shotId) => rowIds.has(shotId)
}

function playSameRows(...[before, after]: [GeneratedScriptShot, GeneratedScriptShot]): boolean {
  const listRows = ({ id, timelineSegments }: GeneratedScriptShot) => timelineSegments?.map(({ sourceShotId }) => sourceShotId) ?? [id]
  return isEqual(listRows(before), listRows(after))
}

/** The same for all storyboards of a canvas that somebody has edited from outside. */
export function followStoryboardEdits(before: readonly CanvasWindow[], after: CanvasDocument): CanvasDocument {
  const known = mapGeneratedScripts(before)
  let document = after
  for (const [scriptWindowId, script] of mapGeneratedScripts(after.windows)) {
    const earlier = known.get(scriptWindowId)
    if (earlier && earlier !== script)
      document = unlessScriptIsDamaged(document, () => followStoryboardEdit(document, scriptWindowId, earlier, script))
  }
  return document
}

/** As when the user takes the clips out of each film: connecting or adding them there brings them back. */
export function leaveFilms(document: CanvasDocument, clipIds: ReadonlySet<string>): CanvasDocument {
  if (clipIds.size === 0) return document
  const inputs = indexInputs(document.connections)
  const windows = document.windows.map((window) => {
    if (window.type !== 'composition') return window
    const excluded = toTexts(window.data.excludedSourceWindowIds)
    const leaving = (inputs.get(window.id) ?? []).flatMap(({ fromWindowId: id }) => (clipIds.has(id) && !excluded.includes(id) ? id : []))
    if (leaving.length === 0) return window
    return { ...window, data: { ...window.data, excludedSourceWindowIds: [...excluded, ...leaving] } }
  })
  return { ...document, windows }
}

/**
 * Tells the videos and guide boards of shots that an edit has removed. They would take up the next shot of their number. So would
 * older videos of the other shots, which know only a number, or an id that their shot had before: they get its new number.
 */
export function markNodesOfRemovedShots(
  windows: readonly CanvasWindow[],
  scriptWindowId: string,
  before: GeneratedScript,
  after: GeneratedScript,
): CanvasWindow[] {
  const numbers = new Map(after.shots.map(({ id, index }) => [id, index]))
  const findShot = (scriptId: unknown, shotId: unknown, shotIndex: unknown) =>
    scriptId === scriptWindowId ? findScriptShot(before, shotId, shotIndex) : undefined
  return windows.map((window) => {
    const { type, data } = window
    if (type === 'video-generation') {
      const { sourceScriptWindowId, sourceScriptShotId, sourceScriptShotIndex, sourceScriptShotMissing } = data
      const shot = findShot(sourceScriptWindowId, sourceScriptShotId, sourceScriptShotIndex)
      // The edit may have come with the nodes of its new shots.
      if (!shot || sourceScriptShotMissing || numbers.has(toText(sourceScriptShotId))) return window
      const number = numbers.get(shot.id)
      if (number === undefined) return { ...window, data: { ...data, sourceScriptShotMissing: true } }
      const isCurrent = shot.id === sourceScriptShotId || number === sourceScriptShotIndex
      return isCurrent ? window : { ...window, data: { ...data, sourceScriptShotIndex: number } }
    }
    const board = isStoryboardGuideBoard(window) ? readGuideBoardBinding(data) : undefined
    const shot = board && findShot(board.scriptWindowId, board.shotId, board.shotIndex)
    return shot && !numbers.has(shot.id) ? { ...window, data: { ...data, storyboardGuideSourceMissing: true } } : window
  })
}
