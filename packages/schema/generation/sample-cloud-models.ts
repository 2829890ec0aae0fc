import type { CloudBasePricing, CloudVideoModel } from './cloud-account'

type Changes = Partial<Omit<CloudVideoModel, 'limits'>> & { limits?: Partial<CloudVideoModel['limits']> }

/** For tests: from 4 to 15 seconds, in three resolutions, at 2 credits a second. */
export function sampleVideoModel(id: string, { limits, ...changes }: Changes = {}): CloudVideoModel {
  return {
    id,
    name: id,
    available: true,
    audioGenerationMode: 'optional',
    pricing: { creditsPerSecond: 2, creditsPer10SecondsByResolution: {}, creditsPer30SecondsByResolution: {} },
    ...changes,
    limits: {
      minReferenceAssets: null,
      maxReferenceAssets: 9,
      maxReferenceImages: null,
      maxReferenceVideos: null,
      maxReferenceAudios: null,
      supportedReferenceKinds: ['image', 'video', 'audio'],
      minDurationSeconds: 4,
      maxDurationSeconds: 15,
      supportsMultiShotTimeline: true,
      recommendedMultiShotDurationSeconds: null,
      maxMultiShotSegments: null,
      defaultResolution: '720p',
      supportedResolutions: ['480p', '720p', '1080p'],
      supportedAspectRatios: [],
      ...limits,
    },
  }
}

export function sampleBasePricing(prices: Partial<CloudBasePricing>): CloudBasePricing {
  return {
    video_output_credits_per_second: {},
    video_reference_credits_per_second: {},
    credits_by_resolution: {},
    credits_per_10_seconds_by_resolution: {},
    credits_per_30_seconds_by_resolution: {},
    credits_per_call: null,
    credits_per_second: null,
    ...prices,
  }
}
