/*
 * Turns key presses anywhere in the window into timeline commands, playback, seeking and zoom. A
 * press first passes the checks on its target, then `findAction` looks it up, and only a key with
 * an action loses its browser default.
 */
import { useEffect, useEffectEvent } from 'react'
import type { CompositionClock } from '../composition-clock'
import type { TimelineCommands } from './use-timeline-commands'

interface Targets {
  commands: TimelineCommands
  clock: CompositionClock
  fps: number
  zoomBy: (levels: number) => void
}

/** These need all keys themselves. */
const TYPED_CONTROLS = 'input, textarea, [contenteditable], [role=listbox], [role=menu], [data-radix-popper-content-wrapper]'
/** These leave the shortcuts with Ctrl or Command to the timeline: whoever has changed a clip's select takes that back with Ctrl+Z. */
const CHOSEN_CONTROLS = '[role=combobox], [role=slider], [role=radio]'

/**
 * `useEffectEvent` lets the one listener, added on mount, read the targets of the latest render.
 */
export function useTimelineKeys(targets: Targets): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    const target = event.target instanceof Element ? event.target : undefined
    // A handler nearer the target that has prevented the default has already used the key.
    if (event.defaultPrevented || target?.closest(TYPED_CONTROLS)) return
    if (!event.ctrlKey && !event.metaKey && target?.closest(CHOSEN_CONTROLS)) return
    // Whoever has come to a button with Tab presses it with Space.
    if (event.key === ' ' && target?.matches('button:focus-visible')) return
    const action = findAction(event, targets)
    if (!action) return
    event.preventDefault()
    action()
  })
  useEffect(() => {
    const listener = (event: KeyboardEvent) => press(event)
    addEventListener('keydown', listener)
    return () => removeEventListener('keydown', listener)
  }, [])
}

function findAction(
  { key, shiftKey, ctrlKey, metaKey }: KeyboardEvent,
  { commands, clock, fps, zoomBy }: Targets,
): (() => unknown) | undefined {
  // At 30 fps an arrow moves the playhead by 1/30 second, with Shift by a whole second.
  const stepBy = (direction: number) => () => clock.seek(clock.store.getState().currentTimeSec + direction / (shiftKey ? 1 : fps))
  // The two sets exclude each other: S splits only without Ctrl or Command, and Ctrl+S finds
  // nothing here and keeps its default.
  const letters =
    ctrlKey || metaKey ? { d: commands.duplicate, z: shiftKey ? commands.redo : commands.undo, y: commands.redo } : { s: commands.split }
  const actions: Record<string, (() => unknown) | undefined> = {
    ...letters,
    ' ': clock.togglePlay,
    arrowleft: stepBy(-1),
    arrowright: stepBy(1),
    home: () => clock.seek(0),
    end: () => clock.seek(Number.POSITIVE_INFINITY),
    delete: commands.remove,
    backspace: commands.remove,
    '+': () => zoomBy(1),
    '=': () => zoomBy(1),
    '-': () => zoomBy(-1),
  }
  // Lower case makes Shift+Z, which arrives as `Z`, find `z`.
  return actions[key.toLowerCase()]
}
