/*
 * Joins the toolbar, the tracks and the keys of the timeline around one zoom state. The toolbar
 * and the keys change the level through zoomTo, while fitting picks a level for the whole film and
 * goes back to its start. A level is stored together with its scroll position, which is applied
 * only after the tracks have rendered at the new width.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import { getCompositionDuration } from '#schema/canvas/composition/composition-clip'
import { clamp } from '#schema/record-reading'
import {
  CANVAS_LEFT_OFFSET,
  DEFAULT_ZOOM_INDEX,
  findFittingZoomIndex,
  TIMELINE_ZOOM_LEVELS,
  timeToX,
  xToTime,
} from '#timeline/timeline-geometry'
import { TimelineToolbar } from './timeline-toolbar'
import { TimelineTracks } from './timeline-tracks'
import type { ClipEditing, TimelineCommands } from './use-timeline-commands'
import { useTimelineKeys } from './use-timeline-keys'

export interface CompositionTimelineProps extends ClipEditing {
  fps: number
  commands: TimelineCommands
}

export function CompositionTimeline({ fps, commands, ...editing }: CompositionTimelineProps) {
  const { clips, clock } = editing
  const root = useRef<HTMLElement>(null)
  const scroller = useRef<HTMLDivElement>(null)
  const [snaps, setSnaps] = useState(false)
  /** With where the view goes, once it is as wide as this level makes it. */
  const [zoom, setZoom] = useState({ index: DEFAULT_ZOOM_INDEX, scrollLeft: 0 })
  const pixelsPerSecond = TIMELINE_ZOOM_LEVELS[zoom.index]!
  // Run after the new width is in the page, since the browser would cut the position to the old
  // one, and before painting, so that no jump is seen.
  useLayoutEffect(() => {
    if (scroller.current) scroller.current.scrollLeft = zoom.scrollLeft
  }, [zoom])

  /** The playhead stays where it is on the screen; out of sight, the left edge does. */
  function zoomTo(wanted: number) {
    // The buttons and keys may ask for a level beyond either end.
    const index = clamp(wanted, 0, TIMELINE_ZOOM_LEVELS.length - 1)
    const { scrollLeft = 0, clientWidth = 0 } = scroller.current ?? {}
    // Read once from the store, not subscribed to, so that playback doesn't render the whole
    // timeline.
    const playhead = timeToX(clock.store.getState().currentTimeSec, pixelsPerSecond) - scrollLeft
    const anchor = playhead >= CANVAS_LEFT_OFFSET && playhead <= clientWidth ? playhead : CANVAS_LEFT_OFFSET
    // The time under the anchor is found at the old scale and placed at the new one. If the anchor
    // is at 300 and its time now falls at 900, the view scrolls to 600.
    setZoom({ index, scrollLeft: timeToX(xToTime(scrollLeft + anchor, pixelsPerSecond), TIMELINE_ZOOM_LEVELS[index]!) - anchor })
  }
  const fit = () =>
    setZoom({ index: findFittingZoomIndex(getCompositionDuration(clips), scroller.current?.clientWidth ?? 0), scrollLeft: 0 })
  useTimelineKeys({ commands, clock, fps, zoomBy: (levels) => zoomTo(zoom.index + levels) })

  return (
    <section ref={root} className="grid min-h-60 grid-cols-1 grid-rows-[auto_minmax(0,1fr)] border-t border-border bg-well">
      <TimelineToolbar
        {...editing}
        {...{ commands, snaps, root }}
        zoomIndex={zoom.index}
        onSnapsChange={setSnaps}
        onZoom={zoomTo}
        onFit={fit}
      />
      <TimelineTracks {...editing} {...{ scroller, pixelsPerSecond, snaps }} onCommit={commands.commit} />
    </section>
  )
}
