import { useEffect } from 'react'
import { useStageSession } from '../workspace/session-context'
import { PREVIEW_FRAMES_PER_SECOND } from './timeline-times'

/** These need the keys themselves. */
const KEYED_CONTROLS =
  'input, textarea, [role=combobox], [role=listbox], [role=menu], [role=slider], [role=radio], [role=tab], [role=alertdialog]'

export function useTimelineKeys(): void {
  const { get, seek, togglePlayback } = useStageSession()
  useEffect(() => {
    /** The browser shows a button's focus at the first key, also when a click put it there. */
    let clicked: Element | null = null
    const listening = new AbortController()

    function isInteractiveTarget({ target, key }: KeyboardEvent): boolean {
      if (!(target instanceof Element)) return false
      // Whoever has come to a button with Tab presses it with Space.
      return target.closest(KEYED_CONTROLS) !== null || (key === ' ' && target.matches('button') && !target.contains(clicked))
    }

    function press(event: KeyboardEvent) {
      if (event.key === 'Tab') clicked = null
      if (event.metaKey || event.ctrlKey || event.altKey || event.defaultPrevented || isInteractiveTarget(event)) return
      const step = event.shiftKey ? 1 : 1 / PREVIEW_FRAMES_PER_SECOND
      const actions: Record<string, () => unknown> = {
        ' ': () => event.repeat || togglePlayback(),
        ArrowLeft: () => seek(get().timelineTime - step),
        ArrowRight: () => seek(get().timelineTime + step),
        Home: () => seek(0),
        End: () => seek(Number.POSITIVE_INFINITY),
      }
      const action = actions[event.key]
      if (!action) return
      event.preventDefault()
      action()
    }

    addEventListener('keydown', press, { signal: listening.signal })
    addEventListener('pointerdown', ({ target }) => (clicked = target instanceof Element ? target : null), { signal: listening.signal })
    return () => listening.abort()
  }, [get, seek, togglePlayback])
}
