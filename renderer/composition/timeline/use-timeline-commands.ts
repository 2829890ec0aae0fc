import { useState } from 'react'
import { type CompositionClip, sameClips } from '#schema/canvas/composition/composition-clip'
import { createId } from '#schema/canvas/create-id'
import { canSplitClip, duplicateClip, editClip, replaceClip, splitClip } from '#timeline/timeline-edits'
import { EMPTY_TIMELINE_HISTORY, recordStep, travel } from '#timeline/timeline-history'
import type { CompositionClock } from '../composition-clock'

/** What the timeline and the side panel work on. */
export interface ClipEditing {
  /** Compacted. */
  clips: readonly CompositionClip[]
  selected: CompositionClip | undefined
  clock: CompositionClock
  onSelect: (clipId: string | null) => void
}

export type TimelineCommands = ReturnType<typeof useTimelineCommands>

/**
 * The edits of the film, with an undo history of their own. `onChange` gets the whole list after every edit, and answers false when it
 * refuses it.
 */
export function useTimelineCommands(
  { clips, selected, clock, onSelect }: ClipEditing,
  onChange: (clips: readonly CompositionClip[]) => boolean,
) {
  const [history, setHistory] = useState(EMPTY_TIMELINE_HISTORY)

  /** What took its time names the clips that it began with. */
  function commit(after: readonly CompositionClip[], selectedId?: string | null, before = clips): boolean {
    if (sameClips(before, after) || !onChange(after)) return false
    setHistory((steps) => recordStep(steps, { before, after }))
    if (selectedId !== undefined) onSelect(selectedId)
    return true
  }

  function step(direction: 'undo' | 'redo') {
    const next = travel(history, direction, clips)
    if (next && (sameClips(clips, next.clips) || onChange(next.clips))) setHistory(next.history)
  }

  return {
    commit,
    canUndo: history.undo.length > 0,
    canRedo: history.redo.length > 0,
    undo: () => step('undo'),
    redo: () => step('redo'),
    remove: () => selected && commit(replaceClip(clips, selected), null),
    toggleMute: () => selected && commit(replaceClip(clips, selected, editClip(selected, { muted: !selected.muted }))),
    duplicate: () => {
      const id = createId('clip')
      if (selected) commit(duplicateClip(clips, selected, id), id)
    },
    split: () => {
      const [id, time] = [createId('clip'), clock.store.getState().currentTimeSec]
      if (selected && canSplitClip(selected, time)) commit(splitClip(clips, selected, time, id), id)
    },
  }
}
