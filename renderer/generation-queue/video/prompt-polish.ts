import { indexWindows } from '#schema/canvas/canvas-index'
import {
  assembleVideoReferencesForGeneration,
  getScriptSourceRefs,
  getVideoGenerationPromptContext,
  getVideoGenerationReferenceInputs,
  resolveVideoSpeakingCharacters,
} from '#schema/canvas/generation-inputs/index'
import { findMediaRun } from '#schema/canvas/generation-run/index'
import { getVideoGenerationContractForGeneration } from '#schema/canvas/generation-state/index'
import { asNode } from '#schema/canvas/node-data'
import { toClosestVideoAspectRatioId } from '#schema/generation/media-aspect-ratios'
import type { VideoReference } from '#schema/generation/media-requests'
import type { VideoPromptOptimizationResult } from '#schema/generation/results'
import { DEFAULT_KIE_VIDEO_GENERATE_AUDIO } from '#schema/generation/video-models'
import { readString } from '#schema/record-reading'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { getPromptLocale, getRunMode } from '../queue-state'

/** Has a language model polish a prompt, told all that the video would be made from. Writes nothing. */
export async function optimizeVideoNodePrompt(
  editor: CanvasEditor,
  nodeId: string,
  prompt: string,
  { modelId }: { modelId?: string | undefined } = {},
): Promise<VideoPromptOptimizationResult> {
  const { t, project, activeWorld } = editor.get()
  const document = editor.documentRef.current
  const run = findMediaRun(document, nodeId)
  const { capabilities, localStore: store } = window.tovan ?? {}
  if (!capabilities || !store || run?.kind !== 'video') throw new Error(t('canvas.prompt.errors.promptOptimizationUnavailable'))

  const data = { ...run.state, prompt }
  const scriptNode = asNode(indexWindows(document.windows).get(data.sourceScriptWindowId ?? ''), 'script')
  const speakingCharacterIds = resolveVideoSpeakingCharacters(data, document, activeWorld).speakingCharacters.map(
    ({ entityId }) => entityId,
  )
  const node = { nodeId, data, document }
  const assembled = await assembleVideoReferencesForGeneration(node, {
    store,
    worldId: project.activeWorldId,
    speakingCharacterIds,
  })
  const generationMode = getRunMode(editor, run)
  const sources = getScriptSourceRefs(scriptNode, document).map(({ title, text }) => `${title}\n${text}`)
  return capabilities.optimizeVideoPrompt({
    ...{ prompt, modelId, generationMode, workspaceId: project.workspaceId, locale: getPromptLocale(editor) },
    optimizationMode: 'polish',
    billingPurpose: 'video_prompt_polish',
    durationSeconds: (generationMode === 'cloud' ? data.cloudDurationSeconds : undefined) ?? data.videoDurationSeconds,
    aspectRatio: toClosestVideoAspectRatioId(data.aspectRatioId),
    generateAudio: data.generateAudio ?? DEFAULT_KIE_VIDEO_GENERATE_AUDIO,
    generationContract: getVideoGenerationContractForGeneration(data, document),
    sourceInstruction: scriptNode?.data.prompt || undefined,
    sourceText: sources.join('\n\n') || undefined,
    sourceScript: scriptNode?.data.script,
    sourceScriptShotId: data.sourceScriptShotId,
    sourceScriptShotIndex: data.sourceScriptShotIndex,
    promptContext: getVideoGenerationPromptContext(data, document, assembled),
    references: getVideoGenerationReferenceInputs(node, assembled).flatMap(describeReference),
  })
}

function describeReference(reference: VideoReference) {
  const name = readString(reference, 'referenceName', 'label', 'mentionText')
  return name ? { kind: reference.referenceRole ?? reference.mediaKind ?? 'reference', name, instruction: reference.mentionText } : []
}
