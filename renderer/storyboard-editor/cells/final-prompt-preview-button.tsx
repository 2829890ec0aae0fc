import type { GeneratedScriptShot } from '#schema/production/generated-script'
import type { AssetMentionOption } from '#schema/prompts/mentions/asset-mentions'
import { AssetMentionText } from '../../asset-controls'
import { localizeGenerationError } from '../../foundation/errors'
import { useI18n } from '../../foundation/texts/i18n'
import { PromptStatusPill } from '../final-prompt/prompt-status-pill'
import { getSavedFinalPromptText } from '../final-prompt/saved-final-prompt'
import { useDialogText } from '../use-dialog-text'

export interface FinalPromptPreviewButtonProps {
  shot: GeneratedScriptShot
  composing: boolean
  disabled: boolean
  options: readonly AssetMentionOption[]
  onClick: () => void
}

/** Lies over its whole cell, so that a long prompt never makes the rows taller. */
export function FinalPromptPreviewButton({ shot, composing, disabled, options, onClick }: FinalPromptPreviewButtonProps) {
  const { t } = useI18n()
  const text = useDialogText()
  const label = text('prompts.viewPrompt', { shot: shot.index })
  const hint = shot.finalPromptError ? localizeGenerationError(shot.finalPromptError, undefined, t) : text('prompts.pendingPrompt')
  return (
    <button type="button" title={label} disabled={disabled} className="shot-prompt" onClick={onClick}>
      <span className="sr-only">{label}</span>
      <PromptStatusPill shot={shot} composing={composing} />
      <AssetMentionText
        value={getSavedFinalPromptText(shot)}
        options={options}
        placeholder={composing ? undefined : hint}
        unresolvedTitle={t('canvas.references.unresolvedMentionTitle')}
        className="shot-prompt-text"
      />
    </button>
  )
}
