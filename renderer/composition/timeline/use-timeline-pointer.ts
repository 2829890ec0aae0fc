/*
 * Follows one pointer gesture on the timeline from press to release. `locate` turns each event
 * into a point in the scrolled content and a clip hit, and the gesture state decides what moves
 * and releases mean. While a drag runs, its result is only returned as `outcome`; the clips are
 * handed to `onCommit` on release.
 */
import { type KeyboardEvent, type PointerEvent, useState } from 'react'
import type { CompositionClip } from '#schema/canvas/composition/composition-clip'
import { type ClipDrag, resolveClipDrag } from '#timeline/clip-drag'
import { findClipAt, LABEL_COLUMN_WIDTH, TIMELINE_RULER_HEIGHT, type TimelineLayout, xToTime } from '#timeline/timeline-geometry'
import type { ClipEditing } from './use-timeline-commands'

interface Options extends ClipEditing {
  layout: TimelineLayout
  snaps: boolean
  onCommit: (clips: readonly CompositionClip[]) => void
}

/** A press on the ruler or beside the clips takes the playhead along. One on a clip is a click until it has come further. */
type Gesture = { kind: 'scrub' } | { kind: 'press' | 'drag'; drag: ClipDrag }

const CLICK_PIXELS = 5

/** The handlers are for the element that scrolls the timeline. */
export function useTimelinePointer({ clips, selected, clock, layout, snaps, onSelect, onCommit }: Options) {
  const [gesture, setGesture] = useState<Gesture>()
  const [isOverHandle, setOverHandle] = useState(false)
  const seekTo = (x: number) => clock.seek(xToTime(x, layout.pixelsPerSecond))

  // `x` and `y` are within the visible box, which the ruler and label column are measured by.
  // `point` adds the scroll offset: 100 pixels in, scrolled by 300, is 400.
  function locate({ currentTarget: scroller, clientX, clientY }: PointerEvent) {
    const { left, top } = scroller.getBoundingClientRect()
    const [x, y] = [clientX - left, clientY - top]
    const point = { x: x + scroller.scrollLeft, y: y + scroller.scrollTop }
    const isOnRuler = y < TIMELINE_RULER_HEIGHT
    // Beyond the client size lie the scrollbars, whose presses must not seek or deselect.
    const isBeside = x < LABEL_COLUMN_WIDTH || x >= scroller.clientWidth || y >= scroller.clientHeight
    return { point, isOnRuler, isBeside, hit: isOnRuler || isBeside ? undefined : findClipAt(clips, layout, point, selected?.id ?? null) }
  }

  function onPointerDown(event: PointerEvent) {
    const { point, isOnRuler, isBeside, hit } = locate(event)
    // The ruler takes any button, the rest only the main one.
    if (isBeside || (event.button !== 0 && !isOnRuler)) return
    // A field of the inspector hands in what was typed before its clip is deselected.
    if (event.currentTarget instanceof HTMLElement) event.currentTarget.focus({ preventScroll: true })
    event.currentTarget.setPointerCapture(event.pointerId)
    // A press on the ruler keeps the selection; one on an empty place clears it.
    if (!isOnRuler) onSelect(hit?.clip.id ?? null)
    setGesture(hit ? { kind: 'press', drag: { clipId: hit.clip.id, grip: hit.grip, from: point, to: point } } : { kind: 'scrub' })
    if (!hit) seekTo(point.x)
  }

  function onPointerMove(event: PointerEvent) {
    const { point, hit } = locate(event)
    if (!gesture) return setOverHandle(hit !== undefined && hit.grip !== 'body')
    if (gesture.kind === 'scrub') return seekTo(point.x)
    const { from } = gesture.drag
    // An offset of 3 by 4 pixels is exactly 5 and still a click. Once a drag, it stays one even
    // when the pointer comes back to its start.
    if (gesture.kind === 'drag' || Math.hypot(point.x - from.x, point.y - from.y) > CLICK_PIXELS)
      setGesture({ kind: 'drag', drag: { ...gesture.drag, to: point } })
  }

  function onPointerUp(event: PointerEvent) {
    const { point } = locate(event)
    if (gesture?.kind === 'press') seekTo(point.x)
    // Resolved again with the release point, which may differ from the last move.
    if (gesture?.kind === 'drag') onCommit(resolveClipDrag(clips, { ...gesture.drag, to: point }, layout, snaps).clips)
    setGesture(undefined)
  }

  // With the gesture gone, the release that follows commits nothing.
  const cancel = () => setGesture(undefined)
  const onKeyDown = ({ key }: KeyboardEvent) => key === 'Escape' && cancel()
  const drag = gesture?.kind === 'drag' ? gesture.drag : undefined
  return {
    outcome: drag && resolveClipDrag(clips, drag, layout, snaps),
    cursor: drag?.grip === 'body' ? 'grabbing' : isOverHandle ? 'ew-resize' : undefined,
    handlers: { onPointerDown, onPointerMove, onPointerUp, onPointerCancel: cancel, onKeyDown },
  }
}
