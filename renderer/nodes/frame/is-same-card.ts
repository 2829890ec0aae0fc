import type { CanvasWindow } from '#schema/canvas/canvas-document'

const SHOWN = ['id', 'type', 'title', 'data', 'width', 'height'] as const

/** For `memo`: what a frame holds is drawn anew when the node changes, but not when it only moves. */
export function isSameCard<Props extends { window: CanvasWindow }>(before: Props, after: Props): boolean {
  const isSame = (key: keyof Props) =>
    key === 'window' ? SHOWN.every((field) => before.window[field] === after.window[field]) : Object.is(before[key], after[key])
  return (Object.keys(after) as (keyof Props)[]).every(isSame)
}
