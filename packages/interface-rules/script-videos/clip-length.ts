import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { asNode, type ScriptData, type VideoGenerationData } from '#schema/canvas/node-data'
import { findScriptShot } from '#schema/canvas/script-shots'
import type { GeneratedScriptShot } from '#schema/production/generated-script'
import { retimeShotPrompt } from '#schema/scripts/shots/retimed-shot'
import { createClipLengthPatch } from '#schema/scripts/shots/shot-patches'
import { updateShot } from '#schema/scripts/shots/shot-updates'
import { editStoryboard, patchScriptShot } from '../script-prompts/index'

/**
 * The canvas after the user has made a shot's clip longer or shorter at the clip itself: the storyboard says the same, and the film plays
 * it. Nothing for a clip without a shot.
 */
export function setClipLength(document: CanvasDocument, clipId: string, seconds: number): CanvasDocument | undefined {
  const findNode = (windowId: string) => document.windows.find(({ id }) => id === windowId)
  const clip = asNode(findNode(clipId), 'video-generation')?.data ?? {}
  const { sourceScriptWindowId: scriptId = '', sourceScriptShotId, sourceScriptShotIndex, sourceScriptShotMissing } = clip
  const script = sourceScriptShotMissing ? undefined : asNode(findNode(scriptId), 'script')?.data.script
  const shot = findScriptShot(script, sourceScriptShotId, sourceScriptShotIndex)
  if (!shot) return undefined
  const edited =
    editStoryboard(document, scriptId, (before) => updateShot(before, shot.id, (unit) => createClipLengthPatch(unit, seconds))) ?? document
  const length: VideoGenerationData = { videoDurationSeconds: seconds, cloudDurationSeconds: seconds, videoDurationSource: 'manual' }
  const windows = edited.windows.map((node) => {
    if (node.id === clipId) return { ...node, data: { ...node.data, ...length } }
    return node.id === scriptId ? { ...node, data: keepPrompt(node.data, shot) } : node
  })
  return { ...edited, windows }
}

function keepPrompt(data: ScriptData, before: GeneratedScriptShot): ScriptData {
  const after = findScriptShot(data.script, before.id, undefined)
  return after ? patchScriptShot(data, before.id, retimeShotPrompt(before, after)) : data
}
