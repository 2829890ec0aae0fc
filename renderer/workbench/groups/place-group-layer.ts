/*
 * Turns a canvas box into styles: a transform for position, plain properties otherwise.
 */
import type { CSSProperties } from 'react'
import type { CanvasBox } from '#schema/canvas/canvas-bounds'

export function placeGroupLayer({ x, y, width, height }: CanvasBox, zIndex: number): CSSProperties {
  return { transform: `translate(${x}px, ${y}px)`, width, height, zIndex }
}
