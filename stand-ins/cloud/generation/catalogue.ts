/*
 * Holds the price list of the models and turns a request into credits in two ways: by resolution
 * and seconds, or by the tokens of a video's frames. The route modules look a model up with find,
 * price it with priceOf or tariffPriceOf, and compare the version a client saw with the current
 * one. The published description is priced by the same priceOf, so what a client is shown and what
 * it pays are rounded by one rule. Refusals are thrown, for the caller to pass on.
 */
import { cloudRefusal } from '../cloud-desk'

type Prices = Record<string, number>

export interface ListedModel {
  id: string
  name: string
  kind: 'image_generation' | 'video_generation' | 'script_generation'
  /** By resolution: for an image, or for a second of video. A text model or an editor has one price under "call". */
  prices: Prices
  /** The share of the price that is paid, in basis points. */
  payRateBps?: number
  kwargs?: object
  maxSeconds?: number
  billsInputVideo?: boolean
}

export const POLISH_PRICING = { credits: 1, long_credits: 2, long_character_threshold: 1000, max_characters: 30_000 }

const UPSCALES = { targetKinds: ['image_upscale'] }
const EDITS = { targetKinds: ['image_inpaint', 'image_erase', 'image_outpaint'] }
const CUT_OUTS = { targetKinds: ['image_remove_background'] }
const RATIOS = ['21:9', '16:9', '4:3', '1:1', '3:4', '9:16']
const TARIFF_FRAMES = { '480p:16:9': [864, 480], '720p:16:9': [1280, 720], '720p:4:3': [1112, 834], '720p:1:1': [960, 960] } as const
const TARIFF = { version: 'tariff-1', markup_bps: 10_800, credits_per_cny: 10, max_seconds: 30 }
const YUAN_PER_MILLION_TOKENS = 28
/**
 * The floor for one video: 50,000 tokens come to 15.12 credits, charged as 16.
 */
const MINIMUM_TOKENS = 50_000

/** The models on offer and what they cost. */
export class Catalogue {
  /**
   * Each catalogue builds its own entries, so a price change in one doesn't reach another.
   */
  readonly models: ListedModel[] = [
    { id: 'image-model-1', name: 'Image Standard', kind: 'image_generation', prices: { '1K': 2, '2K': 3, '4K': 5 } },
    { id: 'image-model-youchuan-8-2', name: 'Image Quartet', kind: 'image_generation', prices: { '1K': 8, '2K': 12 }, payRateBps: 7500 },
    { id: 'image-upscale-mediakit', name: 'Image Upscaler', kind: 'image_generation', prices: { '2K': 1, '4K': 3 }, kwargs: UPSCALES },
    { id: 'image-upscale-ruvuvedu', name: 'Image Enhancer', kind: 'image_generation', prices: { '2K': 1, '4K': 2 }, kwargs: UPSCALES },
    {
      id: 'image-upscale-topaz',
      name: 'Image Enlarger',
      kind: 'image_generation',
      prices: { '2K': 2, '4K': 4, '8K': 8 },
      kwargs: UPSCALES,
    },
    { id: 'image-edit-1', name: 'Image Editor', kind: 'image_generation', prices: { call: 4 }, kwargs: EDITS },
    { id: 'image-remove-background-1', name: 'Background Remover', kind: 'image_generation', prices: { call: 1 }, kwargs: CUT_OUTS },
    { id: 'video-model-1', name: 'Video Standard', kind: 'video_generation', prices: { '480p': 2, '720p': 4, '1080p': 8 } },
    {
      ...{ id: 'video-model-seedance-2-5', name: 'Video Director', kind: 'video_generation' },
      ...{ prices: { '480p': 4, '720p': 8 }, maxSeconds: 30, billsInputVideo: true },
    },
    { id: 'video-upscale-ruvuvedu', name: 'Video Enhancer', kind: 'video_generation', prices: { '1080p': 1 }, maxSeconds: 600 },
    { id: 'video-upscale-topaz', name: 'Video Enlarger', kind: 'video_generation', prices: { '1080p': 2 }, maxSeconds: 600 },
    { id: 'script-model-1', name: 'Script Writer', kind: 'script_generation', prices: { call: 5 } },
  ]
  #revision = 1

  get version(): string {
    return `prices-${this.#revision}`
  }

  /** Requests that were made at the former prices are refused from then on. */
  changePrices(modelId: string, prices: Prices): void {
    // The lookup comes first, so an unknown model throws before the version moves. The first
    // change takes it from prices-1 to prices-2.
    this.find(modelId).prices = prices
    this.#revision += 1
  }

  find(modelId: unknown, kind?: ListedModel['kind']): ListedModel {
    const model = this.models.find(({ id }) => id === modelId)
    // Without a kind the model is compared with itself and passes. A model of another kind is
    // refused just like an unknown id.
    if (!model || model.kind !== (kind ?? model.kind)) throw cloudRefusal(422, 'MODEL_NOT_FOUND', `There is no model ${String(modelId)}.`)
    return model
  }

  describe() {
    const generation_models = this.models.map((model) => ({ ...describeModel(model), pricing_version: this.version }))
    return { generation_models, video_prompt_polish_pricing: POLISH_PRICING }
  }
}

export function priceOf({ prices, payRateBps = 10_000 }: ListedModel, resolution: unknown, seconds = 1): number {
  // A price per call serves whatever resolution is asked for, even none.
  const price = prices[String(resolution)] ?? prices.call
  if (price === undefined) throw cloudRefusal(422, 'REQUEST_VALIDATION_FAILED', `The resolution ${String(resolution)} is unsupported.`)
  // Rounds up twice, first the full price and then the paid share. A price of 8 at 7500 basis
  // points gives 6; 2 a second for 4.2 seconds gives 8.4, so 9.
  return Math.ceil((Math.ceil(price * seconds) * payRateBps) / 10_000)
}

/** Of a video with reference videos, by the tokens of all frames that go in and come out. */
export function tariffPriceOf(tariffVersion: unknown, resolution: unknown, ratio: unknown, outputSeconds: number, inputSeconds: number) {
  // Upright ratios use the row of their landscape twin, as the pixel count is the same.
  const landscape = { '9:16': '16:9', '3:4': '4:3' }[String(ratio)] ?? String(ratio)
  const frame = Object.entries(TARIFF_FRAMES).find(([key]) => key === `${String(resolution)}:${landscape}`)?.[1]
  // A pair without a row, such as 480p at 4:3, is refused in the same way as an outdated tariff.
  if (!frame || tariffVersion !== TARIFF.version) throw priceChanged()
  // Output seconds are rounded up, input seconds count as they come. At 720p and 16:9, 5 seconds
  // in and 5 out give 10 * 1280 * 720 * 24 / 1024 = 216,000 tokens.
  const tokens = Math.max(MINIMUM_TOKENS, Math.round(((inputSeconds + Math.ceil(outputSeconds)) * frame[0] * frame[1] * 24) / 1024))
  // The divisor joins a million tokens with 10,000 basis points. 216,000 tokens give 65.3 and so
  // 66 credits.
  return Math.ceil((tokens * YUAN_PER_MILLION_TOKENS * TARIFF.markup_bps * TARIFF.credits_per_cny) / 1e10)
}

export const priceChanged = () => cloudRefusal(409, 'GENERATION_PRICE_CHANGED', 'The price has changed.', { retryable: false })

function describeModel(model: ListedModel) {
  const { id, name, kind, prices, payRateBps, kwargs = {}, maxSeconds = 15 } = model
  const resolutions = Object.keys(prices)
  const paidFor = (seconds: number) => Object.fromEntries(resolutions.map((key) => [key, priceOf(model, key, seconds)]))
  // Without a rate this is undefined, and JSON leaves the field out.
  const discount = payRateBps && { pay_rate_bps: payRateBps, name: 'Opening offer', ends_at: null }
  const common = { id, name, kind, available: true, kwargs, pricing_state: 'current', discount }
  // Relies on the order of the keys in prices: the second resolution is the default, or the first
  // if it stands alone.
  const limits = { supported_resolutions: resolutions, default_resolution: resolutions[1] ?? resolutions[0], max_reference_images: 9 }
  // Has to come before the split by kind, because editors are of the image kind but have no
  // resolutions to list.
  if ('call' in prices) {
    return { ...common, pricing: { credits_per_call: priceOf(model, 'call') }, base_pricing: { credits_per_call: prices.call } }
  }
  if (kind === 'image_generation') {
    return { ...common, limits, pricing: { credits_by_resolution: paidFor(1) }, base_pricing: { credits_by_resolution: prices } }
  }
  return {
    ...common,
    limits: {
      ...limits,
      ...{
        max_reference_assets: 15,
        max_reference_videos: 3,
        max_reference_audios: 3,
        supported_reference_kinds: ['image', 'video', 'audio'],
      },
      ...{ min_duration_seconds: 4, max_duration_seconds: maxSeconds, supported_aspect_ratios: RATIOS },
    },
    pricing: { credits_per_10_seconds_by_resolution: paidFor(10) },
    base_pricing: {
      credits_per_10_seconds_by_resolution: Object.fromEntries(Object.entries(prices).map(([key, price]) => [key, price * 10])),
      video_input_tariff: model.billsInputVideo ? describeTariff() : undefined,
    },
  }
}

function describeTariff() {
  // One entry for each whole second from 4 to 30, so 30 - 3 = 27 entries.
  const minimum_tokens = Array.from({ length: TARIFF.max_seconds - 3 }, () => MINIMUM_TOKENS)
  const rows = Object.entries(TARIFF_FRAMES).map(([key, [width, height]]) => [
    key,
    { width, height, yuan_per_million_tokens: YUAN_PER_MILLION_TOKENS, minimum_tokens },
  ])
  return { ...TARIFF, rows: Object.fromEntries(rows) }
}
