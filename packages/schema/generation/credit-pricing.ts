import { isPositive } from '../record-reading'
import type { CloudModel, CloudPricingDetails, CloudVideoModel, CreditMap } from './cloud-account'
import { seedanceVideoInputCredits, videoListPriceCredits } from './video-billing'

// Undefined always means that the model has no price for the request: nothing is shown, and nothing may be authorised.

export const FULL_PAY_RATE_BPS = 10_000

/** The list price. An image is priced as one second. */
export function cloudOriginalCredits(
  model: CloudPricingDetails | null | undefined,
  resolution?: string | null,
  durationSeconds = 1,
  inputVideoSeconds = 0,
  aspectRatio?: string,
): number | undefined {
  const prices = model?.basePricing
  if (!prices) return undefined
  const hasInputVideo = inputVideoSeconds > 0
  if (prices.video_input_tariff && hasInputVideo) {
    const outputSeconds = Math.ceil(durationSeconds)
    return seedanceVideoInputCredits(prices.video_input_tariff, resolution?.toLowerCase(), aspectRatio, outputSeconds, inputVideoSeconds)
  }
  if (hasOutputRates(model)) {
    if (!isPositive(durationSeconds) || !(inputVideoSeconds === 0 || isPositive(inputVideoSeconds))) return undefined
    const rate = priceAt(hasInputVideo ? prices.video_reference_credits_per_second : prices.video_output_credits_per_second, resolution)
    return rate === undefined ? undefined : videoListPriceCredits(rate, durationSeconds, inputVideoSeconds)
  }
  const timed = timedCredits(durationSeconds, [
    [priceAt(prices.credits_per_30_seconds_by_resolution, resolution), 30],
    [priceAt(prices.credits_per_10_seconds_by_resolution, resolution), 10],
    [prices.credits_per_second, 1],
  ])
  return timed ?? priceAt(prices.credits_by_resolution, resolution) ?? prices.credits_per_call ?? undefined
}

/** What is authorised for one video. */
export function cloudVideoTaskCredits(
  model: CloudVideoModel | null | undefined,
  resolution: string | null | undefined,
  durationSeconds: number,
  inputVideoSeconds = 0,
  aspectRatio?: string,
): number | undefined {
  if (!model || !resolution || !isPositive(durationSeconds)) return undefined
  const listPrice = cloudOriginalCredits(model, resolution, durationSeconds, inputVideoSeconds, aspectRatio)
  // The token tariff knows no discount.
  if (model.basePricing?.video_input_tariff && inputVideoSeconds > 0) return listPrice
  if (listPrice !== undefined) return applyCloudDiscount(listPrice, model)
  if (hasOutputRates(model)) return undefined
  return timedCredits(durationSeconds, [
    [priceAt(model.pricing.creditsPer30SecondsByResolution, resolution), 30],
    [priceAt(model.pricing.creditsPer10SecondsByResolution, resolution), 10],
    [model.pricing.creditsPerSecond, 1],
  ])
}

/** Rounded up, so that the cap of a task is never below its charge. */
export function applyCloudDiscount(listCredits: number, model: CloudPricingDetails | null | undefined): number {
  return model?.discount ? Math.min(listCredits, Math.ceil((listCredits * model.discount.payRateBps) / FULL_PAY_RATE_BPS)) : listCredits
}

export function isCloudModelDiscounted(model: CloudPricingDetails | null | undefined): boolean {
  return (model?.discount?.payRateBps ?? FULL_PAY_RATE_BPS) < FULL_PAY_RATE_BPS
}

type VersionedModels = Partial<Record<'imageModels' | 'videoModels' | 'scriptModels', readonly Pick<CloudModel, 'id' | 'pricingVersion'>[]>>

/** By model id, the version of the account's prices. */
export function cloudPricingVersions({ imageModels = [], videoModels = [], scriptModels = [] }: VersionedModels): Record<string, string> {
  const models = [...imageModels, ...videoModels, ...scriptModels]
  return Object.fromEntries(models.flatMap(({ id, pricingVersion }) => (pricingVersion ? [[id, pricingVersion]] : [])))
}

/** Resolutions match in any case. */
export function priceAt(prices: CreditMap, resolution: string | null | undefined): number | undefined {
  return Object.entries(prices).find(([key]) => key.toLowerCase() === resolution?.toLowerCase())?.[1]
}

function hasOutputRates({ basePricing }: CloudPricingDetails): boolean {
  return Object.keys(basePricing?.video_output_credits_per_second ?? {}).length > 0
}

/** By the first of the prices that there is. */
function timedCredits(durationSeconds: number, prices: [credits: number | null | undefined, perSeconds: number][]): number | undefined {
  for (const [credits, perSeconds] of prices) if (typeof credits === 'number') return Math.ceil((credits * durationSeconds) / perSeconds)
  return undefined
}
