import { type ReferenceCounts, totalReferences } from '../cloud-video-options'
import { REFERENCE_MEDIA_KINDS } from '../media-requests'
import type { MediaModelInfo } from '../provider-settings'
import { MAX_VIDEO_DURATION_SECONDS, MIN_VIDEO_DURATION_SECONDS, videoResolutionsOf, wholeSecondsBetween } from '../video-models'
import { supportsVideoOperationModel } from '../video-operation'
import { bestOf, preferring } from './candidates'
import { resolveCandidateReason, scoreModelProfile, SEEDANCE_25, type VideoAutoRouteReason } from './model-profiles'
import { readRouteDemand, type RouteDemand, type VideoAutoRouteRequest } from './route-input'

export interface LocalVideoAutoRoute {
  modelId: string
  resolution: string
  durationSeconds: number
  reason: VideoAutoRouteReason
}

type Request = VideoAutoRouteRequest<MediaModelInfo>

/** The providers' catalogues carry no prices that could be compared. */
const NEUTRAL_COST_SCORE = 50

/** The model of the user's own provider that suits the input best. Undefined when none can make all of it. */
export function resolveLocalVideoAutoRoute(request: Request): LocalVideoAutoRoute | undefined {
  const demand = readRouteDemand(request)
  if (!demand) return undefined
  const able = request.models.flatMap((model) => {
    const resolution = model.resolutions.find((listed) => listed === request.resolution) ?? model.resolutions[0]
    return resolution && canMake(model, request, demand) ? [{ model, resolution }] : []
  })
  const best = bestOf(
    preferring(able, ({ resolution }) => resolution === request.resolution),
    ({ model }) => ({ id: model.id, score: scoreModelProfile(model.id, demand, NEUTRAL_COST_SCORE, headroom(model, demand)) }),
  )
  if (!best) return undefined
  const modelId = best.model.id
  return { modelId, resolution: best.resolution, durationSeconds: demand.durationSeconds, reason: resolveCandidateReason(modelId, demand) }
}

/** What the models of a provider without a catalogue can do. */
export function createFixedLocalVideoModels(options: readonly { value: string; label: string }[]): MediaModelInfo[] {
  return options.map(({ value, label }) => ({
    id: value,
    name: label,
    resolutions: [...videoResolutionsOf(value)],
    aspectRatios: [],
    durations: wholeSecondsBetween(MIN_VIDEO_DURATION_SECONDS, SEEDANCE_25.test(value) ? 30 : MAX_VIDEO_DURATION_SECONDS),
    audio: true,
    frameImages: ['first_frame', 'last_frame'],
    referenceKinds: [...REFERENCE_MEDIA_KINDS],
    maxReferences: SEEDANCE_25.test(value) ? 12 : 9,
  }))
}

function canMake(model: MediaModelInfo, { aspectRatio, generateAudio, voiceMode }: Request, { units }: RouteDemand): boolean {
  if (model.aspectRatios.length > 0 && !model.aspectRatios.includes(aspectRatio)) return false
  if (generateAudio ? !model.audio : /always[\s_-]*audio/i.test(model.id)) return false
  if (generateAudio && voiceMode === 'voice_reference' && !model.referenceKinds.includes('audio')) return false
  return units.every(
    ({ requiresVideoOperation, durationSeconds, counts }) =>
      (!requiresVideoOperation || supportsVideoOperationModel(model.id)) &&
      model.durations.includes(durationSeconds) &&
      supportsLocalReferences(model, counts),
  )
}

function supportsLocalReferences({ maxReferences, referenceKinds, referenceLimits }: MediaModelInfo, counts: ReferenceCounts): boolean {
  return (
    totalReferences(counts) <= maxReferences &&
    REFERENCE_MEDIA_KINDS.every((kind) => counts[kind] <= (referenceKinds.includes(kind) ? (referenceLimits?.[kind] ?? Infinity) : 0))
  )
}

function headroom({ maxReferences, durations, referenceKinds }: MediaModelInfo, { counts }: RouteDemand): number {
  const spareReferences = Math.max(0, maxReferences - totalReferences(counts))
  return Math.min(50, spareReferences * 5) + Math.min(30, Math.max(0, ...durations)) + (referenceKinds.includes('video') ? 20 : 0)
}
