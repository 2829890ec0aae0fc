import { asNode, type VideoGenerationData } from '#schema/canvas/node-data'
import { setFields } from '#schema/production/set-fields'
import { toList, toRecord, toText } from '#schema/record-reading'
import { localizeUserError } from '../../foundation/errors'
import { appToast } from '../../foundation/toasts'
import { updateStoredProjectCanvasDocumentById } from '../../library/projects/stored-canvas-documents'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { createFeatureState } from '../../workbench/features/feature-state'
import { type PolishedPrompt, videoPromptPolishSlot } from '../../workbench/features/workbench-slots'
import { callNodesByPresentNames } from '../../workbench/graph/mentioned-names'
import { findNode } from '../latest-node'
import { promptEdits } from '../prompt/prompt-edits'

/** It outlasts the panel, so that selecting the node again doesn't offer to pay for the same polish. */
export const polishingWindowIds = createFeatureState<readonly string[]>([])

/** The answer waits on the node for its review. It is dropped when the user has changed the prompt meanwhile. */
export async function optimizePrompt(editor: CanvasEditor, windowId: string, source: string, modelId: string | undefined): Promise<void> {
  const polish = videoPromptPolishSlot.of(editor)
  const read = () => {
    promptEdits(editor).flush()
    return asNode(findNode(editor, windowId), 'video-generation')?.data
  }
  const before = read()
  if (!polish || !before || source.trim() === '' || polishingWindowIds.get(editor).includes(windowId)) return
  const { t } = editor.get()
  polishingWindowIds.set(editor, [...polishingWindowIds.get(editor), windowId])
  try {
    const result = await polish(windowId, source.trim(), { modelId })
    const isOpen = editor.isOpen()
    const data = isOpen ? read() : before
    const node = findNode(editor, windowId)
    if (!data || !node) return
    // What the prompt mentions may have got another name meanwhile.
    const polished = callNodesByPresentNames(editor, { ...node, data: { ...before, promptOptimizationCandidate: result.prompt } }).data
    const named = { ...result, prompt: toText(polished.promptOptimizationCandidate) }
    if (!isOpen) return await storeForReturn(editor, windowId, polished.prompt, named)
    if (data.prompt !== polished.prompt) return void appToast.warning(t('canvas.prompt.optimization.changedWhileRunning'))
    editor.updateWindowDataWithoutHistory(windowId, createReviewPatch(data, named))
    appToast.success(t('canvas.prompt.optimization.success'))
  } catch (error) {
    const description = localizeUserError(error, t, 'common.errors.generationFailed')
    if (editor.isOpen()) appToast.error(t('canvas.prompt.optimization.failed'), { description })
  } finally {
    const others = polishingWindowIds.get(editor).filter((id) => id !== windowId)
    polishingWindowIds.set(editor, others)
  }
}

function createReviewPatch(data: VideoGenerationData, { prompt, optimizedAt, provider, model }: PolishedPrompt) {
  return {
    promptOptimizationCandidate: prompt,
    promptBeforeOptimization: data.promptBeforeOptimization ?? data.prompt,
    promptBeforeOptimizationSource: data.promptBeforeOptimizationSource ?? data.promptSource,
    promptOptimizedAt: optimizedAt,
    promptOptimizationProvider: provider,
    promptOptimizationModel: model,
  } satisfies VideoGenerationData
}

/** The project was left meanwhile, but the polish has been paid for. */
async function storeForReturn(editor: CanvasEditor, windowId: string, source: unknown, result: PolishedPrompt) {
  await updateStoredProjectCanvasDocumentById(editor.get().project.id, (stored) => {
    const windows = toList(stored.windows)
    const node = toRecord(windows.find((window) => toRecord(window).id === windowId))
    const data = toRecord(node.data)
    if (node.type !== 'video-generation' || data.prompt !== source) return null
    const updatedAt = new Date().toISOString()
    const polished = { ...node, updatedAt, data: setFields({ ...data, ...createReviewPatch(data, result) }) }
    return { ...stored, updatedAt, windows: windows.map((window) => (toRecord(window).id === windowId ? polished : window)) }
  })
}
