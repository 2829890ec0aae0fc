import type { CanvasConnection, CanvasGroup, CanvasWindow } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import { createUserCanvasConnection } from '#interface-rules/canvas/connection-rules'

/** In the group's order. */
export function listGroupVideos({ windowIds }: Pick<CanvasGroup, 'windowIds'>, windows: readonly CanvasWindow[]): CanvasWindow[] {
  const windowsById = indexWindows(windows)
  return windowIds.flatMap((id) => windowsById.get(id) ?? []).filter(({ type }) => type === 'video-generation')
}

/** Each a little later than the one before: a composition plays its videos in the order of their connections. */
export function connectVideosInOrder(videos: readonly CanvasWindow[], compositionId: string): CanvasConnection[] {
  const now = Date.now()
  return videos.map(({ id }, index) => ({
    ...createUserCanvasConnection(id, compositionId),
    createdAt: new Date(now + index).toISOString(),
  }))
}
