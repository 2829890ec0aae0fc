import type { CompositionClip } from '#schema/canvas/composition/composition-clip'
import { createId } from '#schema/canvas/create-id'
import { canSplitClip, duplicateClip, editClip, replaceClip, splitClip } from '#timeline/timeline-edits'
import type { CompositionClock } from '../composition-clock'

/** What the timeline and the side panel work on. */
export interface ClipEditing {
  /** Compacted. */
  clips: readonly CompositionClip[]
  selected: CompositionClip | undefined
  clock: CompositionClock
  onSelect: (clipId: string | null) => void
}

/** Of the canvas, where each edit of the film is a step of its own. */
interface TimelineHistory {
  canUndo: boolean
  canRedo: boolean
  undo: () => void
  redo: () => void
}

export type TimelineCommands = ReturnType<typeof useTimelineCommands>

/** `onChange` gets the whole list after every edit, and answers false when nothing comes of it. */
export function useTimelineCommands(
  { clips, selected, clock, onSelect }: ClipEditing,
  history: TimelineHistory,
  onChange: (clips: readonly CompositionClip[]) => boolean,
) {
  function commit(after: readonly CompositionClip[], selectedId?: string | null): boolean {
    if (!onChange(after)) return false
    if (selectedId !== undefined) onSelect(selectedId)
    return true
  }

  return {
    commit,
    ...history,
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
