/*
 * Looks up the script, shot and video that a guide board belongs to, and tells whether the board
 * is out of date. The lookup runs first, as the change is judged by comparing the signatures found
 * there with those saved on the board. A stale source is reported ahead of a changed instruction.
 */
import { type GuideBoardSource, VIDEO_SOURCE_VERSION } from '#interface-rules/canvas/guide-board-sources'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { toText } from '#schema/record-reading'

/** What a guide board is drawn from, and what has changed since it was. */
export function resolveGuideBoardSource(data: ImageGenerationData, sources: readonly GuideBoardSource[]) {
  const { storyboardGuideBinding: binding, storyboardGuideSelection: selection, storyboardGuideSourceVideoWindowId: videoId } = data
  // The selection counts only while there is no binding.
  const script = sources.find(({ scriptWindowId }) => scriptWindowId === (binding ?? selection)?.scriptWindowId)
  const shot =
    script?.shots.find(({ id }) => id === (binding ? binding.sourceShotId : selection?.shotId)) ??
    // Numbers move on when a shot is inserted, so they count only once the id is gone.
    (data.storyboardGuideSourceMissing ? undefined : script?.shots.find(({ index }) => index === binding?.sourceShotIndex))
  const video = shot?.videoSources?.find(({ windowId }) => windowId === videoId)

  function findChange(): 'sourceStale' | 'instructionChanged' | undefined {
    if (!binding) return undefined
    const drawnFrom = toText(data.storyboardGuideSourceVideoInputSignature)
    // For a video, a signature without the current version prefix is not compared, so it can't
    // make the board stale. For a shot, a match with either its present or its earlier signature
    // is enough.
    const isStale = videoId
      ? !video || (drawnFrom.startsWith(VIDEO_SOURCE_VERSION) && drawnFrom !== video.sourceSignature)
      : shot && shot.sourceSignature !== binding.sourceSignature && shot.earlierSourceSignature !== binding.sourceSignature
    if (isStale) return 'sourceStale'
    return toText(data.storyboardGuideUserInstruction) === toText(binding.userInstruction) ? undefined : 'instructionChanged'
  }

  return { script, shot, video, change: findChange() }
}
