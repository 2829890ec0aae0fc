import { asNode, type VideoGenerationData } from '#schema/canvas/node-data'
import { localizeUserError } from '../../foundation/errors'
import { appToast } from '../../foundation/toasts'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { createFeatureState } from '../../workbench/features/feature-state'
import { videoPromptPolishSlot } from '../../workbench/features/workbench-slots'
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
    const { prompt, optimizedAt, provider, model } = await polish(windowId, source.trim(), { modelId })
    const data = editor.isOpen() && read()
    if (!data) return
    if (data.prompt !== before.prompt) return void appToast.warning(t('canvas.prompt.optimization.changedWhileRunning'))
    editor.updateWindowDataWithoutHistory(windowId, {
      promptOptimizationCandidate: prompt,
      promptBeforeOptimization: data.promptBeforeOptimization ?? before.prompt,
      promptBeforeOptimizationSource: data.promptBeforeOptimizationSource ?? data.promptSource,
      promptOptimizedAt: optimizedAt,
      promptOptimizationProvider: provider,
      promptOptimizationModel: model,
    } satisfies VideoGenerationData)
    appToast.success(t('canvas.prompt.optimization.success'))
  } catch (error) {
    const description = localizeUserError(error, t, 'common.errors.generationFailed')
    if (editor.isOpen()) appToast.error(t('canvas.prompt.optimization.failed'), { description })
  } finally {
    const others = polishingWindowIds.get(editor).filter((id) => id !== windowId)
    polishingWindowIds.set(editor, others)
  }
}
