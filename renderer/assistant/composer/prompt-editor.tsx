/*
 * Joins the mention editor to the dock: text and mentions are written to the store as they change,
 * and problems with the draft are shown beneath. Since the text lives in the store, it outlasts
 * the editor.
 */
import { MENTION_TRIGGER } from '#schema/prompts/mentions/asset-mentions'
import { ASSISTANT_INPUT_MAX_CHARS } from '#schema/records/assistant-limits'
import { AssetMentionEditor } from '../../asset-controls/mentions/asset-mention-editor'
import { useI18n } from '../../foundation/texts/i18n'
import { useAssistantDockState, useDock } from '../dock/dock-state'
import { useAssistantMentions } from '../inputs/use-assistant-mentions'

/** What browsers report as the key while an input method is at work. */
const COMPOSING_KEY_CODE = 229

/** The only part of the panel that a key draws again. */
export function PromptEditor({ sending, onSubmit }: { sending: boolean; onSubmit: () => void }) {
  const { t } = useI18n()
  const dock = useDock()
  const { options, refresh, updateMentions } = useAssistantMentions()
  const { prompt, sentCount, importing, importError, inputDraft } = useAssistantDockState(
    ({ prompt, sentCount, importing, importError, inputDraft }) => ({ prompt, sentCount, importing, importError, inputDraft }),
  )

  function press(event: KeyboardEvent) {
    // Asks for fresh options as a mention begins. The key isn't prevented, so the character still
    // lands in the text.
    if (event.key === MENTION_TRIGGER) refresh()
    // An Enter that confirms a word in an input method must not send the half-written prompt, and
    // Shift+Enter is left to the editor.
    if (event.key !== 'Enter' || event.shiftKey || event.keyCode === COMPOSING_KEY_CODE) return
    // While the mention menu is open, Enter picks an option from it.
    if (document.querySelector('[data-asset-mention-menu]')) return
    // Keeps the editor from adding a line break to the text being sent.
    event.preventDefault()
    onSubmit()
  }

  // A new sentCount remounts the editor, and autoFocus then puts the caret into the fresh one.
  return (
    <>
      <AssetMentionEditor
        key={sentCount}
        value={prompt}
        options={options}
        autoFocus
        disabled={sending}
        exclusiveStyles={false}
        preserveEditorOnOptionsChange
        variant="plain"
        size="sm"
        className="max-h-40 px-1 text-sm"
        minHeightClassName="min-h-10"
        placeholder={t('assistantRuntime.inputs.placeholder')}
        ariaLabel={t('assistantRuntime.placeholder')}
        emptyLabel={t('assistantRuntime.inputs.empty')}
        onKeyDown={press}
        onChange={(text, references) => {
          dock.setState({ prompt: text })
          updateMentions(references)
        }}
      />
      <div className="grid gap-1 px-1 text-xs text-fg-muted empty:hidden">
        {inputDraft.mentions.some(({ kind }) => kind === 'video' || kind === 'audio') && <p>{t('assistantRuntime.inputs.mentionMedia')}</p>}
        {prompt.length > ASSISTANT_INPUT_MAX_CHARS && (
          <p className="text-right text-fg-danger">{t('assistantRuntime.inputs.textSizeError')}</p>
        )}
        {importing && <p role="status">{t('assistantRuntime.inputs.reading')}</p>}
        {importError && (
          <p role="alert" className="wrap-anywhere whitespace-pre-line text-fg-danger">
            {importError}
          </p>
        )}
      </div>
    </>
  )
}
