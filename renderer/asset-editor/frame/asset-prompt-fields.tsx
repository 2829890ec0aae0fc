/*
 * One text field serves two purposes: the prompt for a generation, or the instruction for refining
 * an image. The caller owns the text and decides the mode, whether the prompt is the user's own
 * and whether it is too long. This component turns these into label, hint, colour and counter, and
 * reports each edit as the full text.
 */
import { Undo2 } from 'lucide-react'
import { type Ref, useId } from 'react'
import { Button, classNames, Textarea } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { toIntlLocale } from '../../foundation/texts/locale'

export interface AssetPromptFieldsProps {
  prompt: string
  /**
   * Only shown beside the count. The field itself doesn't cut the text, so a long paste arrives
   * whole and is marked as an error.
   */
  promptMaxLength: number
  promptTooLong: boolean
  /** The prompt is the user's own, not the composed one. */
  hasOverride: boolean
  refineMode: boolean
  textareaRef: Ref<HTMLTextAreaElement>
  disabled: boolean
  /** Gets the whole text, so that the first key makes it the user's own. */
  onPromptOverrideChange: (prompt: string) => void
  onResetPromptOverride: () => void
}

/** The prompt that will be sent, or in refine mode the instruction. */
export function AssetPromptFields(props: AssetPromptFieldsProps) {
  const { prompt, promptTooLong, hasOverride, refineMode, disabled } = props
  const { t, locale } = useI18n()
  // Ties the label to the field with an id that stays unique when several such fields are on the
  // page.
  const id = useId()
  // Groups digits as the user's language does, such as 1,200 in English.
  const count = (length: number) => length.toLocaleString(toIntlLocale(locale))
  // The link back to the composed prompt is left out in refine mode, where the text is an
  // instruction. A blank prompt has no hint, but its paragraph stays and keeps the counter on the
  // right. The counter includes blanks at both ends.
  return (
    <section aria-label={t('worlds.assetDialog.prompt.previewLabel')}>
      <div className="mb-1 flex h-6 items-center justify-between">
        <label htmlFor={id} className="field-label mb-0">
          {t(refineMode ? 'worlds.assetDialog.refine.instructionLabel' : 'worlds.assetDialog.prompt.previewLabel')}
        </label>
        {hasOverride && !refineMode && (
          <UndoLink disabled={disabled} onClick={props.onResetPromptOverride}>
            {t('worlds.assetDialog.cancelChanges')}
          </UndoLink>
        )}
      </div>
      <Textarea
        // Entering refine mode makes the field anew, and so puts the caret where the instruction goes.
        key={String(refineMode)}
        autoFocus={refineMode}
        id={id}
        ref={props.textareaRef}
        variant="filled"
        size="lg"
        rows={refineMode ? 3 : 8}
        value={prompt}
        error={promptTooLong}
        disabled={disabled}
        className="block"
        onChange={({ target }) => props.onPromptOverrideChange(target.value)}
      />
      <div className={classNames('mt-1.5 flex gap-4 text-2xs', promptTooLong ? 'text-fg-danger' : 'text-fg-muted')}>
        <p className="flex-1">{(refineMode || prompt.trim()) && t(`worlds.assetDialog.${chooseHint(props)}`)}</p>
        <span className="tabular-nums">
          {count(prompt.length)}/{count(props.promptMaxLength)}
        </span>
      </div>
    </section>
  )
}

/**
 * Also used by EditorMedia to leave refinement. The click event is not passed on, so handlers are
 * called without arguments.
 */
export function UndoLink({ children, disabled, onClick }: { children: string; disabled: boolean; onClick: () => void }) {
  return (
    <Button type="button" variant="link" size="sm" iconLeft={<Undo2 />} disabled={disabled} onClick={() => onClick()}>
      {children}
    </Button>
  )
}

/**
 * Gives the last part of a text key, so each result needs a text under worlds.assetDialog. The
 * order matters: a prompt of the user's own that is too long gets 'prompt.tooLong', not the hint
 * about the override.
 */
function chooseHint({ promptTooLong, refineMode, hasOverride }: AssetPromptFieldsProps) {
  if (refineMode) return promptTooLong ? 'refine.tooLong' : 'refine.hint'
  if (promptTooLong) return 'prompt.tooLong'
  return hasOverride ? 'prompt.overrideHint' : 'prompt.previewHint'
}
