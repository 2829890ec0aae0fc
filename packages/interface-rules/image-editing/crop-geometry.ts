/*
 * Computes crop rectangles for an image: creating, moving, resizing and rounding them, and telling
 * what a press on one does. The functions are pure and return new rectangles. Creating, moving and
 * the start of a resize share one clamp, which keeps at least one pixel and stays inside the
 * image. A resize treats each axis on its own as a `Pull`, settles the size, with or without a
 * ratio, and only then places the rectangle. Rounding comes last, before saving.
 */
import { getCenterFitBand, type ImagePoint, type ImageRect, type ImageSize } from '#schema/generation/image-edit-layout'
import { parseAspectRatio } from '#schema/generation/media-aspect-ratios'

// Rectangles are in pixels of the image, with fractions until they are saved.

export const IMAGE_CROP_ASPECT_RATIO_IDS = ['free', 'original', '1:1', '4:3', '3:4', '16:9', '9:16'] as const
export type CropRatioId = (typeof IMAGE_CROP_ASPECT_RATIO_IDS)[number]

/**
 * The letters are searched one by one in `directionOf`, so a corner's name has to contain the
 * names of both its edges.
 */
export type CropHandle = 'n' | 's' | 'e' | 'w' | 'ne' | 'nw' | 'se' | 'sw'
export type CropPointerAction = CropHandle | 'move'

export const cropCenter = ({ x, y, width, height }: ImageRect): ImagePoint => ({ x: x + width / 2, y: y + height / 2 })

/** The largest rectangle of the ratio, as near to the point as the image allows. */
export function createImageCropRect(image: ImageSize, ratioId: CropRatioId, center = cropCenter({ x: 0, y: 0, ...image })): ImageRect {
  // Without a ratio the new rectangle is the whole image, which already has the original
  // proportions.
  const ratio = ratioId === 'original' ? null : parseAspectRatio(ratioId)
  const { width, height } = ratio ? getCenterFitBand(image, { width: ratio, height: 1 }) : image
  return clampImageCropRect({ x: center.x - width / 2, y: center.y - height / 2, width, height }, image)
}

export function moveImageCropRect(rect: ImageRect, delta: ImagePoint, image: ImageSize): ImageRect {
  return clampImageCropRect({ ...rect, x: rect.x + delta.x, y: rect.y + delta.y }, image)
}

/** Takes the rectangle as it was when the drag began, and the whole way since. */
export function resizeImageCropRect(start: ImageRect, handle: CropHandle, delta: ImagePoint, image: ImageSize, ratioId: CropRatioId) {
  // With the start inside the image, the room on each axis is at least the current length, so an
  // axis that isn't pulled keeps its size in a free crop.
  const rect = clampImageCropRect(start, image)
  const across = pull(rect.x, rect.width, image.width, delta.x, directionOf(handle, 'w', 'e'))
  const down = pull(rect.y, rect.height, image.height, delta.y, directionOf(handle, 'n', 's'))
  const ratio = ratioId === 'original' ? image.width / image.height : parseAspectRatio(ratioId)
  const { width, height } = ratio
    ? sizeInRatio(across, down, ratio)
    : { width: within(across.wanted, 1, across.room), height: within(down.wanted, 1, down.room) }
  // Placed from the final size and not the wanted one, so the anchored edge stays put when a limit
  // cuts the drag short.
  return { x: across.place(width), y: down.place(height), width, height }
}

export function roundImageCropRect(rect: ImageRect, image: ImageSize): ImageRect {
  // The corner stops one pixel before the far edge, so the size always has a pixel left. The size
  // is then capped from the rounded corner: 10.5 becomes 11, which leaves 1589 of 1600.
  const x = within(Math.round(rect.x), 0, image.width - 1)
  const y = within(Math.round(rect.y), 0, image.height - 1)
  return { x, y, width: within(Math.round(rect.width), 1, image.width - x), height: within(Math.round(rect.height), 1, image.height - y) }
}

/** What a press does there. Both are in pixels of the screen. */
export function resolveCropPointerAction(pointer: ImagePoint, box: ImageRect): CropPointerAction {
  // A third of the shorter side at most, which leaves a middle for moving, but never under 4. On a
  // side of 6 the zones are 4 wide and overlap.
  const zone = Math.max(4, Math.min(14, box.width / 3, box.height / 3))
  const [x, y] = [pointer.x - box.x, pointer.y - box.y]
  const [north, east, south, west] = [y <= zone, x >= box.width - zone, y >= box.height - zone, x <= zone]
  // Where zones overlap, the order decides: the top prefers west and the bottom prefers east, so
  // both of those opposite corners stay within reach on a tiny box.
  if (north) return west ? 'nw' : east ? 'ne' : 'n'
  if (south) return east ? 'se' : west ? 'sw' : 's'
  return east ? 'e' : west ? 'w' : 'move'
}

export const cropPointerCursor = (action: CropPointerAction): string => CURSORS[action]

const CURSORS: Record<CropPointerAction, string> = {
  n: 'ns-resize',
  s: 'ns-resize',
  e: 'ew-resize',
  w: 'ew-resize',
  ne: 'nesw-resize',
  sw: 'nesw-resize',
  nw: 'nwse-resize',
  se: 'nwse-resize',
  move: 'move',
}

/**
 * The upper bound is applied last and wins if the bounds cross.
 */
const within = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most)

function clampImageCropRect(rect: ImageRect, image: ImageSize): ImageRect {
  // The size is limited first; otherwise the highest allowed position below could be negative.
  const [width, height] = [within(rect.width, 1, image.width), within(rect.height, 1, image.height)]
  return { x: within(rect.x, 0, image.width - width), y: within(rect.y, 0, image.height - height), width, height }
}

/** A drag along one axis. The opposite edge stays; on an axis that isn't pulled, the middle does. */
interface Pull {
  isPulled: boolean
  /**
   * The length that the drag asks for, at least 1 but not yet limited by the image.
   */
  wanted: number
  /**
   * The longest side that fits while the anchored edge or middle stays.
   */
  room: number
  /** Where a side of that length begins. */
  place: (length: number) => number
}

/**
 * Gives 1, −1 or 0: "ne" is 1 across and −1 down, and "n" is 0 across.
 */
const directionOf = (handle: CropHandle, back: string, forth: string) => Number(handle.includes(forth)) - Number(handle.includes(back))

function pull(start: number, length: number, limit: number, delta: number, direction: number): Pull {
  const wanted = Math.max(1, length + direction * delta)
  const [end, middle] = [start + length, start + length / 2]
  if (direction > 0) return { isPulled: true, wanted, room: limit - start, place: () => start }
  if (direction < 0) return { isPulled: true, wanted, room: end, place: (next) => end - next }
  // Growth around the middle is bounded by the nearer edge, hence twice the shorter distance.
  return { isPulled: false, wanted, room: 2 * Math.min(middle, limit - middle), place: (next) => middle - next / 2 }
}

function sizeInRatio(across: Pull, down: Pull, ratio: number): ImageSize {
  // How far the rectangle of this width, in the ratio, is from the size the drag asks for,
  // squared.
  const distance = (width: number) => (width - across.wanted) ** 2 + (width / ratio - down.wanted) ** 2
  const followsHeight = !across.isPulled || (down.isPulled && distance(down.wanted * ratio) < distance(across.wanted))
  // Both rooms are compared as widths, so the tighter axis limits the two together.
  const width = Math.min(followsHeight ? down.wanted * ratio : across.wanted, across.room, down.room * ratio)
  // At one pixel the ratio gives way: a width of 1 in 16:9 would be 0.5625 high and becomes 1.
  return { width: Math.max(1, width), height: Math.max(1, width / ratio) }
}
