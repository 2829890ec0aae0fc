import {
  type ComposeVideoClip,
  type CompositionClip,
  getClipDuration,
  getClipEnd,
  getClipStart,
  getCrossfadeDuration,
  isMainTrackClip,
  roundSeconds,
  sortInDrawingOrder,
} from './composition-clip'

/** The one rule for where the clips of the main track lie: in the order of their starts, from 0 on and without gaps. */
export function compactMainTrackClips(clips: readonly CompositionClip[]): CompositionClip[] {
  return compactMainTrackClipsInSequence(reorderSlots(clips, (clip) => (isMainTrackClip(clip) ? getClipStart(clip) : undefined)))
}

/** In the order of the list. A clip that fades in begins that much before the end of the one before it. */
export function compactMainTrackClipsInSequence(clips: readonly CompositionClip[]): CompositionClip[] {
  let before: CompositionClip | undefined
  return clips.map((clip) => {
    if (!isMainTrackClip(clip)) return clip
    const startOffset = findStartBehind(before, clip)
    before = clip.startOffset === startOffset && clip.track === 0 ? clip : { ...clip, startOffset, track: 0 }
    return before
  })
}

/** The same for those alone that nobody has placed. */
export function placeOpenMainTrackClips<Clip extends ComposeVideoClip>(clips: readonly Clip[]): Clip[] {
  let before: Clip | undefined
  return clips.map((clip) => {
    if (!isMainTrackClip(clip)) return clip
    before = { ...clip, startOffset: clip.startOffset ?? findStartBehind(before, clip) }
    return before
  })
}

function findStartBehind(before: ComposeVideoClip | undefined, clip: ComposeVideoClip): number {
  if (!before) return 0
  // Less than all of the one before, or the next compaction could swap the two.
  const overlap = Math.max(0, Math.min(getCrossfadeDuration(clip), getClipDuration(before) - 0.001, getClipDuration(clip)))
  return roundSeconds(Math.max(0, getClipEnd(before) - overlap))
}

/** In the order of the timeline. */
function getMainTrackClipIds(clips: readonly CompositionClip[]): string[] {
  return clips
    .filter(isMainTrackClip)
    .toSorted((first, second) => getClipStart(first) - getClipStart(second))
    .map(({ id }) => id)
}

export function hasMainTrackClipSequenceChanged(current: readonly CompositionClip[], next: readonly CompositionClip[]): boolean {
  const [before, after] = [getMainTrackClipIds(current), getMainTrackClipIds(next)]
  return before.length !== after.length || before.some((id, index) => id !== after[index])
}

/** The first clip of the film has nothing to come from. */
export function isTransitionEligible(clip: CompositionClip, clips: readonly CompositionClip[]): boolean {
  return clips.filter(isMainTrackClip).findIndex(({ id }) => id === clip.id) > 0
}

/** As the film is played: what has become its first clip may still have the crossfade of its former place, and would begin in black. */
export function withPlainOpening<Clip extends ComposeVideoClip>(clips: readonly Clip[]): readonly Clip[] {
  const opening = sortInDrawingOrder(clips).find(isMainTrackClip)
  if (!opening || getCrossfadeDuration(opening) === 0) return clips
  return clips.map((clip) => (clip === opening ? { ...clip, transitionIn: null } : clip))
}

/** Sorts the entries that have an order among the places that they take; the others stay where they are. */
export function reorderSlots<Entry>(entries: readonly Entry[], orderOf: (entry: Entry) => number | undefined): Entry[] {
  const slots = entries.flatMap((entry, place) => {
    const order = orderOf(entry)
    return order === undefined ? [] : [{ entry, place, order }]
  })
  const result = [...entries]
  for (const [index, { entry }] of slots.toSorted((first, second) => first.order - second.order).entries()) {
    result[slots[index]!.place] = entry
  }
  return result
}
