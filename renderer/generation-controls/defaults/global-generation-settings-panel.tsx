import { Button, classNames } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { GenerationModeSwitch } from '../models/generation-mode-switch'
import { ModelSelector } from '../models/model-selector'
import { areRowsReady, type GenerationModelRowData } from './model-rows'
import { useGenerationDefaults } from './use-generation-defaults'

export interface GlobalGenerationSettingsPanelProps {
  className?: string
  /** Nothing is read while it isn't. */
  enabled?: boolean
  /** Leads to where the user's keys are entered. */
  onConfigureProviders?: (() => void) | undefined
  showTitle?: boolean
  surface?: 'popover' | 'page'
}

/** Whether new generations use the cloud or the user's own keys, and with which models. */
export function GlobalGenerationSettingsPanel({
  className,
  enabled = true,
  onConfigureProviders,
  showTitle = false,
  surface = 'popover',
}: GlobalGenerationSettingsPanelProps) {
  const { t } = useI18n()
  const { mode, rows, isLoading, isSavingMode, isSaving, changeMode, changeModel } = useGenerationDefaults(enabled)
  const isPage = surface === 'page'
  return (
    <div className={classNames('grid grid-cols-1 gap-4', className)}>
      {showTitle && (
        <header>
          <h2 className="text-base font-semibold">{t('canvas.modelQuickAccess.configTitle')}</h2>
          <p className="mt-0.5 text-xs text-fg-muted">{t('canvas.modelQuickAccess.globalNote')}</p>
        </header>
      )}
      <div className={classNames(isPage && 'max-w-sm')}>
        <p className="field-label">{t('canvas.modelQuickAccess.defaultMode')}</p>
        <GenerationModeSwitch appearance="segmented" mode={mode} disabled={isSavingMode} onModeChange={changeMode} />
      </div>
      <div className={classNames('grid grid-cols-1 gap-3', isPage && 'lg:grid-cols-3')}>
        {rows.map((row) => (
          <GenerationModelRow
            key={`${mode}:${row.capability}`}
            row={row}
            loading={isLoading}
            disabled={isSaving}
            onChange={(value) => changeModel(row, value)}
          />
        ))}
      </div>
      {mode === 'local_byok' && !isLoading && !areRowsReady(rows) && (
        <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
          <p className="text-xs text-fg-secondary">{t('canvas.modelQuickAccess.localSetupHint')}</p>
          {onConfigureProviders && (
            <Button type="button" variant="secondary" size="sm" onClick={onConfigureProviders}>
              {t('canvas.modelQuickAccess.configureProviders')}
            </Button>
          )}
        </div>
      )}
    </div>
  )
}

interface GenerationModelRowProps {
  row: GenerationModelRowData
  loading: boolean
  disabled: boolean
  onChange: (value: string) => void
}

function GenerationModelRow({ row: { capability, options, value }, loading, disabled, onChange }: GenerationModelRowProps) {
  const { t } = useI18n()
  const heading = t(`canvas.modelQuickAccess.capabilities.${capability}`)
  return (
    <div role="group" aria-label={heading} className="flex min-w-0 flex-col">
      <p className="field-label">{heading}</p>
      <ModelSelector
        {...{ value, options, loading, disabled }}
        mode={options.some((option) => option.value !== value) ? 'select' : 'readOnly'}
        density="field"
        variant="default"
        ariaLabel={t('canvas.modelSelector.label')}
        placeholder={t('canvas.modelQuickAccess.unconfigured')}
        onValueChange={onChange}
      />
    </div>
  )
}
