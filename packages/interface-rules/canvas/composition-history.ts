import { isCompositionClipExportable, normalizeCompositionClipUpdate } from '#schema/canvas/composition/clip-ranges'
import {
  type CompositionClip,
  isMainTrackClip,
  readCompositionClips,
  roundSeconds,
  sameClips,
} from '#schema/canvas/composition/composition-clip'
import { compactMainTrackClipsInSequence, hasMainTrackClipSequenceChanged, reorderSlots } from '#schema/canvas/composition/main-track'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { isEqual } from '#schema/is-equal'
import { toTexts } from '#schema/record-reading'
import { type CanvasHistoryPatch, copyState, fitNodeChanges, type PropertyChange, readPath, stateValue } from './canvas-history-patch'

type Clips = readonly CompositionClip[]

const CLIPS = 'data.clips'
const EXCLUSIONS = ['data.excludedSourceWindowIds', 'data.excludedShotIds']

/**
 * The patch fitted to what has happened to the films since: an upload, a new shot or another's edit stays, and only what the step itself
 * did is taken back or made again.
 */
export function rebaseFilmPatch(patch: CanvasHistoryPatch, document: CanvasDocument, direction: 'undo' | 'redo'): CanvasHistoryPatch {
  const [from, to] = direction === 'undo' ? (['after', 'before'] as const) : (['before', 'after'] as const)
  return fitNodeChanges(patch, document, (change, node) => (node.type === 'composition' ? rebase(change, { ...node }) : change))

  function rebase(change: PropertyChange, film: Record<string, unknown>): PropertyChange | undefined {
    const name = change.path.join('.')
    const [base, wanted, current] = [stateValue(change[from]), stateValue(change[to]), readPath(film, change.path)]
    if (isEqual(base, current)) return change
    if (EXCLUSIONS.includes(name)) return { ...change, [from]: copyState(current), [to]: copyState(applyToSet(current, base, wanted)) }
    if (name !== CLIPS) return change
    const clips = readCompositionClips(current)
    const next = applyDifference(clips, readCompositionClips(base), readCompositionClips(wanted))
    return sameClips(clips, next) ? undefined : { ...change, [from]: copyState(current), [to]: copyState(next) }
  }
}

function applyToSet(current: unknown, base: unknown, wanted: unknown): string[] {
  const [was, next] = [toTexts(base), toTexts(wanted)]
  return [
    ...new Set([...toTexts(current).filter((id) => next.includes(id) || !was.includes(id)), ...next.filter((id) => !was.includes(id))]),
  ]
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
