import { normalizeReferencePolicy } from '#schema/production/reference-policy'
import { type JsonRecord, toList, toText } from '#schema/record-reading'
import type { CanvasRenderDetail } from '../../workbench/viewport/canvas-render-plan'

const TRACES_OF_WORK = [
  'imageBlobHash',
  'imageUrl',
  'videoBlobHash',
  'resultUrl',
  'generationError',
  'assetStoreError',
  'generationRunId',
  'generationTaskId',
] as const

/** An image or video node that nothing has happened to yet. */
export function isCanvasMediaIdlePlaceholder(data: JsonRecord): boolean {
  return data.status === 'idle' && !data.canvasRole && TRACES_OF_WORK.every((key) => toText(data[key]) === '')
}

/** Whether an image or video node is drawn with its whole card, which is light while it is empty. */
export function shouldRenderCanvasMediaModule(node: { renderDetail: CanvasRenderDetail; data: JsonRecord }): boolean {
  return node.renderDetail === 'full' || isCanvasMediaIdlePlaceholder(node.data)
}

const PROMPTS = ['prompt', 'providerPromptOverride', 'sourceScriptPrompt', 'promptOptimizationCandidate'] as const
const REFERENCES = [
  'manualReferenceImages',
  'manualReferenceMedia',
  'promptMentionReferenceWindowIds',
  'promptMentionAutoReferenceWindowIds',
  'sourceScriptMentionWindowIds',
  'sourceScriptReferenceWindowIds',
] as const

/** Whether an image or video node has anything to generate from, so that a file is no longer the obvious beginning. */
export function hasCanvasMediaGenerationInput(data: JsonRecord, inputConnectionCount = 0): boolean {
  return (
    inputConnectionCount > 0 ||
    PROMPTS.some((key) => toText(data[key]) !== '') ||
    REFERENCES.some((key) => toList(data[key]).length > 0) ||
    [data.referencePolicy, data.promptMentionReferencePolicy].some(namesReferences)
  )
}

function namesReferences(value: unknown): boolean {
  const { characterRefs, propRefs, ...single } = normalizeReferencePolicy(value)
  const { sceneRef, styleProfileId, styleOverride, motionBoardBlobHash, voiceProfileRef } = single
  return (
    characterRefs.length > 0 ||
    propRefs.length > 0 ||
    [sceneRef, styleProfileId, styleOverride, motionBoardBlobHash, voiceProfileRef].some((reference) => reference !== undefined)
  )
}
