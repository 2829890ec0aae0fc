/*
 * Lets the user type a model name or pick one from a list loaded from the provider, for text and
 * for media models. Both exported fields build a list request from the current form values and
 * pass its result to one shared field, which draws the input, the load button, the picker and any
 * problem. The media variant also keeps a resolution that goes with the chosen model. Choices
 * leave through onChange as partial form values.
 */
import { RefreshCw } from 'lucide-react'
import type { MediaCapability } from '#schema/generation/own-key-providers'
import { Button, Field } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { ModelSelector } from '../../generation-controls'
import { type Feedback, FeedbackLine } from '../feedback-line'
import { SelectField } from '../select-field'
import { catalogUrl, modelListFailure } from './provider-failures'
import type { ProviderFieldProps } from './provider-field-control'
import { type ModelList, useModelList } from './use-model-list'

export function CustomTextModelField({ provider, form, disabled, onChange }: ProviderFieldProps & { provider: 'custom' | 'openrouter' }) {
  const { t } = useI18n()
  const { baseUrl, apiKey, textModel } = form.values
  // The request closes over the form values of this render, so it carries what is typed now,
  // whether or not it was saved. The assertion means it must not be called without the desktop
  // bridge.
  const list = useModelList(form, () => window.tovan!.byok.listTextModels({ provider, baseUrl, apiKey }))
  // A failure wins over an empty list. Before anything is loaded the models are undefined, which
  // is neither case, so no problem is shown.
  const problem = list.failure ? 'modelListFailed' : list.models?.length === 0 ? 'modelListEmpty' : undefined
  return (
    <DiscoveredModelField
      label={t('settings.providers.fields.textModel')}
      placeholder={t('settings.providers.fields.customModelPlaceholder')}
      provider={provider}
      model={textModel}
      list={list}
      ids={list.models ?? []}
      problem={problem && { text: t(`settings.providers.feedback.${problem}`) }}
      disabled={disabled}
      onChange={(model) => onChange({ textModel: model })}
    />
  )
}

export function MediaModelFields({ capability, form, disabled, onChange }: ProviderFieldProps & { capability: MediaCapability }) {
  const { t } = useI18n()
  // Every provider other than openrouter is requested as kie here, though the input below labels
  // it custom.
  const provider = form.provider === 'openrouter' ? 'openrouter' : 'kie'
  // The form keys are derived from the capability, so each capability needs both a Model and a
  // Resolution entry in the form values and matching field texts.
  const [modelField, resolutionField] = [`${capability}Model`, `${capability}Resolution`] as const
  const { baseUrl, apiKey, mediaProtocol: protocol, [modelField]: model, [resolutionField]: resolution } = form.values
  const list = useModelList(form, () =>
    window.tovan!.byok.listMediaModels({ capability, provider, protocol, baseUrl, apiKey, includeUnverified: true }),
  )
  // Undefined means the model is not in the loaded list or no list exists; an empty array means
  // the model is listed but names no resolutions. The next lines treat the two differently.
  const resolutionsOf = (id: string) => list.models?.find((each) => each.id === id)?.resolutions
  const listed = resolutionsOf(model)
  // The current resolution comes first so that the select can show it even if the model does not
  // offer it. With 2K set, a model listing 1K and 2K gives 2K, 1K; one listing none gives 2K,
  // auto; an unlisted one gives just 2K. The set removes duplicates and the filter drops an unset
  // value.
  const resolutions = [...new Set([resolution, ...(listed?.length === 0 ? ['auto'] : (listed ?? []))])].filter(Boolean)

  const problem = list.failure
    ? modelListFailure(list.failure)
    : list.models?.length === 0
      ? 'settings.providers.feedback.mediaModelListEmpty'
      : undefined
  // Shown as detail under a problem, to tell which address the list was asked from; without a URL
  // the detail is left out.
  const url = catalogUrl(baseUrl, protocol, capability)

  function changeModel(id: string) {
    const offered = resolutionsOf(id) ?? []
    // Model and resolution change in one call, so the form never holds the new model with a
    // resolution its list rules out. With 2K set and 1K, 4K offered, it becomes 1K. If nothing is
    // offered, as for a half-typed name, 2K stays.
    onChange({ [modelField]: id, [resolutionField]: offered.includes(resolution) ? resolution : (offered[0] ?? resolution) })
  }

  return (
    <>
      <DiscoveredModelField
        label={t(`settings.providers.fields.${modelField}`)}
        placeholder={t('settings.providers.fields.mediaModelPlaceholder')}
        provider={provider === 'openrouter' ? provider : 'custom'}
        model={model}
        list={list}
        ids={list.models?.map(({ id }) => id) ?? []}
        problem={
          problem && {
            text: t(problem),
            detail: url && interpolateMessage(t('settings.providers.feedback.mediaModelListEndpoint'), { url }),
          }
        }
        disabled={disabled}
        onChange={changeModel}
      />
      <SelectField
        label={t(`settings.providers.fields.${resolutionField}`)}
        value={resolution}
        options={resolutions.map((value) => ({ value, label: value === 'auto' ? t('settings.providers.fields.mediaAutomatic') : value }))}
        disabled={disabled}
        onChange={(value) => onChange({ [resolutionField]: value })}
      />
    </>
  )
}

interface DiscoveredModelFieldProps {
  label: string
  placeholder: string
  provider: 'custom' | 'openrouter'
  model: string
  /**
   * Only the loading state and the load function are used from it, so the item type does not
   * matter; the names arrive separately as ids.
   */
  list: ModelList<unknown>
  ids: string[]
  problem: Feedback | undefined
  disabled: boolean
  onChange: (model: string) => void
}

/** A model that is typed, or picked from the service's own list. */
function DiscoveredModelField({ label, placeholder, provider, model, list, ids, problem, disabled, onChange }: DiscoveredModelFieldProps) {
  // The picker appears only when there are ids, and a typed model missing from them leaves it on
  // its placeholder instead of a wrong entry. The load button is a plain button, so pressing it
  // does not submit a surrounding form.
  const { t } = useI18n()
  return (
    <div className="grid gap-3 sm:col-span-2">
      <div className="flex items-end gap-2">
        <Field label={label} className="flex-1">
          <ModelSelector
            mode="input"
            density="field"
            variant="default"
            ariaLabel={label}
            placeholder={placeholder}
            value={model}
            options={[{ value: model, label: model, modelId: model, provider }]}
            disabled={disabled}
            onValueChange={onChange}
          />
        </Field>
        <Button
          type="button"
          variant="secondary"
          iconLeft={<RefreshCw />}
          loading={list.loading}
          disabled={!list.canLoad}
          onClick={list.load}
        >
          {t('settings.providers.actions.loadModels')}
        </Button>
      </div>
      {ids.length > 0 && (
        <SelectField
          label={t('settings.providers.fields.discoveredModels')}
          placeholder={t('settings.providers.fields.discoveredModels')}
          value={ids.includes(model) ? model : ''}
          options={ids.map((id) => ({ value: id, label: id }))}
          disabled={disabled}
          onChange={onChange}
        />
      )}
      {problem && <FeedbackLine failed {...problem} />}
    </div>
  )
}
