import { clamp } from '#schema/record-reading'

/** In window pixels. `left` is the panel's middle. */
export interface PickerPlacement {
  left: number
  top: number
  width: number
  height: number
}

const MAX_WIDTH = 896
const MAX_HEIGHT = 520
const MIN_HEIGHT = 320
const WINDOW_MARGIN = 16
const TRIGGER_GAP = 12

/** Above the trigger and centred on it. Where there is too little room, the panel covers the trigger rather than shrink further. */
export function resolveCompactPickerPlacement(
  trigger: Pick<DOMRect, 'left' | 'top' | 'width'>,
  windowWidth: number,
  windowHeight: number,
): PickerPlacement {
  const width = Math.min(MAX_WIDTH, windowWidth - 2 * WINDOW_MARGIN)
  const roomAbove = trigger.top - WINDOW_MARGIN - TRIGGER_GAP
  const height = Math.min(clamp(roomAbove, MIN_HEIGHT, MAX_HEIGHT), windowHeight - 2 * WINDOW_MARGIN)
  const reach = WINDOW_MARGIN + width / 2
  const left = clamp(trigger.left + trigger.width / 2, reach, windowWidth - reach)
  return { left, top: Math.max(WINDOW_MARGIN, trigger.top - height - TRIGGER_GAP), width, height }
}
