import type { ImageRect, ImageSize } from '#schema/generation/image-edit-layout'

/** Where a rectangle lies in a frame, whatever size that is shown in. */
export function placeInPercent({ x, y, width, height }: ImageRect, frame: ImageSize) {
  const percent = (part: number, whole: number) => `${(100 * part) / whole}%`
  return {
    left: percent(x, frame.width),
    top: percent(y, frame.height),
    width: percent(width, frame.width),
    height: percent(height, frame.height),
  }
}
