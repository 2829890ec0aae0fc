import { defaultGenerationMode } from '#schema/generation/generation-mode'
import type { GenerationMode } from '#schema/generation/media-requests'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { useAuth } from '../../library/account/account-context'
import {
  useCloudGenerationAccountQuery,
  useGenerationSettingsQuery,
  useSetCloudGenerationDefaultMutation,
  useSetCloudGenerationModelDefaultMutation,
} from '../generation-queries'
import { useByokRoutingQuery, useChooseOwnKeyModelMutation, useProviderSummariesQuery } from '../own-key-queries'
import {
  areRowsReady,
  buildCloudGenerationModelRows,
  buildLocalGenerationModelRows,
  type GenerationModelRowData,
  parseLocalModelOptionValue,
} from './model-rows'

/** The default mode and its models. What is shown is always what is stored. */
export function useGenerationDefaults(enabled: boolean) {
  const { t } = useI18n()
  const { openDialog } = useAuth()
  const { data: settings, isLoading: isReadingSettings } = useGenerationSettingsQuery({ enabled })
  const routing = useByokRoutingQuery({ enabled })
  const summaries = useProviderSummariesQuery({ enabled })
  const isCloudAllowed = settings?.cloudGenerationAllowed === true
  const account = useCloudGenerationAccountQuery({ enabled: enabled && isCloudAllowed })
  const saveMode = useSetCloudGenerationDefaultMutation()
  const saveCloudModel = useSetCloudGenerationModelDefaultMutation()
  const saveOwnKeyModel = useChooseOwnKeyModelMutation()

  const mode = defaultGenerationMode(settings)
  const rowsOf = {
    cloud: buildCloudGenerationModelRows(account.data, settings?.cloudModelDefaults, t),
    local_byok: buildLocalGenerationModelRows(summaries.data, routing.data, t),
  }
  const tellFailure = (cause?: unknown) => appToast.errorFrom(cause, t('canvas.modelQuickAccess.switchFailed'))

  function changeMode(next: GenerationMode) {
    if (next === mode || saveMode.isPending) return
    const side = next === 'cloud' ? 'cloud' : 'local'
    if (next === 'cloud' && !isCloudAllowed) return openDialog()
    if (!areRowsReady(rowsOf[next])) return void appToast.error(t(`canvas.modelQuickAccess.${side}DefaultBlocked`))
    // The hover panel may be gone before the answer, which would silence the mutation's own callbacks.
    saveMode.mutateAsync(next === 'cloud').then((saved) => {
      if (defaultGenerationMode(saved) === next) appToast.success(t(`canvas.modelQuickAccess.switchSucceeded.${side}`))
      else tellFailure()
    }, tellFailure)
  }

  function changeModel({ capability, value: current }: GenerationModelRowData, value: string) {
    if (value === '' || value === current) return
    if (mode === 'cloud') return void saveCloudModel.mutateAsync({ capability, modelId: value }).catch(tellFailure)
    const choice = parseLocalModelOptionValue(value)
    if (choice) saveOwnKeyModel.mutateAsync({ capability, ...choice }).catch(tellFailure)
  }

  return {
    mode,
    rows: rowsOf[mode],
    isLoading: isReadingSettings || (mode === 'cloud' ? account.isPending : routing.isPending || summaries.isPending),
    isSavingMode: saveMode.isPending,
    isSaving: saveMode.isPending || saveCloudModel.isPending || saveOwnKeyModel.isPending,
    changeMode,
    changeModel,
  }
}
