import { isPositive } from '../../record-reading'
import type { CloudVideoModel } from '../cloud-account'
import {
  cloudVideoResolutions,
  cloudVideoSupportsDuration,
  cloudVideoSupportsReferenceKind,
  referenceCountViolation,
  type ReferenceCounts,
  resolveCloudVideoResolution,
  resolveGenerateAudio,
  selectableCloudVideoModels,
  totalReferences,
} from '../cloud-video-options'
import { cloudVideoTaskCredits } from '../credit-pricing'
import { REFERENCE_MEDIA_KINDS } from '../media-requests'
import { cloudVideoSuperBaseResolution, cloudVideoSuperEnhancementCredits, cloudVideoSuperTarget } from '../super-resolution'
import { MAX_VIDEO_DURATION_SECONDS } from '../video-models'
import { supportsVideoOperationModel } from '../video-operation'
import { bestOf, preferring } from './candidates'
import { resolveCandidateReason, scoreModelProfile, type VideoAutoRouteReason, WAN_3 } from './model-profiles'
import { readRouteDemand, type RouteDemand, type RouteUnit, type VideoAutoRouteRequest } from './route-input'

export interface CloudVideoAutoRoute {
  model: CloudVideoModel
  resolution: string
  durationSeconds: number
  /** For all videos of the input, with their enhancement. */
  estimatedCredits: number
  reason: VideoAutoRouteReason
}

type Request = VideoAutoRouteRequest<CloudVideoModel>

/** The cloud model that suits the input best. Undefined when none can make all of it. */
export function resolveCloudVideoAutoRoute(request: Request): CloudVideoAutoRoute | undefined {
  const demand = readRouteDemand(request)
  if (!demand) return undefined
  const able = selectableCloudVideoModels(request.models).flatMap((model) => routeThrough(model, request, demand) ?? [])
  const sharpEnough = preferring(able, ({ resolution }) => isSameTier(resolution, request.resolution))
  const routes = preferring(sharpEnough, ({ model }) => demand.counts.video > 0 && WAN_3.test(model.id))
  const prices = routes.map(({ estimatedCredits }) => estimatedCredits)
  const [lowest, highest] = [Math.min(...prices), Math.max(...prices)]
  return bestOf(routes, ({ model, estimatedCredits }) => {
    const cost = lowest === highest ? 50 : ((highest - estimatedCredits) / (highest - lowest)) * 100
    return { id: model.id, score: scoreModelProfile(model.id, demand, cost, headroom(model, demand)) }
  })
}

function routeThrough(model: CloudVideoModel, request: Request, demand: RouteDemand): CloudVideoAutoRoute | undefined {
  const { minDurationSeconds, maxDurationSeconds, supportedAspectRatios } = model.limits
  if (minDurationSeconds === null || maxDurationSeconds === null) return undefined
  if (supportedAspectRatios.length > 0 && !supportedAspectRatios.includes(request.aspectRatio)) return undefined
  if (resolveGenerateAudio(model.audioGenerationMode, request.generateAudio) !== request.generateAudio) return undefined
  const resolution = resolveAutoCloudVideoResolution(model, request.resolution)
  if (!resolution) return undefined
  let estimatedCredits = 0
  for (const unit of demand.units) {
    const credits = canMake(model, unit) ? priceOf(model, unit, resolution, request.aspectRatio) : undefined
    if (credits === undefined) return undefined
    estimatedCredits += credits
  }
  return { model, resolution, durationSeconds: demand.durationSeconds, estimatedCredits, reason: resolveCandidateReason(model.id, demand) }
}

function canMake(model: CloudVideoModel, { requiresVideoOperation, durationSeconds, counts }: RouteUnit): boolean {
  if (requiresVideoOperation && !supportsVideoOperationModel(model.id)) return false
  return cloudVideoSupportsDuration(model, durationSeconds) && supportsCloudReferences(model, counts)
}

function supportsCloudReferences(model: CloudVideoModel, counts: ReferenceCounts): boolean {
  return (
    (model.limits.minReferenceAssets ?? 0) <= totalReferences(counts) &&
    REFERENCE_MEDIA_KINDS.every((kind) => counts[kind] === 0 || cloudVideoSupportsReferenceKind(model, kind)) &&
    referenceCountViolation(model, counts) === null
  )
}

function priceOf(model: CloudVideoModel, unit: RouteUnit, resolution: string, aspectRatio: string): number | undefined {
  const target = cloudVideoSuperTarget(resolution)
  const seconds = isPositive(unit.pricedOutputSeconds) ? unit.pricedOutputSeconds : unit.durationSeconds
  const inputSeconds = isPositive(unit.inputVideoSeconds) ? unit.inputVideoSeconds : 0
  const generated = target ? cloudVideoSuperBaseResolution : resolution
  try {
    const credits = cloudVideoTaskCredits(model, generated, seconds, inputSeconds, unit.pricedAspectRatio ?? aspectRatio)
    return credits !== undefined && target ? credits + cloudVideoSuperEnhancementCredits(seconds, target) : credits
  } catch {
    // A video too short to bill has no price.
    return undefined
  }
}

function headroom({ limits }: CloudVideoModel, { counts }: RouteDemand): number {
  const spareReferences = limits.maxReferenceAssets === null ? 6 : Math.max(0, limits.maxReferenceAssets - totalReferences(counts))
  const longest = limits.maxDurationSeconds ?? MAX_VIDEO_DURATION_SECONDS
  return Math.min(35, spareReferences * 5) + Math.min(35, longest) + (limits.supportsMultiShotTimeline ? 30 : 0)
}

function resolveAutoCloudVideoResolution(model: CloudVideoModel, requested: string | undefined): string | null {
  const native = cloudVideoSuperTarget(requested) ? [] : cloudVideoResolutions(model)
  return native.find((resolution) => isSameTier(resolution, requested)) ?? resolveCloudVideoResolution(model, requested)
}

function isSameTier(resolution: string, requested: string | undefined): boolean {
  return requested !== undefined && autoResolutionTier(resolution) === autoResolutionTier(requested)
}

function autoResolutionTier(resolution: string): string {
  const text = resolution.trim().toLowerCase()
  if (text === '2k') return '1080'
  if (!/^\d/.test(text)) return text
  const height = Number.parseInt(text, 10)
  if (/^\d+k$/.test(text)) return String(height * 1000)
  return height >= 1000 ? '1080' : height >= 700 ? '720' : '480'
}
