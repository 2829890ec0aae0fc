/*
 * Paints the timeline on a canvas as large as the visible area, below a scroller that has the full
 * width and takes the pointer. Scrolling and resizing are measured into a view, and each change of
 * it renders and so paints again. What the pointer hook reports as its outcome is painted in place
 * of the clips as they stand. The playhead and the track labels are elements on top that let the
 * pointer through. The scroller also moves by itself, to follow the playhead or to show a newly
 * selected clip.
 */
import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useMemo, useReducer, useRef, useState, type WheelEvent } from 'react'
import { useStore } from 'zustand'
import { type CompositionClip, getClipEnd, getClipStart, getCompositionDuration } from '#schema/canvas/composition/composition-clip'
import { ClipPreviews } from '#timeline/clip-previews'
import { paintTimeline, type TimelineView } from '#timeline/paint-timeline'
import {
  getContentWidth,
  getRowTop,
  getTimelineFollowScrollLeft,
  LABEL_COLUMN_WIDTH,
  listTracks,
  timeToX,
  TRACK_HEIGHT,
} from '#timeline/timeline-geometry'
import { readTimelineTheme } from '#timeline/timeline-theme'
import { useI18n } from '../../foundation/texts/i18n'
import { clipUrl } from '../clip-url'
import type { CompositionClock } from '../composition-clock'
import { TrackLabels } from './track-labels'
import type { ClipEditing } from './use-timeline-commands'
import { useTimelinePointer } from './use-timeline-pointer'

interface TimelineTracksProps extends ClipEditing {
  scroller: RefObject<HTMLDivElement | null>
  pixelsPerSecond: number
  snaps: boolean
  onCommit: (clips: readonly CompositionClip[]) => void
}

/** Ruler, clips and playhead. An empty element as large as the whole timeline scrolls over a canvas that shows what is in view. */
export function TimelineTracks({ scroller, pixelsPerSecond, ...editing }: TimelineTracksProps) {
  const { t } = useI18n()
  const { clips, selected, clock } = editing
  const canvas = useRef<HTMLCanvasElement>(null)
  // The pointer hook and the painting share this object, so both work with the same scale and
  // rows.
  const layout = useMemo(() => ({ pixelsPerSecond, tracks: listTracks(clips) }), [pixelsPerSecond, clips])
  const { outcome, cursor, handlers } = useTimelinePointer({ ...editing, layout })
  const view = useTimelineView(scroller)
  // Clips beyond the end of the film, as an outcome may show them, widen the content: with a film
  // of 10 s and a shown clip that ends at 14 s, there is room for 14 s. As the committed clips
  // count too, it doesn't shrink below them meanwhile.
  const contentWidth = getContentWidth(getCompositionDuration([...clips, ...(outcome?.shown ?? [])]), pixelsPerSecond)

  // The number itself means nothing; a new one makes React render, and each render paints.
  const [, repaint] = useReducer((count: number) => count + 1, 0)
  // Created once and kept over all renders. The repaint it is given stays valid, since React never
  // replaces a dispatch function.
  const [previews] = useState(() => new ClipPreviews(clipUrl, repaint))
  const [theme] = useState(() => readTimelineTheme(document.documentElement))
  useEffect(() => () => previews.clear(), [previews])
  // Without a dependency list, so it runs after each render, whatever caused it. As a layout
  // effect it draws before the browser shows the canvas at a new size.
  useLayoutEffect(() => {
    // The outcome has to come after the clips, as its own shown replaces them; without an outcome
    // nothing is overwritten.
    const picture = { shown: clips, ...outcome, layout, view, theme, previews, selectedId: selected?.id ?? null }
    if (canvas.current) paintTimeline(canvas.current, { ...picture, untitled: t('canvas.compositionDialog.clip') })
  })

  // What is added at the end of a long film is selected out of sight.
  const showSelected = useEffectEvent(() => {
    if (!selected || !scroller.current) return
    const { scrollLeft, clientWidth } = scroller.current
    const start = timeToX(getClipStart(selected), pixelsPerSecond)
    // Hidden means that no part is in sight, and what lies under the label column doesn't count as
    // seen. In a view 800 wide, scrolled to 500, a clip that starts at 1300 is hidden, one at 1299
    // is not.
    const isHidden = start >= scrollLeft + clientWidth || timeToX(getClipEnd(selected), pixelsPerSecond) <= scrollLeft + LABEL_COLUMN_WIDTH
    // Brings the start of the clip to the middle: a start at 2000 in a view 800 wide scrolls to
    // 1600.
    if (isHidden) scroller.current.scrollTo({ left: start - clientWidth / 2 })
  })
  // Depends on the id alone, so that moving the selected clip or zooming doesn't pull the view
  // along.
  useEffect(() => showSelected(), [selected?.id])

  // Listens to the store directly, so that following the playhead takes no render. It subscribes
  // anew when the scale or the width changes, because the callback calculates with both.
  useEffect(
    () =>
      clock.store.subscribe(({ currentTimeSec, isPlaying }, before) => {
        // The store also reports starting and pausing, which must not scroll.
        if (currentTimeSec === before.currentTimeSec || !scroller.current) return
        const { scrollLeft: currentScrollLeft, clientWidth: viewportWidth } = scroller.current
        const playheadContentX = timeToX(currentTimeSec, pixelsPerSecond)
        const isInView = playheadContentX >= currentScrollLeft + LABEL_COLUMN_WIDTH && playheadContentX <= currentScrollLeft + viewportWidth
        // A jump is followed, as to the beginning; under a finger or a pressed mouse button nothing moves by itself.
        if (!isPlaying && (isInView || scroller.current.matches(':active'))) return
        scroller.current.scrollTo({
          left: getTimelineFollowScrollLeft({ currentScrollLeft, viewportWidth, contentWidth, playheadContentX }),
        })
      }),
    [clock, scroller, pixelsPerSecond, contentWidth],
  )

  return (
    <div className="relative min-h-0 overflow-hidden">
      <canvas ref={canvas} aria-hidden className="absolute" style={{ width: view.width, height: view.height }} />
      <div
        ref={scroller}
        role="application"
        aria-label={t('canvas.compositionDialog.timeline.label')}
        tabIndex={-1}
        className="absolute inset-0 touch-none overflow-auto outline-none select-none"
        style={{ cursor }}
        onWheel={scrollSideways}
        {...handlers}
      >
        <div style={{ width: contentWidth, height: getRowTop(layout.tracks.length) }} />
      </div>
      <div className="pointer-events-none absolute overflow-hidden" style={{ width: view.width, height: view.height }}>
        <Playhead {...{ clock, pixelsPerSecond }} scrollLeft={view.scrollLeft} />
        <TrackLabels tracks={layout.tracks} scrollTop={view.scrollTop} />
        {clips.length === 0 && (
          <p
            className="absolute right-0 grid place-items-center text-fg-muted"
            style={{ left: LABEL_COLUMN_WIDTH, top: getRowTop(0), height: TRACK_HEIGHT }}
          >
            {t('canvas.compositionDialog.empty')}
          </p>
        )}
      </div>
    </div>
  )
}

function Playhead({ clock, pixelsPerSecond, scrollLeft }: { clock: CompositionClock; pixelsPerSecond: number; scrollLeft: number }) {
  // From a place in the content to one in the view: at 900, scrolled by 600, the playhead stands
  // at 300. Only this component follows the clock, so the canvas isn't painted with each step.
  const x = useStore(clock.store, ({ currentTimeSec }) => timeToX(currentTimeSec, pixelsPerSecond) - scrollLeft)
  return (
    <div className="absolute top-4.5 bottom-0 -ms-px w-0.5 bg-accent" style={{ transform: `translateX(${x}px)` }}>
      <div className="-ms-1.25 size-3 rounded-t-xs rounded-b-md bg-accent" />
    </div>
  )
}

/**
 * Copies the scroll position and the inner size of the scroller into state. All are zero until the
 * first measurement.
 */
function useTimelineView(scroller: RefObject<HTMLDivElement | null>): TimelineView {
  const [view, setView] = useState<TimelineView>({ scrollLeft: 0, scrollTop: 0, width: 0, height: 0 })
  useEffect(() => {
    const element = scroller.current
    if (!element) return
    // The client sizes leave out the scrollbars, so the layers that take their size from this view
    // don't cover them.
    const measure = () =>
      setView({ scrollLeft: element.scrollLeft, scrollTop: element.scrollTop, width: element.clientWidth, height: element.clientHeight })
    const sizes = new ResizeObserver(measure)
    // Observing also reports the size once at the beginning, which gives the first measurement.
    sizes.observe(element)
    element.addEventListener('scroll', measure)
    return () => {
      sizes.disconnect()
      element.removeEventListener('scroll', measure)
    }
  }, [scroller])
  return view
}

/** Most wheels turn only one way, and there is mostly nothing above or below. */
function scrollSideways({ currentTarget: scroller, deltaX, deltaY, shiftKey }: WheelEvent) {
  // Left to the browser when the wheel already moves sideways, Shift is held, or there are more
  // rows than fit and they have to scroll up and down.
  if (deltaX === 0 && !shiftKey && scroller.scrollHeight <= scroller.clientHeight) scroller.scrollBy({ left: deltaY })
}
