/*
 * Connects the mention editor to the delayed prompt writes of a node. Each change is reduced to a
 * single style mention and handed over as typing, which may wait for a pause; leaving the field
 * writes at once. Below the editor, a status line lists the mentions that match none of the
 * current options.
 */
import { useEffect } from 'react'
import { extractUnresolvedMentionTokens, MENTION_TRIGGER } from '#schema/prompts/mentions/asset-mentions'
import { AssetMentionEditor } from '../../asset-controls'
import { useI18n } from '../../foundation/texts/i18n'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { promptEdits } from './prompt-edits'
import { keepLastStyle } from './prompt-rules'
import type { NodePrompt } from './use-node-prompt'

export function PromptField({ prompt, kind, disabled }: { prompt: NodePrompt; kind: 'script' | 'image' | 'video'; disabled: boolean }) {
  const { t } = useI18n()
  const edits = promptEdits(useCanvasEditor())
  const { windowId, text: value, options, fieldRef } = prompt
  const unresolved = extractUnresolvedMentionTokens(value, options)
  // The flush is returned as the effect's cleanup, not called here. It runs when the field
  // unmounts or the edits object changes, so text still waiting for the typing pause is written
  // and not lost.
  useEffect(() => edits.flush, [edits])
  return (
    <>
      <AssetMentionEditor
        variant="plain"
        className="node-panel-prompt"
        minHeightClassName="min-h-0"
        value={value}
        options={options}
        insertionRef={fieldRef}
        disabled={disabled}
        ariaLabel={t('canvas.prompt.label')}
        placeholder={t(`canvas.prompt.placeholders.${kind}`)}
        emptyLabel={t('canvas.scriptDialog.mentions.empty')}
        onChange={(text, references, unseen) => edits.type(windowId, keepLastStyle({ text, references }, options), unseen)}
        onBlur={(text, references) => edits.leave(windowId, disabled ? undefined : keepLastStyle({ text, references }, options))}
      />
      {unresolved.length > 0 && (
        <p role="status" className="flex-none truncate text-xs text-fg-warn">
          {t('canvas.references.unresolvedMention')} {unresolved.map((token) => MENTION_TRIGGER + token).join(t('common.listSeparator'))}
        </p>
      )}
    </>
  )
}
