import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'

export type GenerationProgressPhase =
  | 'queued'
  | 'waitingForCapacity'
  | 'preparing'
  | 'submitting'
  | 'generatingImage'
  | 'generatingVideo'
  | 'enhancingVideo'
  | 'downloading'
  | 'storing'
  | 'waitingForService'

export interface RunProgress {
  kind: 'image' | 'video'
  status: string | undefined
  stage?: string | undefined
  queuedAt?: string | undefined
  startedAt?: string | undefined
}

/** At any other stage the model is at work. */
const PHASES = new Map<string | undefined, GenerationProgressPhase>([
  ['queued', 'queued'],
  ['waiting_for_capacity', 'waitingForCapacity'],
  ['uploading_references', 'preparing'],
  ['submitting', 'submitting'],
  ['enhancing', 'enhancingVideo'],
  ['downloading', 'downloading'],
  ['storing', 'storing'],
  ['complete', 'storing'],
  ['waiting_for_service', 'waitingForService'],
])

export function resolveGenerationProgress({
  kind,
  status,
  stage,
  queuedAt,
  startedAt,
  nowMs = Date.now(),
}: RunProgress & { nowMs?: number }) {
  const phase: GenerationProgressPhase = PHASES.get(stage || status) ?? (kind === 'image' ? 'generatingImage' : 'generatingVideo')
  return { phase, elapsedSeconds: secondsSince(queuedAt || startedAt, nowMs) }
}

/** Null for a time that can't be read. */
export function secondsSince(time: string | undefined, nowMs: number): number | null {
  const startMs = Date.parse(time ?? '')
  return Number.isNaN(startMs) ? null : Math.max(0, Math.floor((nowMs - startMs) / 1000))
}

export function formatElapsedTime(elapsedSeconds: number | null, t: Translate): string {
  if (elapsedSeconds === null) return t('canvas.nodeCards.generationProgress.timeUnavailable')
  if (elapsedSeconds < 60) return t('canvas.nodeCards.generationProgress.elapsedLessThanMinute')
  return interpolateMessage(t('canvas.nodeCards.generationProgress.elapsedMinutes'), { minutes: Math.floor(elapsedSeconds / 60) })
}
