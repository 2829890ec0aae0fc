import type { CanvasSize } from '#schema/canvas/canvas-bounds'

export interface ResizeConstraint {
  mode: 'none' | 'free' | 'aspect-ratio'
  /** Width ÷ height. */
  aspectRatio?: number | undefined
  /** In world units. */
  minWidth?: number | undefined
  minHeight?: number | undefined
}

/** The size that a node may take. With an aspect ratio the axis that moved more decides. */
export function constrainResizeSize(size: CanvasSize, constraint: ResizeConstraint, dominant: 'width' | 'height'): CanvasSize {
  const minWidth = constraint.mode === 'none' ? 1 : (constraint.minWidth ?? 220)
  const minHeight = constraint.mode === 'none' ? 1 : (constraint.minHeight ?? 160)
  if (constraint.mode !== 'aspect-ratio') return { width: Math.max(minWidth, size.width), height: Math.max(minHeight, size.height) }
  const { aspectRatio = 1 } = constraint
  const ratio = Number.isFinite(aspectRatio) && aspectRatio > 0 ? aspectRatio : 1
  if (dominant === 'width') {
    const width = Math.max(minWidth, minHeight * ratio, size.width)
    return { width, height: width / ratio }
  }
  const height = Math.max(minHeight, minWidth / ratio, size.height)
  return { width: height * ratio, height }
}
