import type { CloudGenerationAccount, CloudModel } from '#schema/generation/cloud-account'
import {
  DEFAULT_CLOUD_IMAGE_MODEL_ID,
  DEFAULT_CLOUD_SCRIPT_MODEL_ID,
  DEFAULT_CLOUD_VIDEO_MODEL_ID,
  preferModel,
  selectableCloudImageModels,
  selectableCloudScriptModels,
} from '#schema/generation/cloud-model-choice'
import { selectableCloudVideoModels } from '#schema/generation/cloud-video-options'
import {
  BYOK_CAPABILITIES,
  type ByokCapability,
  isLocalByokProviderId,
  LOCAL_BYOK_PROVIDER_IDS,
  type LocalByokProviderId,
  type ProviderRouting,
  ROUTABLE_PROVIDERS,
} from '#schema/generation/own-key-providers'
import type { ProviderSummary } from '#schema/generation/provider-settings'
import { isOneOf } from '#schema/record-reading'
import type { GenerationSettings } from '#schema/records/generation-settings'
import type { Translate } from '../../foundation/texts/i18n'
import { type ModelOption, toCloudModelOption } from '../models/model-selector'
import {
  fixedVideoModelOptions,
  getLocalTextModelOptions,
  iconProviderOf,
  imageModelLabel,
  type NamedModel,
} from '../models/own-key-models'
import type { ProviderSummaries } from '../own-key-queries'

/** The default model of one capability. */
export interface GenerationModelRowData {
  capability: ByokCapability
  options: ModelOption[]
  /** Empty when nothing serves the capability. */
  value: string
}

const DESCRIPTIONS = {
  text: 'canvas.modelSelector.descriptions.script',
  image: 'canvas.modelSelector.descriptions.image',
  video: 'canvas.modelSelector.descriptions.video',
} as const

/** Somebody who only writes, or only draws, needs no model for the rest. */
export function areRowsReady(rows: readonly GenerationModelRowData[]): boolean {
  return rows.some(({ value }) => value !== '')
}

export function buildCloudGenerationModelRows(
  account: CloudGenerationAccount | undefined,
  saved: GenerationSettings['cloudModelDefaults'] | undefined,
  t: Translate,
): GenerationModelRowData[] {
  const row = (capability: ByokCapability, models: readonly CloudModel[], builtInId: string) => ({
    capability,
    options: models.map((model) => toCloudModelOption(model, t(DESCRIPTIONS[capability]))),
    value: preferModel(models, saved?.[capability], builtInId)?.id ?? '',
  })
  return [
    row('text', selectableCloudScriptModels(account?.scriptModels), DEFAULT_CLOUD_SCRIPT_MODEL_ID),
    row('image', selectableCloudImageModels(account?.imageModels), DEFAULT_CLOUD_IMAGE_MODEL_ID),
    row('video', selectableCloudVideoModels(account?.videoModels), DEFAULT_CLOUD_VIDEO_MODEL_ID),
  ]
}

export function buildLocalGenerationModelRows(
  summaries: ProviderSummaries | undefined,
  routing: ProviderRouting | null | undefined,
  t: Translate,
): GenerationModelRowData[] {
  return BYOK_CAPABILITIES.map((capability) => {
    const options = LOCAL_BYOK_PROVIDER_IDS.flatMap((provider) => {
      const summary = summaries?.[provider]
      if (!summary || !isConfiguredFor(summary, capability)) return []
      const offered = localOptionsForProvider(capability, summary, t)
      // A key from the environment has its model from there, too.
      return summary.source?.kind === 'env' ? offered.filter(({ modelId }) => modelId === summary[`${capability}Model`]) : offered
    })
    const routed = routing?.[capability]
    const value = routed && toLocalModelOptionValue(routed, summaries?.[routed]?.[`${capability}Model`] ?? '')
    return { capability, options, value: options.find((option) => option.value === value)?.value ?? '' }
  })
}

export function isConfiguredFor(
  { configured, configuredCapabilities, capabilities }: ProviderSummary,
  capability: ByokCapability,
): boolean {
  return configured && (configuredCapabilities ?? capabilities).includes(capability)
}

export function localOptionsForProvider(capability: ByokCapability, summary: ProviderSummary, t: Translate): ModelOption[] {
  const { provider } = summary
  const description = `${t(`canvas.modelQuickAccess.providers.${provider}`)} · ${t(DESCRIPTIONS[capability])}`
  return modelsOf(capability, summary, t).map(({ value: modelId, label }) => ({
    value: toLocalModelOptionValue(provider, modelId),
    label,
    modelId,
    provider: iconProviderOf(provider),
    description,
  }))
}

export function parseLocalModelOptionValue(value: string): { provider: LocalByokProviderId; modelId: string } | undefined {
  const [, provider, modelId] = /^(.+?)::(.+)$/.exec(value) ?? []
  return isLocalByokProviderId(provider) && modelId ? { provider, modelId } : undefined
}

const toLocalModelOptionValue = (provider: LocalByokProviderId, modelId: string) => `${provider}::${modelId}`

function modelsOf(capability: ByokCapability, summary: ProviderSummary, t: Translate): NamedModel[] {
  const { provider, textModel, imageModel, videoModel } = summary
  if (capability === 'text') return isOneOf(ROUTABLE_PROVIDERS.text, provider) ? getLocalTextModelOptions(provider, textModel) : []
  if (capability === 'image') return imageModel ? [{ value: imageModel, label: imageModelLabel(imageModel, t) }] : []
  const isOtherService = provider === 'kie' && (summary.videoMediaProtocol ?? summary.mediaProtocol ?? 'kie') !== 'kie'
  const fixed = isOtherService ? [] : fixedVideoModelOptions(provider)
  return fixed.length === 0 && videoModel ? [{ value: videoModel, label: videoModel }] : fixed
}
