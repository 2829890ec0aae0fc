import { centerSize } from '#schema/canvas/canvas-bounds'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { fitSizeToAspectRatio } from '#schema/canvas/media-display-size'
import { hasGeneratedMediaResult } from '#schema/canvas/media-node'
import { asNode, type CanvasNode, type VideoGenerationData } from '#schema/canvas/node-data'
import { mediaNodeMinSize } from '#schema/canvas/node-sizes'
import { readStoryboardFormat } from '#schema/canvas/script-videos/storyboard-format'
import {
  getDefaultAspectRatioId,
  getMediaAspectRatioOption,
  getMediaAspectRatioValue,
  isAspectRatioNode,
} from '#schema/generation/media-aspect-ratios'
import type { CanvasEditor } from '../editor/canvas-editor'

export function updateMediaAspectRatio(
  editor: CanvasEditor,
  windowId: string,
  aspectRatioId: string,
  commit = recordedCanvasHistoryCommit('media.aspect-ratio'),
): void {
  const change = (window: CanvasWindow) => {
    const changed = withAspectRatio(window, aspectRatioId)
    const clip = commit.source === 'user' && changed !== window && asNode(changed, 'video-generation')
    return clip ? { ...clip, data: { ...clip.data, ...tellOwnFormat(editor, clip) } } : changed
  }
  editor.updateWindow(windowId, change, commit)
}

/** A clip that gets the format of its storyboard follows it again. */
function tellOwnFormat(editor: CanvasEditor, { data }: CanvasNode<'video-generation'>): VideoGenerationData {
  const { sourceScriptWindowId, aspectRatioId } = data
  if (!sourceScriptWindowId) return {}
  const ofStoryboard = readStoryboardFormat(editor.documentRef.current.windows, sourceScriptWindowId, editor.get().showAspectRatioId)
  return { aspectRatioSource: aspectRatioId === ofStoryboard ? undefined : 'manual' }
}

/** An empty node takes the new shape. One that shows a result keeps the shape of that, until the next one is made. */
function withAspectRatio(window: CanvasWindow, aspectRatioId: string): CanvasWindow {
  const { type, data, width, height } = window
  if (!isAspectRatioNode(type) || data.aspectRatioId === aspectRatioId) return window
  const fallback = getDefaultAspectRatioId(type)
  const rendered = getMediaAspectRatioOption(data.renderedAspectRatioId) ?? getMediaAspectRatioOption(data.aspectRatioId)
  const hasResult = hasGeneratedMediaResult(window, data)
  const patch = { aspectRatioId, renderedAspectRatioId: hasResult ? (rendered?.id ?? fallback) : undefined }
  const size = fitSizeToAspectRatio(width, height, getMediaAspectRatioValue(aspectRatioId, fallback), mediaNodeMinSize)
  return {
    ...window,
    ...(!hasResult && centerSize(window, size)),
    data: { ...data, ...patch },
    updatedAt: new Date().toISOString(),
  }
}
