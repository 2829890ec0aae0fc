import {
  CLOUD_PRICING_STATES,
  type CloudBasePricing,
  type CloudDiscount,
  type CloudPricingDetails,
  type CreditMap,
  type VideoInputTariff,
  type VideoInputTariffRow,
  type VideoPromptPolishPricing,
} from '#schema/generation/cloud-account'
import { FULL_PAY_RATE_BPS } from '#schema/generation/credit-pricing'
import { isRecord, type JsonRecord, readEnum, readString, toRecord } from '#schema/record-reading'

// What is malformed is left out, and the rest of the model stays.

const TARIFF_TERMS = { markup_bps: 10_800, credits_per_cny: 10 }

export function normalizePricingDetails(model: JsonRecord): CloudPricingDetails {
  const pricingState = readEnum(model, CLOUD_PRICING_STATES, 'pricing_state')
  const pricingVersion = readString(model, 'pricing_version')
  const basePricing = isRecord(model.base_pricing) && readBasePricing(model.base_pricing)
  const discount = basePricing && readDiscount(toRecord(model.discount))
  return {
    ...(pricingState && { pricingState }),
    ...(pricingVersion && { pricingVersion }),
    ...(basePricing && { basePricing }),
    ...(discount && { discount }),
  }
}

export function normalizeVideoPromptPolishPricing(value: unknown): VideoPromptPolishPricing | undefined {
  const { credits, long_credits: longCredits, long_character_threshold: threshold, max_characters: maxCharacters } = toRecord(value)
  if (!isWhole(credits, 0) || !isWhole(longCredits, credits) || !isWhole(threshold, 1) || !isWhole(maxCharacters, threshold))
    return undefined
  return { credits, longCredits, longCharacterThreshold: threshold, maxCharacters }
}

export function normalizeCreditMap(value: unknown): CreditMap {
  const isPrice = (entry: [string, unknown]): entry is [string, number] => (readNumber(entry[1]) ?? -1) >= 0
  return Object.fromEntries(Object.entries(toRecord(value)).filter(isPrice))
}

export function readNumber(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) ? value : null
}

function readBasePricing(prices: JsonRecord): CloudBasePricing {
  const tariff = normalizeVideoInputTariff(toRecord(prices.video_input_tariff))
  return {
    ...(tariff && { video_input_tariff: tariff }),
    video_output_credits_per_second: normalizeCreditMap(prices.video_output_credits_per_second),
    video_reference_credits_per_second: normalizeCreditMap(prices.video_reference_credits_per_second),
    credits_by_resolution: normalizeCreditMap(prices.credits_by_resolution),
    credits_per_10_seconds_by_resolution: normalizeCreditMap(prices.credits_per_10_seconds_by_resolution),
    credits_per_30_seconds_by_resolution: normalizeCreditMap(prices.credits_per_30_seconds_by_resolution),
    credits_per_call: readNumber(prices.credits_per_call),
    credits_per_second: readNumber(prices.credits_per_second),
  }
}

function readDiscount(discount: JsonRecord): CloudDiscount | undefined {
  const payRateBps = discount.pay_rate_bps
  if (!isWhole(payRateBps, 1) || payRateBps >= FULL_PAY_RATE_BPS) return undefined
  return { payRateBps, name: readString(discount, 'name') ?? '', endsAt: readString(discount, 'ends_at') ?? null }
}

/** Other terms, or one bad row, mean a tariff that this version can't compute. */
function normalizeVideoInputTariff(tariff: JsonRecord): VideoInputTariff | undefined {
  const { version, max_seconds } = tariff
  const hasKnownTerms = Object.entries(TARIFF_TERMS).every(([term, value]) => tariff[term] === value)
  if (typeof version !== 'string' || !isRecord(tariff.rows) || !hasKnownTerms || (max_seconds !== 15 && max_seconds !== 30))
    return undefined
  const rows: VideoInputTariff['rows'] = {}
  for (const [key, value] of Object.entries(tariff.rows)) {
    const row = readTariffRow(toRecord(value), max_seconds)
    if (!row) return undefined
    rows[key] = row
  }
  return { version, rows, ...TARIFF_TERMS, max_seconds }
}

function readTariffRow(row: JsonRecord, maxSeconds: number): VideoInputTariffRow | undefined {
  const { width, height, yuan_per_million_tokens, minimum_tokens } = row
  if (!isWhole(width, 1) || !isWhole(height, 1) || !isWhole(yuan_per_million_tokens, 1) || !Array.isArray(minimum_tokens)) return undefined
  const isComplete = minimum_tokens.length === maxSeconds - 3 && minimum_tokens.every((tokens) => isWhole(tokens, 1))
  return isComplete ? { width, height, yuan_per_million_tokens, minimum_tokens } : undefined
}

function isWhole(value: unknown, minimum: number): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= minimum
}
