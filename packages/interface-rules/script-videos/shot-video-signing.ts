import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { getVideoGenerationPromptContext, resolveVideoSpeakingCharacters } from '#schema/canvas/generation-inputs/index'
import { getVideoGenerationContractForGeneration, isGenerationRunning } from '#schema/canvas/generation-state/index'
import { asNode, type VideoGenerationData } from '#schema/canvas/node-data'
import {
  createScriptVideoInputSignature,
  isStaleVideo,
  normalizeScriptVideoSemanticValue,
  resolveScriptVideoInputSignature,
} from '#schema/canvas/script-video-signature'
import { settleCanvasDocument } from '#schema/canvas/settle-canvas-document'
import { isEqual } from '#schema/is-equal'
import { setFields } from '#schema/production/set-fields'
import { isShotNativeSpeechEnabled } from '#schema/production/shots/shot-generation-contract'
import type { AssembledReferences } from '#schema/production/shots/shot-reference-assembly'
import type { ScriptVideoOptions } from './shot-video-batch'
import type { ShotVideo } from './shot-video-drafts'

/**
 * Signs the drafted nodes, and tells which of them are to be generated. They are signed as a commit will leave them: what
 * that adds or puts in another order would otherwise make every finished video look out of date, and buy it again.
 */
export function signShotVideos(drafted: CanvasDocument, videos: readonly ShotVideo[], options: ScriptVideoOptions) {
  const document = settleCanvasDocument(drafted)
  const windows = new Map(document.windows.map((window) => [window.id, window]))
  const dueShotIds = new Set<string | undefined>()
  for (const { shot, windowId, existing } of videos) {
    const node = asNode(windows.get(windowId), 'video-generation')
    if (!node || isGenerationRunning(node.data)) continue
    const followsNewVideo = dueShotIds.has(node.data.continuityPredecessorShotId)
    const data = sign({ ...node.data, ...(followsNewVideo && { continuityIncomingReference: undefined }) }, existing?.data, document)
    windows.set(windowId, { ...node, data })
    if (isDue(shot.id, data, options)) dueShotIds.add(shot.id)
  }
  return {
    document: { ...document, windows: [...windows.values()] },
    dueWindowIds: videos.filter(({ shot }) => dueShotIds.has(shot.id)).map(({ windowId }) => windowId),
  }
}

function isDue(shotId: string, data: VideoGenerationData, options: ScriptVideoOptions): boolean {
  const { autoGenerate, forceRegenerate, expectedCreditsByShotId: confirmed } = options
  const isUnconfirmed = confirmed && data.generationMode === 'cloud' && confirmed[shotId] === undefined
  if (!autoGenerate || isUnconfirmed) return false
  return forceRegenerate === true || data.status !== 'complete' || isStaleVideo(data)
}

function sign(draft: VideoGenerationData, existing: VideoGenerationData | undefined, document: CanvasDocument): VideoGenerationData {
  if (!existing) return setFields({ ...draft, inputSignature: createScriptVideoInputSignature(draft) })
  const isFinished = existing.status === 'complete'
  if (isFinished && existing.hasLaidOutInputs && !isStaleVideo(existing)) return signLaidOutVideo(draft, existing)
  const data = isFinished ? keepWhatTheRunFilledIn(draft, existing, document) : draft
  const madeFrom = isFinished ? existing.inputSignature || createScriptVideoInputSignature(existing) : undefined
  return setFields({
    ...data,
    inputSignature: resolveScriptVideoInputSignature(existing, data),
    generatedInputSignature: existing.generatedInputSignature || madeFrom,
  })
}

/** The same shot in the interface's form is no reason to buy an agent's video again. Another format is. */
function signLaidOutVideo(draft: VideoGenerationData, { aspectRatioId, videoResolution }: VideoGenerationData): VideoGenerationData {
  return setFields({
    ...draft,
    inputSignature: createScriptVideoInputSignature(draft),
    generatedInputSignature: createScriptVideoInputSignature({ ...draft, aspectRatioId, videoResolution }),
  })
}

/** A run writes some inputs back in the form in which it sent them. Where the draft would be sent alike, they stay. */
function keepWhatTheRunFilledIn(draft: VideoGenerationData, finished: VideoGenerationData, document: CanvasDocument): VideoGenerationData {
  const asSent = (data: VideoGenerationData) => {
    const generationContract = getVideoGenerationContractForGeneration(data)
    const context = getVideoGenerationPromptContext(data, document, finished.assembledReferences as AssembledReferences | undefined)
    const speaks = isShotNativeSpeechEnabled(data.generateAudio, generationContract)
    return {
      generationContract,
      // The style travels in the reference policy.
      promptContext: { ...context, stylePrompt: undefined, styleNegativePrompt: undefined },
      speakingCharacterIds: speaks && resolveVideoSpeakingCharacters(data, document, undefined).speakingCharacters,
    }
  }
  const [next, sent] = [asSent(draft), asSent(finished)]
  const alike = (['generationContract', 'promptContext', 'speakingCharacterIds'] as const).filter((name) =>
    isEqual(normalizeScriptVideoSemanticValue(next[name]), normalizeScriptVideoSemanticValue(sent[name])),
  )
  return { ...draft, ...Object.fromEntries(alike.map((name) => [name, finished[name]])) }
}
