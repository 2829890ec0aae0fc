/*
 * Works out which image model would draw an asset, at which resolution and for how many credits.
 * The cloud resolver combines the account's model list, prices and balance; the own-key one needs
 * only a configured id and a catalogue, and returns no price. Both pass listed resolutions through
 * the same filter first. They are pure functions, so a caller can run them on each render.
 */
import type { CloudGenerationAccount, CloudImageModel } from '#schema/generation/cloud-account'
import { resolveAvailableCloudAssetImageModelId } from '#schema/generation/cloud-model-choice'
import { priceAt } from '#schema/generation/credit-pricing'
import { OWN_KEY_PROVIDERS } from '#schema/generation/own-key-providers'
import type { MediaModelInfo } from '#schema/generation/provider-settings'
import { IMAGE_RESOLUTION_IDS, type ImageResolutionId } from '#schema/generation/resolutions'

/** The model that would draw the asset, and on what terms. */
export interface ImageOffer {
  modelId: string
  /** The cloud's, when it has that model. */
  pricedModel?: CloudImageModel
  resolutions: ImageResolutionId[]
  /** The one that was asked for, unless the model is known to lack it. */
  resolution: ImageResolutionId
  credits?: number
  lacksCredits: boolean
}

const USUAL_RESOLUTIONS: ImageResolutionId[] = ['1K', '2K', '4K']

export function resolveCloudImageOffer(
  account: CloudGenerationAccount | undefined,
  chosenId: string | undefined,
  asked: ImageResolutionId,
): ImageOffer {
  const modelId = resolveAvailableCloudAssetImageModelId(account?.imageModels, chosenId)
  const pricedModel = account?.imageModels.find(({ id }) => id === modelId)
  const listed = requestable(pricedModel?.limits.supportedResolutions ?? [])
  const resolutions = listed.length > 0 ? listed : USUAL_RESOLUTIONS
  // Earlier entries win: with 1K and 2K listed, 4K asked and a default of 2K, the result is 2K.
  // Without a priced model nothing is known to be lacking, so the asked one stays.
  const preferred = [asked, ...requestable([pricedModel?.limits.defaultResolution ?? '']), ...resolutions]
  const resolution = (pricedModel && preferred.find((id) => resolutions.includes(id))) ?? asked
  const credits =
    priceAt(pricedModel?.pricing.creditsByResolution ?? {}, resolution) ??
    pricedModel?.pricing.creditsPerCall ??
    priceAt(account?.imageCreditsByResolution ?? {}, resolution)
  // An unknown balance counts as Infinity and an unknown price as -Infinity, so either one gives
  // false. A balance of 3 against a price of 4 gives true, 4 against 4 false.
  const lacksCredits = (account?.balanceCredits ?? Infinity) < (credits ?? -Infinity)
  return { modelId, pricedModel, resolutions, resolution, credits, lacksCredits }
}

export function resolveOwnKeyImageOffer(
  configuredId: string | undefined,
  catalogue: readonly MediaModelInfo[],
  asked: ImageResolutionId,
): ImageOffer {
  // An empty configured id also falls back to the default, hence || and not ??.
  const modelId = configuredId || OWN_KEY_PROVIDERS.openai.defaults.imageModel
  const resolutions = requestable(catalogue.find(({ id }) => id === modelId)?.resolutions ?? [])
  return { modelId, resolutions, resolution: resolutions.includes(asked) ? asked : (resolutions[0] ?? asked), lacksCredits: false }
}

/** Catalogues write them in any case, and may list some that no request can name. */
function requestable(resolutions: readonly string[]): ImageResolutionId[] {
  return resolutions.flatMap((name) => IMAGE_RESOLUTION_IDS.find((id) => id === name.toUpperCase()) ?? [])
}
