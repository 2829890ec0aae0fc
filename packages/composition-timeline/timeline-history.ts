import { type CompositionClip, isMainTrackClip } from '#schema/canvas/composition/composition-clip'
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

/** Takes back, or makes again, only what the step did: an upload, an inspector's edit or a new shot that came since stays. */
export function travel(
  history: TimelineHistory,
  direction: 'undo' | 'redo',
  clips: Clips,
): { history: TimelineHistory; clips: Clips } | undefined {
  const step = history[direction].at(-1)
  if (!step) return undefined
  const { undo, redo } = history
  return direction === 'undo'
    ? { history: { undo: undo.slice(0, -1), redo: [...redo, step] }, clips: applyDifference(clips, step.after, step.before) }
    : { history: { undo: [...undo, step], redo: redo.slice(0, -1) }, clips: applyDifference(clips, step.before, step.after) }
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
  // Starts on the main track are nobody's changes.
  const isUntouched = (field: keyof CompositionClip) =>
    isEqual(clip[field], from[field]) || (field === 'startOffset' && isMainTrackClip(clip))
  const changed = fields.filter((field) => !isEqual(from[field], to[field]) && isUntouched(field))
  return { ...clip, ...Object.fromEntries(changed.map((field) => [field, to[field]])) }
}

const mapById = (clips: Clips) => new Map(clips.map((clip) => [clip.id, clip]))
