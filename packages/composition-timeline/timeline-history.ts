import { isCompositionClipExportable, normalizeCompositionClipUpdate } from '#schema/canvas/composition/clip-ranges'
import { type CompositionClip, isMainTrackClip, roundSeconds, sameClips } from '#schema/canvas/composition/composition-clip'
import { compactMainTrackClipsInSequence, hasMainTrackClipSequenceChanged, reorderSlots } from '#schema/canvas/composition/main-track'
import { isEqual } from '#schema/is-equal'

type Clips = readonly CompositionClip[]

export interface TimelineStep {
  before: Clips
  after: Clips
}

export interface TimelineHistory {
  undo: readonly TimelineStep[]
  redo: readonly TimelineStep[]
}

export const EMPTY_TIMELINE_HISTORY: TimelineHistory = { undo: [], redo: [] }

export const recordStep = ({ undo }: TimelineHistory, step: TimelineStep): TimelineHistory => ({ undo: [...undo, step], redo: [] })

/**
 * Takes back, or makes again, only what the step did: an upload, an inspector's edit or a new shot that came since stays. A step that
 * changes nothing any more, because its clip has gone with its node, is passed over.
 */
export function travel(
  history: TimelineHistory,
  direction: 'undo' | 'redo',
  clips: Clips,
): { history: TimelineHistory; clips: Clips } | undefined {
  const step = history[direction].at(-1)
  if (!step) return undefined
  const { undo, redo } = history
  const next =
    direction === 'undo'
      ? { history: { undo: undo.slice(0, -1), redo: [...redo, step] }, clips: applyDifference(clips, step.after, step.before) }
      : { history: { undo: [...undo, step], redo: redo.slice(0, -1) }, clips: applyDifference(clips, step.before, step.after) }
  return (sameClips(clips, next.clips) && travel(next.history, direction, clips)) || next
}

function applyDifference(current: Clips, from: Clips, to: Clips): CompositionClip[] {
  const [was, wanted] = [mapById(from), mapById(to)]
  const clips = current.flatMap((clip) => {
    const [known, target] = [was.get(clip.id), wanted.get(clip.id)]
    if (!known) return clip
    return target ? changeFields(clip, known, target) : []
  })
  for (const [index, clip] of to.entries()) {
    if (was.has(clip.id) || clips.some(({ id }) => id === clip.id)) continue
    const earlier = new Set(to.slice(0, index).map(({ id }) => id))
    clips.splice(clips.findLastIndex(({ id }) => earlier.has(id)) + 1, 0, clip)
  }
  if (!hasMainTrackClipSequenceChanged(from, to)) return compactMainTrackClipsInSequence(clips)
  const places = new Map(to.map(({ id }, place) => [id, place]))
  return compactMainTrackClipsInSequence(reorderSlots(clips, (clip) => (isMainTrackClip(clip) ? places.get(clip.id) : undefined)))
}

/** A field that somebody has changed since stays as it is. */
function changeFields(clip: CompositionClip, from: CompositionClip, to: CompositionClip): CompositionClip {
  const fields = Object.keys({ ...from, ...to }) as (keyof CompositionClip)[]
  const changed = fields.filter((field) => !isEqual(from[field], to[field]) && isUntouched(field, clip, from))
  const next = { ...clip, ...Object.fromEntries(changed.map((field) => [field, to[field]])) }
  // What has stayed may not fit what has come back, such as a long crossfade on a clip that is short again.
  return changed.length === 0 || isCompositionClipExportable(next) ? next : normalizeCompositionClipUpdate(next, {})
}

function isUntouched(field: keyof CompositionClip, clip: CompositionClip, from: CompositionClip): boolean {
  // Starts on the main track are nobody's changes.
  if (field === 'startOffset' && isMainTrackClip(clip)) return true
  // A clip that followed its plan again would lose the end that was typed since.
  if (field === 'trimSource' && clip.trimSource === 'manual' && !isUntouched('trimEnd', clip, from)) return false
  const [now, then] = [clip[field], from[field]]
  // The clip sync doesn't round.
  return typeof now === 'number' && typeof then === 'number' ? roundSeconds(now) === roundSeconds(then) : isEqual(now, then)
}

const mapById = (clips: Clips) => new Map(clips.map((clip) => [clip.id, clip]))
