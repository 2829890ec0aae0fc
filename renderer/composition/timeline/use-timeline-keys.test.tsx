/*
 * Presses S and then Ctrl+Z with the focus in a select, a text field and a button, and checks
 * which commands `useTimelineKeys` calls in each case.
 */
import { expect, test, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { userEvent } from 'vitest/browser'
import { useTimelineKeys } from './use-timeline-keys'

const cases = [
  { name: 'a select keeps its letters, and leaves the shortcuts to the timeline', html: '<button role="combobox">', calls: ['undo'] },
  { name: 'a text field keeps every key', html: '<input>', calls: [] },
  { name: 'a pressed button keeps none', html: '<button>', calls: ['split', 'undo'] },
]
for (const { name, html, calls } of cases) {
  test(name, async () => {
    const called: string[] = []
    const note = (command: string) => () => void called.push(command)
    const commands = { split: note('split'), undo: note('undo') }
    await renderHook(() => useTimelineKeys({ commands, clock: {}, fps: 30, zoomBy: vi.fn() } as never))
    document.body.insertAdjacentHTML('beforeend', html)
    // The keys must start from this element, because the hook decides by the event's target. It is
    // removed again before the check.
    const control = document.body.lastElementChild as HTMLElement
    control.focus()
    await userEvent.keyboard('s{Control>}z{/Control}')
    control.remove()
    expect(called).toEqual(calls)
  })
}
