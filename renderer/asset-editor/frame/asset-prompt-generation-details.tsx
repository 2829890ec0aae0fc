/*
 * Tells which model, provider, status and time belong to a generation, and which prompt it was
 * given. The submitted text is set against the present prompt: if they agree, a short note
 * replaces it, otherwise it is shown in full for reading and copying. Nothing can be changed here.
 */
import { isLocalByokProviderId } from '#schema/generation/own-key-providers'
import { useI18n } from '../../foundation/texts/i18n'
import { getImageProviderLabelKey, imageModelLabel, ModelSelector } from '../../generation-controls'
import { useCompactDate } from '../../library/collections/use-compact-date'
import type { AssetGenerationPromptDetails } from '../../library/worlds/asset-card-generation'

/** What was really sent for the asset's image, where that differs from the `prompt` of now. */
export function AssetPromptGenerationDetails({
  prompt,
  generationPrompt,
}: {
  prompt: string
  generationPrompt: AssetGenerationPromptDetails
}) {
  const { t } = useI18n()
  const formatTime = useCompactDate()
  // Renamed because the component's own prompt is the present one, and the two are compared below.
  const { prompt: submitted, provider, model, status, occurredAt, origin } = generationPrompt
  // The start of two text keys: Label and Hint are added to it below, so both must exist for each
  // origin.
  const texts = origin === 'canonical_asset' ? 'worlds.assetDialog.prompt.currentGeneration' : 'worlds.assetDialog.prompt.lastGeneration'
  const title = t(`${texts}Label`)
  const modelLabel = t('canvas.modelSelector.label')
  const modelName = imageModelLabel(model, t)
  // The selector gets the model as its single option, so its name shows whatever models are on
  // offer now. A provider that is not a local own-key one appears as its raw value. Blanks at the
  // ends don't count in the comparison, but a difference inside the text does. The box can take
  // the focus, so that a long prompt can be scrolled by keyboard.
  return (
    <section aria-label={title} className="grid grid-cols-1 gap-2">
      <header className="flex flex-wrap items-center gap-x-2">
        <h3 className="mr-auto text-xs font-semibold">{title}</h3>
        {model && (
          <ModelSelector
            mode="readOnly"
            density="compact"
            variant="plain"
            value={model}
            options={[{ value: model, label: modelName }]}
            ariaLabel={modelLabel}
            tooltip={`${modelLabel} · ${modelName}`}
          />
        )}
        <span className="text-2xs text-fg-muted tabular-nums">
          {[
            isLocalByokProviderId(provider) ? t(getImageProviderLabelKey(provider)) : provider,
            t(`worlds.assetDialog.prompt.status.${status}`),
            formatTime(occurredAt),
          ]
            .filter(Boolean)
            .join(' · ')}
        </span>
      </header>
      {submitted.trim() === prompt.trim() ? (
        <p className="text-xs text-fg-secondary">{t('worlds.assetDialog.prompt.sameAsCurrent')}</p>
      ) : (
        <div
          role="textbox"
          aria-readonly
          aria-label={title}
          tabIndex={0}
          className="max-h-48 overflow-y-auto rounded-md bg-well p-3 text-xs whitespace-pre-wrap text-fg-secondary select-text"
        >
          {submitted}
        </div>
      )}
      <p className="text-2xs text-fg-muted">{t(`${texts}Hint`)}</p>
    </section>
  )
}
