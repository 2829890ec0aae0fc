import { clamp } from '../record-reading'
import { videoBillingCentiseconds } from './video-billing'

export type SuperResolutionTarget = '720p' | '1080p'

/** A video that is generated small and then enhanced. The values are stored, and they begin with their height to sort by it. */
export const CLOUD_VIDEO_SUPER_RESOLUTIONS = ['720p-super', '1080p-super'] as const
export const cloudVideoSuperBaseResolution = '480p'

const TARGETS = new Map<unknown, SuperResolutionTarget>([
  ['720p-super', '720p'],
  ['1080p-super', '1080p'],
])
const GENERATED_FPS = 30
export const MAX_ENHANCED_FPS = 120
export const MAX_ENHANCED_SECONDS = 60

export function isCloudVideoSuperResolution(value: unknown): boolean {
  return TARGETS.has(value)
}

export function cloudVideoSuperTarget(value: unknown): SuperResolutionTarget | null {
  return TARGETS.get(value) ?? null
}

/** Any other resolution is its own label. */
export function cloudVideoSuperLabel(resolution: string): string {
  const target = cloudVideoSuperTarget(resolution)
  return target ? `${target} Super` : resolution
}

/** Estimates are made while drawing, so this never throws. */
export function cloudVideoSuperEnhancementCredits(durationSeconds: number, target: SuperResolutionTarget): number {
  return videoUpscaleCredits(clamp(durationSeconds || 1, 1, MAX_ENHANCED_SECONDS), GENERATED_FPS, target)
}

export function videoUpscaleCredits(durationSeconds: number, fps: number, resolution = '1080p'): number {
  if (!(durationSeconds >= 1 && durationSeconds <= MAX_ENHANCED_SECONDS && fps > 0 && fps <= MAX_ENHANCED_FPS)) {
    throw new Error('Video enhancement requires a video of at most 60 seconds with a valid frame rate up to 120 fps.')
  }
  const fullRate = fps <= 30 ? 5 : fps <= 60 ? 10 : 20
  const rate = resolution === '720p' ? fullRate / 2 : fullRate
  return Math.ceil((videoBillingCentiseconds(durationSeconds) * rate) / 500)
}
