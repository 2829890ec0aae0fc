import { isPositive } from '../record-reading'
import type { VideoInputTariff } from './cloud-account'
import type { VideoOperation } from './video-operation'

// The cloud bills on exact decimals. A floating point product would ask for one credit too many or too few now and then.

const TARIFF_RATIOS = { '16:9': 16 / 9, '9:16': 9 / 16, '4:3': 4 / 3, '3:4': 3 / 4, '1:1': 1, '21:9': 21 / 9 }
export type TariffRatio = keyof typeof TARIFF_RATIOS | 'unsupported'

const LANDSCAPE_ROWS: Record<string, string> = { '9:16': '16:9', '3:4': '4:3' }
const SHORTEST_TARIFF_OUTPUT_SECONDS = 4
const SHORTEST_TARIFF_INPUT_SECONDS = 2

/** The reference videos of a request, as they are billed. */
export interface VideoCreditInput {
  inputVideoSeconds: number
  /** Only for an edit. */
  sourceVideoSeconds?: number
  sourceAspectRatio?: TariffRatio
}

type Measured = number | null | undefined
export type VideoMeasurement = Measured | { durationSeconds?: Measured; width?: Measured; height?: Measured }

/** The value as it prints, times 10 to the power of `places`, halves up. */
export function decimalUnits(value: number, places: number): bigint {
  const [mantissa = '', exponent = '0'] = String(value).split('e')
  const [whole = '', fraction = ''] = mantissa.split('.')
  const digits = BigInt(whole + fraction)
  const scale = Number(exponent) - fraction.length + places
  return scale >= 0 ? digits * 10n ** BigInt(scale) : divideRounding(digits, 10n ** BigInt(-scale))
}

export function videoBillingCentiseconds(seconds: Measured): number {
  if (!isPositive(seconds)) throw new Error('[VIDEO_OPERATION_DURATION_INVALID] Video duration is unavailable.')
  const centiseconds = Number(decimalUnits(seconds, 2))
  if (centiseconds === 0 || !Number.isSafeInteger(centiseconds))
    throw new Error('[VIDEO_OPERATION_DURATION_INVALID] Invalid video duration.')
  return centiseconds
}

function videoSourceTariffRatio(width: Measured, height: Measured): TariffRatio {
  if (!isPositive(width) || !isPositive(height)) return 'unsupported'
  const ratios = Object.keys(TARIFF_RATIOS) as (keyof typeof TARIFF_RATIOS)[]
  return ratios.find((ratio) => Math.abs(width / height / TARIFF_RATIOS[ratio] - 1) <= 0.01) ?? 'unsupported'
}

/** A video that is listed twice is billed once. */
export async function readVideoCreditInput(
  blobHashes: readonly string[],
  measure: (blobHash: string) => VideoMeasurement | Promise<VideoMeasurement>,
  operation?: Pick<VideoOperation, 'mode' | 'sourceBlobHash'>,
): Promise<VideoCreditInput> {
  const videos = await Promise.all(
    [...new Set(blobHashes)].map(async (blobHash) => {
      if (!blobHash) throw new Error('[VIDEO_OPERATION_DURATION_INVALID] Reference video is unavailable.')
      const measured = await measure(blobHash)
      if (typeof measured !== 'object' || !measured) return { blobHash, centiseconds: videoBillingCentiseconds(measured) }
      const ratio = videoSourceTariffRatio(measured.width, measured.height)
      return { blobHash, centiseconds: videoBillingCentiseconds(measured.durationSeconds), ratio }
    }),
  )
  const source = videos.find(({ blobHash }) => blobHash === operation?.sourceBlobHash)
  const isEdit = operation !== undefined && operation.mode !== 'extend'
  if (isEdit && !source) throw new Error('[VIDEO_OPERATION_SOURCE_REQUIRED] Original video is unavailable.')
  return {
    inputVideoSeconds: videos.reduce((sum, { centiseconds }) => sum + centiseconds, 0) / 100,
    ...(isEdit && source && { sourceVideoSeconds: source.centiseconds / 100 }),
    ...(source?.ratio && { sourceAspectRatio: source.ratio }),
  }
}

export function videoListPriceCredits(creditsPerSecond: number, outputSeconds: number, inputSeconds: number): number {
  if (!Number.isFinite(creditsPerSecond) || creditsPerSecond < 0) throw new Error('Invalid video price')
  const centiseconds =
    BigInt(videoBillingCentiseconds(outputSeconds)) + BigInt(inputSeconds === 0 ? 0 : videoBillingCentiseconds(inputSeconds))
  const credits = Number(divideUp(decimalUnits(creditsPerSecond, 6) * centiseconds, 10n ** 8n))
  if (!Number.isSafeInteger(credits)) throw new Error('Invalid video price')
  return credits
}

/** Undefined when the tariff doesn't cover the request. */
export function seedanceVideoInputCredits(
  tariff: VideoInputTariff,
  resolution: string | undefined,
  aspectRatio: string | undefined,
  outputSeconds: number,
  inputSeconds: number,
): number | undefined {
  const row = tariff.rows[`${resolution}:${LANDSCAPE_ROWS[aspectRatio ?? ''] ?? aspectRatio}`]
  const minimum = row?.minimum_tokens[outputSeconds - SHORTEST_TARIFF_OUTPUT_SECONDS]
  const fits = outputSeconds <= tariff.max_seconds && inputSeconds >= SHORTEST_TARIFF_INPUT_SECONDS && inputSeconds <= tariff.max_seconds
  if (!row || minimum === undefined || !Number.isInteger(minimum) || !fits) return undefined
  const centiseconds = videoBillingCentiseconds(inputSeconds) + outputSeconds * 100
  // 24 frames a second, one token for 1024 pixels.
  const estimate = Number(divideRounding(product(centiseconds, row.width, row.height, 24), 102_400n))
  const price = product(Math.max(estimate, minimum), row.yuan_per_million_tokens, tariff.markup_bps, tariff.credits_per_cny)
  return Number(divideUp(price, 10n ** 10n))
}

const product = (...factors: number[]) => factors.reduce((result, factor) => result * BigInt(factor), 1n)
const divideUp = (dividend: bigint, divisor: bigint) => (dividend + divisor - 1n) / divisor
const divideRounding = (dividend: bigint, divisor: bigint) => (2n * dividend + divisor) / (2n * divisor)
