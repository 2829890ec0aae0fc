/*
 * Works out which text models can be offered and which one is in use, for the cloud or for the
 * user's own keys. Both ways follow a choice made by hand first and a default after it, but the
 * local one is also bound to the provider that text requests are routed to. The result is derived
 * afresh on each call and nothing is stored.
 */
import type { ScriptData } from '#schema/canvas/node-data'
import type { CloudScriptModel } from '#schema/generation/cloud-account'
import { resolveCloudScriptModel, selectableCloudScriptModels } from '#schema/generation/cloud-model-choice'
import type { GenerationMode } from '#schema/generation/media-requests'
import { ROUTABLE_PROVIDERS } from '#schema/generation/own-key-providers'
import type { Translate } from '../../foundation/texts/i18n'
import {
  getCrossProviderTextModelOptions,
  isConfiguredFor,
  type ModelOption,
  resolveTextModelId,
  toCloudModelOption,
} from '../../generation-controls'
import type { GenerationAccess } from '../use-generation-access'

export interface TextModelSetup {
  options: ModelOption[]
  /**
   * Undefined when no model can be used, even if `options` is not empty.
   */
  modelId: string | undefined
  /**
   * Set in cloud mode only, so callers can tell from it whether a run has a price.
   */
  cloudModel?: CloudScriptModel | undefined
}

/** The model that writes a script or polishes a prompt: the user's choice while it is offered, else the default. */
export function resolveTextModel(data: ScriptData, mode: GenerationMode, access: GenerationAccess, t: Translate): TextModelSetup {
  const { account, cloudDefaults, routing, providers } = access
  if (mode === 'cloud') {
    // An id that was stored automatically is ignored, so the account's default can still take
    // over.
    const chosenId = data.cloudScriptModelSelectionSource === 'manual' ? data.cloudScriptModelId : undefined
    const cloudModel = resolveCloudScriptModel(account?.scriptModels, chosenId ?? cloudDefaults?.text)
    const description = t('canvas.modelSelector.descriptions.script')
    const options = selectableCloudScriptModels(account?.scriptModels).map((model) => toCloudModelOption(model, description))
    return { options, modelId: cloudModel?.id, cloudModel }
  }
  // Until both have loaded there is nothing to offer.
  if (!routing || !providers) return { options: [], modelId: undefined }
  // Providers that can't be used for text are left out here, and their models are filtered from
  // the options below.
  const configured = ROUTABLE_PROVIDERS.text.filter((id) => providers[id] && isConfiguredFor(providers[id], 'text'))
  const models = Object.fromEntries(configured.map((id) => [id, providers[id]?.textModel]))
  const activeModel = providers[routing.text]?.textModel
  const options = getCrossProviderTextModelOptions(routing.text, activeModel, configured, models).filter(({ provider }) =>
    configured.includes(provider),
  )
  const chosenId = data.localTextModelSelectionSource === 'manual' ? data.localTextModel : undefined
  // The request goes to the routed provider, which knows only its own models.
  const routed = options.filter(({ provider }) => provider === routing.text)
  // If the routed provider has no key but another one has, the list shows the other's models while
  // `modelId` stays undefined. Choosing one of them is what switches the route.
  return { options, modelId: routed.length > 0 ? resolveTextModelId(routed, chosenId, activeModel) : undefined }
}
