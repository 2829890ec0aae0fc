import type { ReferenceMediaKind } from './media-requests'

/** Credits by resolution. */
export type CreditMap = Record<string, number>

/** The token tariff of models that take reference video. */
export interface VideoInputTariff {
  version: string
  /** By resolution and ratio, such as "720p:16:9". Portrait ratios read their landscape row. */
  rows: Record<string, VideoInputTariffRow>
  markup_bps: number
  credits_per_cny: number
  max_seconds: number
}

export interface VideoInputTariffRow {
  width: number
  height: number
  yuan_per_million_tokens: number
  /** The least that is billed for an output of 4, 5, 6 … seconds. */
  minimum_tokens: number[]
}

/** List prices, under the cloud's own keys. */
export interface CloudBasePricing {
  video_input_tariff?: VideoInputTariff
  video_output_credits_per_second: CreditMap
  video_reference_credits_per_second: CreditMap
  credits_by_resolution: CreditMap
  credits_per_10_seconds_by_resolution: CreditMap
  credits_per_30_seconds_by_resolution: CreditMap
  credits_per_call: number | null
  credits_per_second: number | null
}

export interface CloudDiscount {
  /** The share of the list price that is paid; 10000 is all of it. */
  payRateBps: number
  name: string
  endsAt: string | null
}

export const CLOUD_PRICING_STATES = ['current', 'snapshot', 'base_price', 'disabled'] as const

export interface CloudPricingDetails {
  pricingState?: (typeof CLOUD_PRICING_STATES)[number]
  pricingVersion?: string
  basePricing?: CloudBasePricing
  discount?: CloudDiscount
}

export interface CloudModel extends CloudPricingDetails {
  id: string
  name: string
  available: boolean
}

export interface CloudImageModel extends CloudModel {
  /** A model with any serves only these purposes, such as upscaling. */
  targetKinds: string[]
  pricing: { creditsPerCall: number | null; creditsByResolution: CreditMap }
  limits: {
    maxReferenceAssets: number | null
    maxReferenceImages: number | null
    defaultResolution: string | null
    supportedResolutions: string[]
  }
}

export type AudioGenerationMode = 'always' | 'optional' | 'unsupported'

export interface CloudVideoModel extends CloudModel {
  audioGenerationMode: AudioGenerationMode
  pricing: { creditsPerSecond: number | null; creditsPer10SecondsByResolution: CreditMap; creditsPer30SecondsByResolution: CreditMap }
  /** Null is no limit. */
  limits: {
    minReferenceAssets: number | null
    maxReferenceAssets: number | null
    maxReferenceImages: number | null
    maxReferenceVideos: number | null
    maxReferenceAudios: number | null
    supportedReferenceKinds: ReferenceMediaKind[]
    minDurationSeconds: number | null
    maxDurationSeconds: number | null
    supportsMultiShotTimeline: boolean
    recommendedMultiShotDurationSeconds: number | null
    maxMultiShotSegments: number | null
    defaultResolution: string | null
    supportedResolutions: string[]
    supportedAspectRatios: string[]
  }
}

export interface CloudScriptModel extends CloudModel {
  pricing: { creditsPerCall: number | null }
}

/** Lengths count Unicode code points. */
export interface VideoPromptPolishPricing {
  credits: number
  longCredits: number
  longCharacterThreshold: number
  maxCharacters: number
}

/** The signed-in account as the cloud describes it. What the cloud didn't answer is null or empty. */
export interface CloudGenerationAccount {
  balanceCredits: number | null
  imageModels: CloudImageModel[]
  videoModels: CloudVideoModel[]
  scriptModels: CloudScriptModel[]
  /** These four are the prices of the configured models. */
  imageCreditsByResolution: CreditMap
  videoCreditsPer10SecondsByResolution: CreditMap
  videoCreditsPer30SecondsByResolution: CreditMap
  scriptGenerationCredits: number | null
  videoPromptPolishPricing?: VideoPromptPolishPricing
  fetchedAt: string
}
