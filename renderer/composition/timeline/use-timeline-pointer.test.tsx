/*
 * Plays a whole drag of a clip against `useTimelinePointer` with a key pressed just before the
 * release. Shift leaves the drag alone and one edit is handed in, while Escape drops it and none
 * is.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { createSampleClip } from '#schema/canvas/composition/sample-clip'
import { createCompositionClock } from '../composition-clock'
import { useTimelinePointer } from './use-timeline-pointer'

test.each([
  { key: 'Shift', drops: 1 },
  { key: 'Escape', drops: 0 },
])('letting go of a dragged clip after $key makes $drops edits', async ({ key, drops }) => {
  const onCommit = vi.fn()
  const clips = [createSampleClip('a'), createSampleClip('b', { startOffset: 6 })]
  const clock = createCompositionClock()
  const layout = { pixelsPerSecond: 20, tracks: [0] }
  function Timeline() {
    const options = { clips, selected: undefined, clock, layout, snaps: false, onSelect: vi.fn(), onCommit }
    return <div role="application" tabIndex={-1} style={{ width: 600, height: 200 }} {...useTimelinePointer(options).handlers} />
  }
  const screen = await render(<Timeline />)
  const timeline = screen.getByRole('application').element() as HTMLElement
  // Made-up events have no active pointer, and the browser's own method would throw for their id.
  timeline.setPointerCapture = vi.fn()
  const { left, top } = timeline.getBoundingClientRect()
  const pointer = (type: string, x: number) => new PointerEvent(type, { bubbles: true, clientX: left + x, clientY: top + 80 })
  const press = new KeyboardEvent('keydown', { key, bubbles: true })
  // The move covers 150 pixels, far more than a click allows.
  for (const event of [pointer('pointerdown', 140), pointer('pointermove', 290), press, pointer('pointerup', 290)]) {
    timeline.dispatchEvent(event)
    // Each handler reads the gesture from its render, so React needs a frame before the next
    // event.
    await new Promise(requestAnimationFrame)
  }
  expect(onCommit).toHaveBeenCalledTimes(drops)
})
