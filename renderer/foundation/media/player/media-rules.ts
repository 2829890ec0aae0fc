/**
 * Brings times, volumes and durations into range and turns a key into an action that already
 * carries its final value. Keys pass through the same clamps that the sliders use, so neither way
 * leads out of range.
 */
const MEDIA_PLAYER_SEEK_STEP_SECONDS = 5
const MEDIA_PLAYER_VOLUME_STEP = 0.05

/**
 * The value is the target itself, not the step towards it.
 */
export type MediaPlayerKeyboardAction = { type: 'toggle-playback' } | { type: 'seek' | 'volume'; value: number }

interface Playback {
  currentTime: number
  duration: number
  volume: number
}

/** In seconds. While the duration is unknown, every time is 0. */
export function clampMediaTime(value: number, duration: number): number {
  // A time of NaN or infinity gives 0, not the end.
  return Number.isFinite(value) ? Math.min(Math.max(value, 0), readMediaDuration(duration)) : 0
}

/** From 0 to 1, in hundredths. */
export function clampMediaVolume(value: number): number {
  // Rounding removes the floating-point remainders of repeated steps. A volume that isn't finite
  // counts as full.
  return Number.isFinite(value) ? Math.min(Math.max(Math.round(value * 100) / 100, 0), 1) : 1
}

/** 0 while it is unknown. */
export function readMediaDuration(value: number): number {
  return Number.isFinite(value) && value > 0 ? value : 0
}

/** Whether the event belongs to a control, which takes its keys and presses itself. */
export function isMediaControlTarget(target: EventTarget | null): boolean {
  // Looks at the ancestors too, because a press on a button often hits the icon inside it.
  return (
    target instanceof Element &&
    target.closest('button, input, textarea, select, [contenteditable]:not([contenteditable="false"])') !== null
  )
}

export function resolveMediaPlayerKeyboardAction(
  key: string,
  { currentTime, duration, volume }: Playback,
): MediaPlayerKeyboardAction | undefined {
  // From 8 of 10 seconds, a step of 5 gives 13 and is cut to 10.
  const seek = (seconds: number) => ({ type: 'seek', value: clampMediaTime(currentTime + seconds, duration) }) as const
  const turn = (step: number) => ({ type: 'volume', value: clampMediaVolume(volume + step) }) as const
  switch (key) {
    case ' ':
    // The name that older browsers give to the space key.
    case 'Spacebar':
      return { type: 'toggle-playback' }
    case 'ArrowLeft':
      return seek(-MEDIA_PLAYER_SEEK_STEP_SECONDS)
    case 'ArrowRight':
      return seek(MEDIA_PLAYER_SEEK_STEP_SECONDS)
    case 'ArrowDown':
      return turn(-MEDIA_PLAYER_VOLUME_STEP)
    case 'ArrowUp':
      return turn(MEDIA_PLAYER_VOLUME_STEP)
    default:
      return undefined
  }
}
