import { getScriptSourceRefs } from '#schema/canvas/generation-inputs/index'
import type { CanvasNode } from '#schema/canvas/node-data'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { SAFE_LOCAL_SCRIPT_SHOT_GROUPING_CAPABILITIES } from '#schema/scripts/grouping/shot-grouping-capabilities'
import { describeScriptPacing, renderScriptSourceText } from '#interface-rules/script-generation/script-request'
import { createNovelAssetExtractionWorldContext } from '#schema/worlds/world-identity-context'
import { getStoredWorld } from '../../library/worlds/stored-worlds'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { readCloudGroupingLimits } from '../grouping/grouping-limits'
import { describeScriptModel, findScriptNode, requireCapabilities } from './script-requests'

/** What a node orders, told of its whole World. */
export async function describeScriptOrder(editor: CanvasEditor, node: CanvasNode<'script'>) {
  const { prompt = '' } = node.data
  const worldBundle = await readBoundWorld(editor)
  const writer = describeScriptModel(editor, node.data)
  const limits = (await readCloudGroupingLimits(writer.generationMode)) ?? SAFE_LOCAL_SCRIPT_SHOT_GROUPING_CAPABILITIES
  const sourceText = renderScriptSourceText(getScriptSourceRefs(node, editor.documentRef.current))
  const order = {
    ...writer,
    ...describeScriptPacing(node.data, worldBundle, limits),
    ...{ windowId: node.id, prompt, sourceText },
    ...(editor.get().locale === 'ja' && { readerLanguage: 'ja' as const }),
    responseMode: 'text_parallel_pipeline',
    worldContext: createNovelAssetExtractionWorldContext(worldBundle),
  } satisfies ScriptGenerationRequest
  return { worldBundle, writer, limits, order }
}

/** Whether the storyboard that the node would order is paid for, since it was stopped or cut off before it was stored. */
export async function isScriptWritten(editor: CanvasEditor, node: CanvasNode<'script'>): Promise<boolean> {
  const { order } = await describeScriptOrder(editor, node)
  return requireCapabilities(editor).isScriptWritten(order)
}

/** For the price that the node's button shows. */
export async function reviewWrittenScript(editor: CanvasEditor, windowId: string): Promise<boolean> {
  const node = findScriptNode(editor, windowId)
  return node !== undefined && isScriptWritten(editor, node).catch(() => false)
}

/** Before anything is paid for: without a world the answer could not be used. */
async function readBoundWorld(editor: CanvasEditor) {
  const { project, activeWorld, t } = editor.get()
  const bundle = activeWorld ?? (project.activeWorldId ? await getStoredWorld(project.activeWorldId) : null)
  if (!bundle) throw new Error(t('canvas.scriptDialog.worldRequired'))
  return bundle
}
