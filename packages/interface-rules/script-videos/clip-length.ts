import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { asNode, type VideoGenerationData } from '#schema/canvas/node-data'
import { findScriptShot } from '#schema/canvas/script-shots'
import { createClipLengthPatch } from '#schema/scripts/shots/shot-patches'
import { updateShot } from '#schema/scripts/shots/shot-updates'
import { editStoryboard } from '../script-prompts/index'

/**
 * The canvas after the user has made a shot's clip longer or shorter at the clip itself: the storyboard says the same, and the film plays
 * it. Nothing for a clip without a shot.
 */
export function setClipLength(document: CanvasDocument, clipId: string, seconds: number): CanvasDocument | undefined {
  const clip = document.windows.find(({ id }) => id === clipId)
  const {
    sourceScriptWindowId = '',
    sourceScriptShotId,
    sourceScriptShotIndex,
    sourceScriptShotMissing,
  } = asNode(clip, 'video-generation')?.data ?? {}
  const script = asNode(
    document.windows.find(({ id }) => id === sourceScriptWindowId),
    'script',
  )?.data.script
  const shot = sourceScriptShotMissing ? undefined : findScriptShot(script, sourceScriptShotId, sourceScriptShotIndex)
  if (!shot) return undefined
  const told = editStoryboard(document, sourceScriptWindowId, (edited) =>
    updateShot(edited, shot.id, (unit) => createClipLengthPatch(unit, seconds)),
  )
  const length: VideoGenerationData = { videoDurationSeconds: seconds, cloudDurationSeconds: seconds, videoDurationSource: 'manual' }
  const { windows } = told ?? document
  return {
    ...(told ?? document),
    windows: windows.map((node) => (node.id === clipId ? { ...node, data: { ...node.data, ...length } } : node)),
  }
}
