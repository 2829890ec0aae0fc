import type { CanvasViewport } from '#schema/canvas/canvas-document'
import { isSameViewport } from './canvas-zoom'

/**
 * The viewports that the surface gave to its owner and that will come back through its property, perhaps late. It begins
 * with the one that the owner had before, because that one may come again as well.
 */
export type PendingViewportCommits = readonly CanvasViewport[]

export function recordPendingViewportCommit(
  pending: PendingViewportCommits,
  committed: CanvasViewport,
  next: CanvasViewport,
): PendingViewportCommits {
  if (isSameViewport(pending.at(-1) ?? committed, next)) return pending
  return pending.length === 0 ? [committed, next] : [...pending, next]
}

/** What is still expected after this one came back; nothing when it was never given out. */
export function takePendingViewportCommit(pending: PendingViewportCommits, received: CanvasViewport): PendingViewportCommits | undefined {
  const index = pending.findIndex((viewport) => isSameViewport(viewport, received))
  return index < 0 ? undefined : pending.slice(index + 1)
}
