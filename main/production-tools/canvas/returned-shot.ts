import { isGenerationRunning } from '#schema/canvas/generation-state/run-ownership'
import type { VideoGenerationData } from '#schema/canvas/node-data'
import { withSentLines } from '#schema/canvas/video-order/sent-lines'
import { readStoredOrder, type VideoOrder } from '#schema/canvas/video-order/video-order'
import { normalizeVideoDurationSeconds } from '#schema/generation/video-models'
import type { ShotPatch, ShotRecord } from '#schema/production/shots/shot'
import { normalizeVideoPromptLayout } from '#schema/prompts/video/video-prompt-layout'
import { toRecord, toText } from '#schema/record-reading'
import type { LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import type { LocalStore } from '../../store'
import { findShot } from '../lookups'
import { changeShot } from './episode-canvas'
import { findWindow, requireCanvas } from './project-canvas'
import { findStoryboardRow } from './written-shot'

/**
 * What a take was ordered with is written into its shot. So the shot says again what the version was made with that its node is to show. What
 * somebody has written or planned there since the last take stays, and what a model has written.
 */
export function returnShot(store: LocalStore, version: LocalCanvasMediaVersion): void {
  const { document } = requireCanvas(store, version.projectId)
  const data: VideoGenerationData = findWindow(document, version.windowId)?.data ?? {}
  const { shot, episode } = findShot(store, data.shotId) ?? {}
  const order = readStoredOrder(version.generationSnapshot.generatedOrder)
  if (!shot || !episode || !order || isGenerationRunning(data)) return
  const row = findStoryboardRow(store, episode, shot.id, document)?.shot
  // Shown again itself, it takes the place of a take that has left nothing but what it was ordered with.
  const last = data.videoBlobHash === version.blobHash ? undefined : readStoredOrder(data.generatedOrder)
  const change = {
    ...(row?.finalPromptSource === 'user' && returnWords(data, shot, version, { order, last })),
    ...returnLength(data, row?.durationSeconds ?? shot.durationSeconds, { order, last }),
  }
  if (Object.keys(change).length > 0) changeShot(store, shot.id, change)
}

interface Takes {
  order: VideoOrder
  /** What the node shows until now, if that is another one. */
  last: VideoOrder | undefined
}

function returnWords(
  data: VideoGenerationData,
  shot: ShotRecord,
  { generationSnapshot }: LocalCanvasMediaVersion,
  takes: Takes,
): ShotPatch {
  const source = toRecord(generationSnapshot.generationSource)
  const settings = toRecord(source.nodeGenerationSettings)
  const { prompt } = withSentLines(takes.order, source)
  const present = normalizeVideoPromptLayout(shot.prompt)
  const isOfTake = data.promptSource === 'script' && [data.prompt, takes.last?.prompt ?? data.prompt].every((text) => text === present)
  if (!isOfTake || settings.promptSource === 'user' || [takes.order.prompt, prompt].includes(present)) return {}
  return { prompt, dialogue: toText(toRecord(source.promptContext ?? settings.promptContext).dialogueOrNarration) || null }
}

function returnLength(data: VideoGenerationData, seconds: number | null, { order, last }: Takes): ShotPatch {
  const planned = normalizeVideoDurationSeconds(seconds)
  const own = data.generationMode === 'cloud' ? data.cloudDurationSeconds : data.videoDurationSeconds
  const isOfTake = data.videoDurationSource === 'script' && own === planned && (last?.durationSeconds ?? planned) === planned
  return isOfTake && order.durationSeconds && order.durationSeconds !== planned ? { durationSeconds: order.durationSeconds } : {}
}
