import type { CloudVideoModel } from '#schema/generation/cloud-account'
import { selectableCloudVideoModels } from '#schema/generation/cloud-video-options'
import type { MediaModelInfo } from '#schema/generation/provider-settings'
import { type Translate, useI18n } from '../../foundation/texts/i18n'
import { ModelSelector, toCloudModelOption } from '../models/model-selector'
import { fixedVideoModelOptions, iconProviderOf } from '../models/own-key-models'

interface SelectorProps {
  loading: boolean
  disabled: boolean
  disabledReason: string | undefined
}

interface CloudVideoModelSelectorProps extends SelectorProps {
  models: readonly CloudVideoModel[]
  model: CloudVideoModel | null
  /** Also for the current model: picking it makes it the user's own choice. */
  onChoose: (model: CloudVideoModel) => void
}

export function CloudVideoModelSelector({ models, model, loading, disabled, disabledReason, onChoose }: CloudVideoModelSelectorProps) {
  const { t } = useI18n()
  const label = t('canvas.videoControls.model')
  function choose(id: string) {
    const chosen = models.find((each) => each.id === id)
    if (chosen) onChoose(chosen)
  }
  return (
    <ModelSelector
      value={model?.id ?? ''}
      options={selectableCloudVideoModels(models).map((each) => toCloudModelOption(each, getCloudVideoModelDescription(each, t)))}
      loading={loading && !model}
      placeholder={t('canvas.prompt.errors.providerUnavailable')}
      tooltip={disabledReason ?? (model ? `${label} · ${model.name}` : t('canvas.prompt.errors.providerUnavailable'))}
      truncateTriggerLabel={!model}
      disabled={disabled}
      ariaLabel={label}
      onValueChange={choose}
      onValueReselect={choose}
    />
  )
}

interface OwnKeyVideoModelSelectorProps extends SelectorProps {
  provider: string
  catalogue: readonly MediaModelInfo[] | undefined
  modelId: string
  onChoose: (modelId: string) => void
}

export function OwnKeyVideoModelSelector({
  provider,
  catalogue,
  modelId,
  loading,
  disabled,
  disabledReason,
  onChoose,
}: OwnKeyVideoModelSelectorProps) {
  const { t } = useI18n()
  const label = t('canvas.videoControls.model')
  const listed = catalogue?.map(({ id, name }) => ({ value: id, label: name })) ?? fixedVideoModelOptions(provider)
  const only = {
    value: modelId,
    label: t(provider === 'runway' ? 'canvas.prompt.providers.runwayVideo' : 'canvas.prompt.providers.seedanceVideo'),
  }
  const about = { provider: iconProviderOf(provider), description: t('canvas.modelSelector.descriptions.video') }
  return (
    <ModelSelector
      mode={listed.length > 0 ? 'select' : 'readOnly'}
      value={modelId}
      options={listed.length > 0 ? listed.map((option) => ({ ...option, ...about })) : [{ ...only, modelId: provider }]}
      loading={loading && catalogue !== undefined}
      tooltip={disabledReason ?? label}
      truncateTriggerLabel={false}
      disabled={disabled || loading}
      ariaLabel={label}
      onValueChange={onChoose}
      onValueReselect={onChoose}
    />
  )
}

/** Such as "480p / 720p · 4–15s". */
function getCloudVideoModelDescription({ limits }: CloudVideoModel, t: Translate): string {
  const { supportedResolutions, minDurationSeconds: shortest, maxDurationSeconds: longest } = limits
  const durations = shortest !== null && longest !== null && `${shortest}–${longest}${t('canvas.videoControls.secondsSuffix')}`
  return [supportedResolutions.join(' / '), durations].filter(Boolean).join(' · ') || t('canvas.modelSelector.descriptions.video')
}
