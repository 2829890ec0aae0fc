/*
 * Works out which image models a node can use and which one is in effect. The generation mode
 * comes first, then the choices for it, either cloud models of the account or providers with the
 * user's own keys, and both are brought to one shape so that the panel needn't tell them apart.
 * The stored choice is matched against that list, and the resolution is fitted to the model found.
 * Nothing is written here: chooseImageModelPatch only returns the change for the caller to store.
 */
import type { ImageGenerationData } from '#schema/canvas/node-data'
import type { CloudImageModel } from '#schema/generation/cloud-account'
import { DEFAULT_CLOUD_IMAGE_MODEL_ID, preferModel, selectableCloudImageModels } from '#schema/generation/cloud-model-choice'
import { resolveMediaGenerationMode } from '#schema/generation/generation-mode'
import { maxSeedreamReferenceImages, seedreamImageResolutions } from '#schema/generation/image-models'
import { type GenerationMode, LOCAL_IMAGE_PROVIDERS } from '#schema/generation/media-requests'
import type { ReferenceLimits } from '#schema/generation/reference-limits'
import { DEFAULT_KIE_IMAGE_RESOLUTION, IMAGE_RESOLUTION_IDS, type ImageResolutionId } from '#schema/generation/resolutions'
import { isOneOf } from '#schema/record-reading'
import type { Translate } from '../../foundation/texts/i18n'
import { isConfiguredFor, localOptionsForProvider, type ModelOption, toCloudModelOption } from '../../generation-controls'
import { MAX_REFERENCES } from '../references/reference-limits'
import type { GenerationAccess } from '../use-generation-access'

/** A model that the node can be made with. */
export interface ImageModelChoice {
  /** The model in the cloud; with the user's own keys the provider, which offers just one. */
  id: string
  option: ModelOption
  /**
   * Present only for a cloud model. chooseImageModelPatch relies on this to tell which pair of
   * fields to store the choice in.
   */
  cloudModel?: CloudImageModel
  resolutions: readonly ImageResolutionId[]
  limits: ReferenceLimits
}

export interface ImageSetup {
  mode: GenerationMode
  choices: ImageModelChoice[]
  /**
   * Undefined when no choice fits, such as when a manually chosen provider is no longer set up.
   */
  model: ImageModelChoice | undefined
  resolution: ImageResolutionId
  /** The node shows the settings of an earlier version, whose model isn't offered any more. */
  isRestoredModelGone: boolean
}

const KIE_IMAGE_RESOLUTIONS = ['1K', '2K', '4K'] as const
const MAX_OWN_KEY_REFERENCES = 9

/**
 * Video and audio are zero, as an image model takes pictures only. A missing argument takes its
 * default: imageLimits() gives 9 in total and 9 images, and imageLimits(4) gives 4 and 4.
 */
export const imageLimits = (total = MAX_OWN_KEY_REFERENCES, image = total): ReferenceLimits => ({ total, image, video: 0, audio: 0 })

export function resolveImageSetup(data: ImageGenerationData, access: GenerationAccess, t: Translate): ImageSetup {
  const mode = resolveMediaGenerationMode(data, access.defaultMode, access.isCloudAllowed)
  const isCloud = mode === 'cloud'
  const choices = isCloud ? cloudChoices(access, t) : ownKeyChoices(access, t)
  // Each mode has its own pair of fields, so switching between them loses neither choice.
  const [storedId, source] = isCloud
    ? [data.cloudModelId, data.cloudModelSelectionSource]
    : [data.localImageProvider, data.localImageProviderSelectionSource]
  // An id that wasn't picked by hand doesn't count as a choice, so it can't outrank the configured
  // default.
  const chosenId = source === 'manual' ? storedId : undefined
  // With own keys a manual choice is final: if its provider isn't available the result is
  // undefined, not the routed provider. The cloud list also offers the default and the stored id
  // as candidates.
  const model = isCloud
    ? preferModel(choices, chosenId, access.cloudDefaults?.image, storedId, DEFAULT_CLOUD_IMAGE_MODEL_ID)
    : choices.find(({ id }) => id === (chosenId ?? access.routing?.image))
  // While models are still loading the list may be short, so nothing is declared gone until that
  // ends. A restored node without a manual choice isn't flagged.
  const isRestoredModelGone = Boolean(data.restoredHistory && chosenId) && !access.isLoading[mode] && model?.id !== chosenId
  return { mode, choices, model, resolution: fitResolution(data.imageResolution, model), isRestoredModelGone }
}

/** The stored one where the model makes it. */
function fitResolution(stored: string | undefined, model: ImageModelChoice | undefined): ImageResolutionId {
  const resolutions = model?.resolutions ?? KIE_IMAGE_RESOLUTIONS
  // The default resolution is tried only when nothing is stored. If 4K is stored and the model
  // makes 1K and 2K with no default of its own, no candidate fits and the first entry, 1K, is
  // used.
  const wanted = [stored, model?.cloudModel?.limits.defaultResolution, stored ? undefined : DEFAULT_KIE_IMAGE_RESOLUTION]
  return wanted.find((value) => isOneOf(resolutions, value)) ?? resolutions[0] ?? DEFAULT_KIE_IMAGE_RESOLUTION
}

export function chooseImageModelPatch(data: ImageGenerationData, choice: ImageModelChoice): ImageGenerationData {
  const chosen: ImageGenerationData = choice.cloudModel
    ? { cloudModelId: choice.id, cloudModelSelectionSource: 'manual' }
    : { localImageProvider: choice.id, localImageProviderSelectionSource: 'manual' }
  // Clearing restoredHistory makes this the user's own choice and lifts the block that a lost
  // model puts on generating.
  return { ...chosen, imageResolution: fitResolution(data.imageResolution, choice), restoredHistory: undefined }
}

function cloudChoices({ account }: GenerationAccess, t: Translate): ImageModelChoice[] {
  return selectableCloudImageModels(account?.imageModels).map((cloudModel) => {
    const { supportedResolutions, maxReferenceAssets, maxReferenceImages } = cloudModel.limits
    // Drops resolutions that the app has no id for. If none is left, the standard three stand in,
    // so a cloud choice has at least one.
    const resolutions = supportedResolutions.filter((value) => isOneOf(IMAGE_RESOLUTION_IDS, value))
    return {
      id: cloudModel.id,
      option: toCloudModelOption(cloudModel, t('canvas.modelSelector.descriptions.image')),
      cloudModel,
      resolutions: resolutions.length > 0 ? resolutions : KIE_IMAGE_RESOLUTIONS,
      limits: imageLimits(maxReferenceAssets ?? MAX_REFERENCES, maxReferenceImages ?? MAX_REFERENCES),
    }
  })
}

function ownKeyChoices({ providers }: GenerationAccess, t: Translate): ImageModelChoice[] {
  return LOCAL_IMAGE_PROVIDERS.flatMap((id) => {
    const summary = providers?.[id]
    // An empty array makes flatMap skip the provider, so it can't be picked.
    if (!summary || !isConfiguredFor(summary, 'image')) return []
    const isSeedream = id === 'seedream'
    const resolutions = isSeedream ? seedreamImageResolutions(summary.imageModel) : KIE_IMAGE_RESOLUTIONS
    // Passing undefined for other providers triggers the default of nine.
    const limits = imageLimits(isSeedream ? maxSeedreamReferenceImages(summary.imageModel) : undefined)
    return localOptionsForProvider('image', summary, t).map((option) => ({ id, option, resolutions, limits }))
  })
}
