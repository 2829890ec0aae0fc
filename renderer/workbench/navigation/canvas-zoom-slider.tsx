/*
 * Turns a range input into zoom and shows the zoom as a percentage beside it. Input goes to the
 * link as a preview, and the end of a gesture as a commit. What the link paints comes back through
 * a subscription that writes straight to the two elements, so React renders only their first
 * state.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import './canvas-navigation.css'
import type { NavigationLink } from './navigation-link'
import { canvasSliderValueToZoom, canvasZoomSliderMax, canvasZoomToSliderValue } from './zoom-slider-scale'

/** Zooms the canvas. It follows every other way of zooming without rendering. */
export function CanvasZoomSlider({ link, label }: { link: NavigationLink; label: string }) {
  const slider = useRef<HTMLInputElement>(null)
  const percentage = useRef<HTMLSpanElement>(null)
  // Kept in state so that a later render produces the same text as the first one, and React leaves
  // alone what the subscription has written since.
  const [first] = useState(() => describeZoom(link.working))

  useLayoutEffect(
    () =>
      link.subscribe((viewport) => {
        const next = describeZoom(viewport)
        if (!slider.current || !percentage.current) return
        // Setting the value from code fires no change event, so painting doesn't start another
        // preview. Each write is skipped if nothing differs, as many small movements round to the
        // same step.
        if (slider.current.value !== next.value) slider.current.value = next.value
        // The raw value is a place on a logarithmic scale and would tell a screen reader the wrong
        // zoom.
        if (slider.current.ariaValueText !== next.percentage) slider.current.ariaValueText = next.percentage
        if (slider.current.style.getPropertyValue(PROGRESS) !== next.progress) slider.current.style.setProperty(PROGRESS, next.progress)
        if (percentage.current.textContent !== next.percentage) percentage.current.textContent = next.percentage
      }),
    [link],
  )

  // Key-up, blur and a cancelled pointer may follow one another; the link ignores those that come
  // after the first. Releasing the mouse gets here by way of the blur.
  const commit = () => link.commit()
  return (
    <>
      <input
        ref={slider}
        type="range"
        aria-label={label}
        min={0}
        max={canvasZoomSliderMax}
        step={1}
        defaultValue={first.value}
        className="canvas-zoom-slider"
        onChange={(event) => link.previewZoom(canvasSliderValueToZoom(Number(event.target.value)))}
        // Whoever has used the mouse wants the canvas to answer the keys again.
        onPointerUp={() => slider.current?.blur()}
        onPointerCancel={commit}
        onKeyUp={commit}
        onBlur={commit}
      />
      <span ref={percentage} aria-hidden className="min-w-9 flex-none pe-1 text-end text-2xs text-fg-secondary tabular-nums">
        {first.percentage}
      </span>
    </>
  )
}

const PROGRESS = '--canvas-zoom-progress'

/**
 * The value is clamped to the limits of the zoom and the percentage isn't. At the lower limit of
 * 0.05 this gives value 0, progress 0% and the text 5%.
 */
function describeZoom({ zoom }: CanvasViewport) {
  const value = canvasZoomToSliderValue(zoom)
  return { value: `${value}`, progress: `${(value / canvasZoomSliderMax) * 100}%`, percentage: `${Math.round(zoom * 100)}%` }
}
