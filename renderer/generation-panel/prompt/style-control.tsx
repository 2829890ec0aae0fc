/*
 * Lets the user pick a style for an image or video node from the profiles of the active world. A
 * choice is stored in the node's reference policy first, and then style mentions are taken out of
 * the prompt, so that the two can't name different styles. The prompt goes through the shared
 * prompt edits, which also bring the mention connections up to date.
 */
import { useMemo } from 'react'
import type { MediaGenerationState } from '#schema/canvas/node-data'
import { normalizeReferencePolicy } from '#schema/production/reference-policy'
import { parseWorldStyle } from '#schema/production/styles/world-style'
import { createSnapshotFromPlainText, extractAssetMentionReferencesFromText } from '#schema/prompts/mentions/asset-mentions'
import { stripStyleMentionText } from '#schema/prompts/mentions/style-mentions'
import { PromptStylePicker, updatePolicyStyle } from '../../asset-controls'
import { useI18n } from '../../foundation/texts/i18n'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { customStyleEditorSlot } from '../../workbench/features/workbench-slots'
import { promptEdits } from './prompt-edits'
import type { NodePrompt } from './use-node-prompt'

export function StyleControl({ data, prompt, disabled }: { data: MediaGenerationState; prompt: NodePrompt; disabled: boolean }) {
  const editor = useCanvasEditor()
  const { t } = useI18n()
  const world = useEditorState((state) => state.activeWorld?.world)
  const { profiles, defaultProfileId } = useMemo(() => parseWorldStyle(world?.style), [world])
  const policy = normalizeReferencePolicy(data.referencePolicy)

  /** The choice takes the place of a style that the prompt mentions. */
  function choose(value: string) {
    const { windowId, text, options } = prompt
    const patch = { worldId: world?.id, referencePolicy: updatePolicyStyle(policy, value), assembledReferences: undefined }
    // A refused update ends here, so the prompt doesn't lose its style mention for a choice that
    // was never stored.
    if (!editor.updateWindowData(windowId, patch satisfies MediaGenerationState)) return
    // No style id is passed as the one to keep, unlike in keepLastStyle, because the picked style
    // replaces the mentioned ones.
    const stripped = stripStyleMentionText(text, extractAssetMentionReferencesFromText(text, options))
    if (stripped !== text) promptEdits(editor).updatePrompt(windowId, createSnapshotFromPlainText(stripped, options))
  }

  return (
    <PromptStylePicker
      allowNoPreset
      {...{ profiles, defaultProfileId, policy, disabled }}
      isWorldBound={world !== undefined}
      hint={t('canvas.prompt.style.mentionHint')}
      onCreateCustomStyle={world && customStyleEditorSlot.of(editor)}
      onValueChange={choose}
    />
  )
}
