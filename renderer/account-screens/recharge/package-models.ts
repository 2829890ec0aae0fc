/*
 * Turns the models of the cloud account into rows that tell how much a number of credits buys.
 * Each model becomes a row with one variant per resolution, priced for one image call or one clip,
 * and the preferred models are moved to the front. The table then picks a variant with
 * `selectedModelVariant` and divides the credits by its price in `packageGenerationQuantity`. A
 * price that can't be relied on is null all the way through, never 0, which keeps the division
 * sound.
 */
import type { CloudGenerationAccount, CloudImageModel, CloudModel, CloudVideoModel } from '#schema/generation/cloud-account'
import { applyCloudDiscount, cloudOriginalCredits, cloudVideoTaskCredits } from '#schema/generation/credit-pricing'
import { isVideoUpscaleModel } from '#schema/generation/upscale-models'

export type PackageMedia = 'video' | 'image'

export interface PackageModelVariant {
  resolution: string | null
  /** Of one image call or one clip. Null without a price that can be relied on. */
  credits: number | null
  /**
   * Set for videos only. Null makes the quantity count calls instead of seconds.
   */
  durationSeconds: number | null
  unit: 'images' | 'tasks' | 'seconds'
}

/** One row of the estimates. */
export interface PackageGenerationModel {
  id: string
  name: string
  defaultResolution: string | null
  /** Priced by the video that it is given, so nothing can be estimated. */
  sourcePricing: boolean
  /** Never empty. */
  variants: PackageModelVariant[]
}

/** By `selectionKey`. */
export type SelectedResolutions = Readonly<Record<string, string | null>>

const PREFERRED_MODELS = {
  video: ['video-model-seedance-2-5', 'video-model-wan-3-0', 'video-model-hailuo-h3', 'video-model-hailuo-h3-turbo', 'video-model-1'],
  image: ['image-model-gpt-2-5-flare', 'image-model-1', 'image-model-seedream-5-pro'],
}
const IMAGE_PROCESSING_MODEL = /^image-(upscale|edit|remove-background)-/
/** One call of it gives up to four images. */
const MODEL_COUNTED_IN_TASKS = 'image-model-youchuan-8-2'
const CLIP_SECONDS = 5

/** In the order in which they are shown, and without the models that only process an image. */
export function packageGenerationModels(account: CloudGenerationAccount | undefined): Record<PackageMedia, PackageGenerationModel[]> {
  const generators = account?.imageModels.filter(({ id }) => !IMAGE_PROCESSING_MODEL.test(id)) ?? []
  return {
    video: orderedPackageModels(account?.videoModels.map(videoRow) ?? [], 'video'),
    image: orderedPackageModels(generators.map(imageRow), 'image'),
  }
}

export function selectedModelVariant(model: PackageGenerationModel, media: PackageMedia, selected: SelectedResolutions) {
  // The media is part of the key, so an image and a video model with the same id keep separate
  // choices.
  const selectionKey = `${media}:${model.id}`
  const wanted = selected[selectionKey] ?? model.defaultResolution
  // `findIndex` gives -1 for a resolution that the model doesn't have; the first variant is taken
  // then.
  const index = Math.max(
    0,
    model.variants.findIndex(({ resolution }) => resolution === wanted),
  )
  // `next` wraps around: after the last of three variants comes index 3 % 3 = 0. With a single
  // variant it is that same variant.
  return { selectionKey, variant: model.variants[index]!, next: model.variants[(index + 1) % model.variants.length]! }
}

/** How many images, tasks or seconds the credits buy. */
export function packageGenerationQuantity(credits: number, variant: PackageModelVariant): number | null {
  if (!Number.isFinite(credits) || credits < 0 || variant.credits === null) return null
  // Rounded down before the seconds are multiplied in, since part of a clip can't be bought. At 10
  // credits for a clip of 5 seconds, 35 credits buy 3 clips, so 15 seconds and not 17.
  return Math.floor(credits / variant.credits) * (variant.durationSeconds ?? 1)
}

function orderedPackageModels(models: PackageGenerationModel[], media: PackageMedia): PackageGenerationModel[] {
  const preferred = PREFERRED_MODELS[media]
  // Models that aren't preferred share the last rank, and as the sort is stable they keep the
  // order of the account.
  const rank = ({ id }: PackageGenerationModel) => (preferred.includes(id) ? preferred.indexOf(id) : preferred.length)
  return models.toSorted((first, second) => rank(first) - rank(second))
}

function imageRow(model: CloudImageModel): PackageGenerationModel {
  const { id, name, limits, pricing } = model
  function cost(resolution: string | null) {
    const listPrice = cloudOriginalCredits(model, resolution)
    if (listPrice !== undefined) return applyCloudDiscount(listPrice, model)
    // Without a list price, the price by resolution is looked up regardless of case. A null
    // resolution matches no key and ends at the price per call.
    const priced = Object.entries(pricing.creditsByResolution).find(([key]) => key.toLowerCase() === resolution?.toLowerCase())
    return priced?.[1] ?? pricing.creditsPerCall
  }
  const variants = resolutions(limits, Object.keys(pricing.creditsByResolution)).map(
    (resolution): PackageModelVariant => ({
      resolution,
      credits: isAtCurrentPrices(model) ? positivePrice(cost(resolution)) : null,
      durationSeconds: null,
      unit: id === MODEL_COUNTED_IN_TASKS ? 'tasks' : 'images',
    }),
  )
  return { id, name, defaultResolution: limits.defaultResolution, sourcePricing: false, variants }
}

function videoRow(model: CloudVideoModel): PackageGenerationModel {
  const { id, name, limits, pricing } = model
  const sourcePricing = isVideoUpscaleModel(id)
  // Five seconds, moved into the model's limits: a minimum of 8 gives 8, a maximum of 4 gives 4.
  const durationSeconds = Math.min(Math.max(CLIP_SECONDS, limits.minDurationSeconds ?? 1), limits.maxDurationSeconds ?? Infinity)
  const isPriced = isAtCurrentPrices(model) && !sourcePricing
  const pricedKeys = [pricing.creditsPer10SecondsByResolution, pricing.creditsPer30SecondsByResolution].flatMap(Object.keys)
  const variants = resolutions(limits, pricedKeys).map(
    (resolution): PackageModelVariant => ({
      resolution,
      credits: isPriced ? positivePrice(cloudVideoTaskCredits(model, resolution ?? 'default', durationSeconds)) : null,
      durationSeconds,
      unit: 'seconds',
    }),
  )
  // Keeps the spelling of the model's own list, such as `720P`.
  const defaultResolution = limits.supportedResolutions.find((each) => each.toLowerCase() === '720p') ?? limits.defaultResolution
  return { id, name, defaultResolution, sourcePricing, variants }
}

function resolutions(limits: { supportedResolutions: string[]; defaultResolution: string | null }, pricedKeys: string[]) {
  const { supportedResolutions: supported, defaultResolution: fallback } = limits
  // The supported list wins, then the default alone; the keys of the price tables are the last
  // resort.
  const named = supported.length > 0 ? supported : fallback ? [fallback] : pricedKeys
  // Spellings that differ only in case become one entry, at the place of the first and with the
  // spelling of the last. `[null]` keeps the variants from being empty, which
  // `selectedModelVariant` relies on.
  return named.length > 0 ? [...new Map(named.map((resolution) => [resolution.toLowerCase(), resolution])).values()] : [null]
}

/**
 * A model that states no pricing state counts as current.
 */
const isAtCurrentPrices = ({ available, pricingState = 'current' }: CloudModel) => available && pricingState === 'current'

const positivePrice = (cost: number | null | undefined) => (cost && Number.isFinite(cost) && cost > 0 ? cost : null)
